/*
 * Pins down how a raw failure of connecting or signing in becomes a code and a sentence for the
 * person. `explain` weighs the failure together with hints about the host and the way of signing
 * in, so the tables below often repeat one failure under different hints. The remaining tests
 * check what an `ImapError` keeps of its cause, the shape of an app password, and which server
 * numbers are accepted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspect } from 'node:util';
import { explain, ImapError, looksLikeAppPassword, type SignInHints, toSafeInt } from './refusals.ts';

/**
 * The shape of a refused sign-in. With no response code given, the text alone has to decide.
 */
const refused = (responseText: string, serverResponseCode = '') => ({
  authenticationFailed: true,
  serverResponseCode,
  responseText,
});

test("the server's own words decide before the password is blamed", () => {
  const google = { host: 'imap.gmail.com' };
  const microsoft = { host: 'outlook.office365.com' };
  const key = { viaToken: true };
  const notConnected = refused('User is authenticated but not connected.');
  // What the server says goes before what the hints suggest: too many connections at Gmail is no
  // password matter. Other answers depend on the host, as `WEBALERT` asks for a confirmation at
  // Google but is a plain `AUTH_FAILED` elsewhere. `appShaped` decides between a refused app
  // password and a missing one, unless the server itself asks for one.
  const cases: [failure: unknown, hints: SignInHints, code: string][] = [
    [refused('Too many simultaneous connections'), google, 'TOO_MANY_CONNECTIONS'],
    [{ reason: 'Too many connections' }, {}, 'TOO_MANY_CONNECTIONS'],
    [refused('Too many open connections'), {}, 'TOO_MANY_CONNECTIONS'],
    [refused('Maximum number of connections from user+IP exceeded', 'LIMIT'), {}, 'TOO_MANY_CONNECTIONS'],
    [refused('Temporary authentication failure', 'UNAVAILABLE'), key, 'TRY_LATER'],
    [refused('Your account is not enabled for IMAP use'), google, 'IMAP_OFF'],
    [notConnected, { ...microsoft, ...key }, 'MS_NOT_CONNECTED'],
    [notConnected, { host: 'mail.example.org' }, 'AUTH_FAILED'],
    [refused('', 'WEBALERT'), google, 'AUTH_GOOGLE_CONFIRM'],
    [refused('Please log in via your web browser'), google, 'AUTH_GOOGLE_CONFIRM'],
    [refused('', 'WEBALERT'), { host: 'mail.example.org' }, 'AUTH_FAILED'],
    [refused('Invalid'), { ...google, ...key }, 'AUTH_GOOGLE_REFUSED'],
    [refused('Invalid'), { ...microsoft, ...key }, 'AUTH_MICROSOFT_REFUSED'],
    [refused('Invalid credentials (Failure)'), { ...google, appShaped: true }, 'AUTH_APP_PASSWORD_REFUSED'],
    [refused('Invalid credentials (Failure)'), google, 'AUTH_NEEDS_APP_PASSWORD'],
    [refused('Application-specific password required'), { ...google, appShaped: true }, 'AUTH_NEEDS_APP_PASSWORD'],
    [refused('LOGIN failed.'), microsoft, 'AUTH_MICROSOFT_BLOCKED'],
    [{ code: 'ENOTFOUND' }, {}, 'HOST_NOT_FOUND'],
    [{ code: 'ECONNREFUSED' }, {}, 'CONNECTION_REFUSED'],
    [{ code: 'GREETING_TIMEOUT' }, {}, 'TIMED_OUT'],
    [{ code: 'CERT_HAS_EXPIRED' }, {}, 'INSECURE_CERTIFICATE'],
    [{ code: 'CERT_REVOKED' }, {}, 'CONNECT_FAILED'],
  ];
  for (const [failure, hints, code] of cases)
    assert.equal(explain(failure, hints).code, code, inspect([failure, hints]));
  // Even without any failure to go by, the message names the host.
  assert.equal(explain(undefined, { host: 'a.example' }).message, 'We could not connect to a.example.');
  assert.match(explain(notConnected, { ...microsoft, msWork: true }).message, /Exchange admin center/);
});

test('a fault of the encryption is said in words, not in those of the TLS layer', () => {
  // Both `ERR_SSL` cases carry this same text, so the code has to tell them apart.
  const layer = '40ED:error:0A00010B:SSL routines:x:wrong version number:../deps/openssl/x.c:77:';
  // `GREETING_TIMEOUT` alone is a plain timeout in the test above; here its message asks about
  // TLS, and the advice changes. A `reason` from the server is quoted at the very end.
  const cases: [failure: object, words: RegExp][] = [
    [{ code: 'ERR_SSL_WRONG_VERSION_NUMBER', message: layer }, /^a\.example does not speak TLS on this port/],
    [
      { code: 'ERR_SSL_TLSV1_ALERT_PROTOCOL_VERSION', message: layer },
      /could not agree with a\.example on safe encryption/,
    ],
    [{ tlsFailed: true, message: 'Server does not support STARTTLS' }, /offers no encryption on this port/],
    [{ tlsFailed: true, code: 'ECONNRESET', message: 'read ECONNRESET' }, /closed the connection before anybody/],
    [{ code: 'GREETING_TIMEOUT', message: 'No greeting. Maybe should use TLS?' }, /wants TLS instead of STARTTLS/],
    [{ code: 'ClosedAfterConnectTLS', message: 'Unexpected close', reason: 'Back at 8' }, /It said: Back at 8$/],
  ];
  for (const [failure, words] of cases) assert.match(explain(failure, { host: 'a.example' }).message, words);
});

test('a failure takes along only the code and the words of the one underneath', () => {
  // The library's error carries the command that was sent, which at sign-in includes the password.
  const underneath = Object.assign(new Error('Command failed'), { code: 'X', executedCommand: 'LOGIN me secret' });
  const failure = new ImapError({ code: 'AUTH_FAILED', message: 'No.' }, underneath);
  // Strict `deepEqual` compares prototypes as well, so the cause must be a plain object and not
  // the error itself.
  assert.deepEqual(failure.cause, { code: 'X', message: 'Command failed' });
  // `showHidden` also lists properties that are not enumerable, so the secret cannot hide in one
  // of them.
  assert.ok(!inspect(failure, { depth: 9, showHidden: true }).includes('secret'));
});

test('an app password is sixteen letters, and a numbering is a whole number that was not rounded', () => {
  // The third has sixteen characters but ends in a digit, the fourth has fifteen letters, and null
  // stands for no password at all.
  const shaped = ['abcd efgh ijkl mnop', 'ABCDEFGHIJKLMNOP', 'abcdefghijklmno1', 'abcdefghijklmno', null];
  assert.deepEqual(shaped.map(looksLikeAppPassword), [true, true, false, false, false]);
  assert.deepEqual(
    [0n, 4294967295n].map((value) => toSafeInt(value, 'UIDVALIDITY')),
    [0, 4294967295],
  );
  // 2 ** 53 is one more than the largest safe integer. From there on neighbouring whole numbers
  // share one value, so 2 ** 53 + 1 would turn into 2 ** 53, and a UID could silently become
  // another.
  for (const value of [2n ** 53n, -1, 1.5, 'x', undefined, null]) {
    assert.throws(() => toSafeInt(value, 'UIDNEXT'), { code: 'BAD_SERVER_VALUE' });
  }
});
