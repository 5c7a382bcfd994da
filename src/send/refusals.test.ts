/*
 * Runs a table of failures through explain and then through SmtpError, and checks the code and
 * whether the send may be tried again. The small builders below make failures with the fields that
 * explain reads: code, response, command, message and originalCode. A second check covers failures
 * that can also arise when only the server is tested: the words for that case must not speak of a
 * message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { explain, type SendHints, SmtpError } from './refusals.ts';

/**
 * With this hint a refused password gets Google's own advice: "535-5.7.8 Not accepted" becomes
 * AUTH_NEEDS_APP_PASSWORD, while "535 No" without a host stays AUTH_FAILED.
 */
const google = { host: 'smtp.gmail.com' };
const signIn = (response: string) => ({ code: 'EAUTH', response, message: `Invalid login: ${response}` });
/**
 * The command tells an address's refusal from the sender's. A 552 here is a full mailbox, but the
 * same digits at MAIL FROM mean that the message is too large.
 */
const recipient = (response: string) => ({ code: 'EENVELOPE', response, command: 'RCPT TO' });
const sender = (response: string) => ({ code: 'EENVELOPE', response, command: 'MAIL FROM' });
const message = (response: string) => ({ code: 'EMESSAGE', response, command: 'DATA' });
/**
 * There is no server reply, so the codes decide. The exact one counts first: ESOCKET with
 * ECONNREFUSED is CONNECTION_REFUSED, though ESOCKET alone would be TIMED_OUT.
 */
const network = (code: string, originalCode?: string) => ({ code, originalCode, message: 'The socket failed.' });

test('each refusal is told as what it is, and tried again when that can help', () => {
  // Each row holds the failure, the hints, the expected code and whether to retry. Neighbouring
  // rows often differ in one detail, which pins the order of checks in explain: a Google 454 about
  // too many attempts is TRY_LATER, for it is looked at before the general rule that turns other
  // 4xx replies into SEND_FAILED.
  const cases: [{ code: string; message?: string } | null, SendHints, string, boolean][] = [
    [signIn('534-5.7.14 Please log in via your web browser'), google, 'AUTH_GOOGLE_CONFIRM', false],
    [signIn('454 4.7.0 Too many login attempts, please try again later.'), google, 'TRY_LATER', true],
    [signIn('535 5.7.139 SmtpClientAuthentication is disabled'), { viaToken: true }, 'SMTP_AUTH_OFF', false],
    [signIn('535 5.7.139 SmtpClientAuthentication is disabled'), {}, 'AUTH_FAILED', false],
    [signIn('535 5.7.8 Not accepted'), { ...google, viaToken: true }, 'AUTH_GOOGLE_REFUSED', false],
    [signIn('535 5.7.3 Unsuccessful'), { viaToken: true }, 'AUTH_MICROSOFT_REFUSED', false],
    [signIn('535-5.7.8 Not accepted'), { ...google, appShaped: true }, 'AUTH_APP_PASSWORD_REFUSED', false],
    [signIn('535-5.7.8 Not accepted'), google, 'AUTH_NEEDS_APP_PASSWORD', false],
    [
      signIn('534-5.7.9 Application-specific password required'),
      { ...google, appShaped: true },
      'AUTH_NEEDS_APP_PASSWORD',
      false,
    ],
    [signIn('535 5.7.3 Unsuccessful'), { host: 'smtp.office365.com' }, 'AUTH_MICROSOFT_BLOCKED', false],
    [signIn('535 No'), {}, 'AUTH_FAILED', false],
    [signIn('454 4.7.0 Temporary authentication failure'), {}, 'SEND_FAILED', true],

    [recipient('550 5.1.1 No such user'), {}, 'RECIPIENT_REJECTED', false],
    [recipient('552 5.2.2 Mailbox full'), {}, 'RECIPIENT_REJECTED', false],
    [recipient('450 4.2.0 Greylisted'), {}, 'SEND_FAILED', true],
    [sender('552 5.3.4 Too big'), {}, 'TOO_LARGE', false],
    [sender('550 5.4.5 Daily user sending limit exceeded.'), google, 'SENDING_LIMIT', true],
    [sender('550 5.1.8 Access denied, bad outbound sender'), {}, 'SENDER_REJECTED', false],
    [recipient('550 example.org has exceeded the max emails per hour (50/50) allowed'), {}, 'SENDING_LIMIT', true],
    [recipient('552 5.2.2 This account is over quota'), {}, 'RECIPIENT_REJECTED', false],

    [message('552 Too much'), {}, 'TOO_LARGE', false],
    [message('554 5.3.4 Too big'), {}, 'TOO_LARGE', false],
    [{ code: 'EMESSAGE', message: 'Message size larger than allowed 10' }, {}, 'TOO_LARGE', false],
    [message('552-5.7.0 This message was blocked because its content presents'), google, 'MESSAGE_REJECTED', false],
    [message('550 5.7.1 Looks like spam'), {}, 'MESSAGE_REJECTED', false],
    [message('451 4.3.0 Try again'), {}, 'SEND_FAILED', true],

    [network('ESOCKET', 'CERT_HAS_EXPIRED'), {}, 'INSECURE_CERTIFICATE', true],
    [network('EDNS', 'ENOTFOUND'), {}, 'HOST_NOT_FOUND', true],
    [network('ESOCKET', 'ECONNREFUSED'), {}, 'CONNECTION_REFUSED', true],
    [network('ETIMEDOUT'), {}, 'TIMED_OUT', true],
    [null, {}, 'SEND_FAILED', true],
  ];
  for (const [failure, hints, code, retryable] of cases) {
    const explained = explain(failure, hints);
    // Whether to retry follows from the code alone, so a new code is retried unless it is also
    // added to FOR_GOOD.
    const error = new SmtpError(explained, failure);
    assert.deepEqual([error.code, error.retryable], [code, retryable], JSON.stringify(failure));
    // Signing in is all that a check of the server does.
    const atCheck = failure !== null && /^E(?:AUTH|SOCKET|DNS|TIMEDOUT)$/.test(failure.code);
    // An explanation without words of its own for a check falls back to its message, so that
    // message has to fit both uses.
    if (atCheck) assert.doesNotMatch(explained.withoutMessage ?? explained.message, /your message|outbox/i);
  }
});
