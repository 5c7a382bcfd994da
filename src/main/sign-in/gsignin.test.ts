/*
 * These tests run the Google sign-in, renewal and revocation against a FakeIdentity server on this
 * machine, so no request goes to Google. Each test gets its own fake from google() and steers it
 * before the call: claims shape the id token, answer the token reply, refusal a refused one, and
 * visit plays the person in the browser. signIn is then judged by the grant it returns or by the
 * code of its error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FakeIdentity } from '../check/fake-identity.ts';
import { cancel, ISSUERS, renew, revoke, signIn } from './gsignin.ts';

/**
 * Neither value may be empty: signIn and renew throw G_NOT_READY before they ask anything.
 */
const CLIENT = { clientId: 'client', clientSecret: 'secret' };

/**
 * The claims set here pass every check in pickedAddress, so a test only has to spoil the one thing
 * it is about. The dispose method lets "await using" stop the server even when an assertion
 * throws.
 */
async function google() {
  const fake = await FakeIdentity.start();
  fake.claims = { iss: ISSUERS[0], email: 'Ann@Gmail.com', email_verified: true };
  const endpoints = { authUrl: `${fake.url}/auth`, tokenUrl: `${fake.url}/token` };
  const ask = { ...CLIENT, ...endpoints, openPage: fake.openPage, loginHint: 'ann@gmail.com' };
  return { fake, ask, [Symbol.asyncDispose]: () => fake[Symbol.asyncDispose]() };
}

test('a sign-in takes only the answer to its own page, and shuts its door behind it', async () => {
  await using provider = await google();
  const { fake, ask } = provider;
  const strangers: { status: number; text: string }[] = [];
  // The strangers have to come first, while the sign-in still waits; the good answer ends the
  // waiting. A wrong state gets 400 and a path other than the answer's gets 404, and neither may
  // end the sign-in.
  fake.visit = async () => {
    strangers.push(await fake.comeBack({ code: 'forged', state: 'guessed' }));
    strangers.push(await fake.comeBack({ code: 'forged' }, '/favicon.ico'));
    assert.match((await fake.comeBack({ code: 'code-1' })).text, /Mail is signed in\./);
  };

  // A fixed clock makes the expiry exact: one hour is 3600 × 1000 ms on top of it.
  const now = 1_700_000_000_000;
  const grant = await signIn({ ...ask, now: () => now });

  assert.deepEqual(
    strangers.map(({ status }) => status),
    [400, 404],
  );
  assert.match(strangers[0]?.text ?? '', /This is not the sign-in Mail is waiting for\./);
  assert.deepEqual(grant, {
    accessToken: 'key-2',
    refreshToken: 'refresh-2',
    expiresAt: now + 3_600_000,
    address: 'ann@gmail.com',
  });
  assert.equal(fake.page?.query.get('prompt'), 'consent select_account');
  assert.equal(fake.page?.query.get('login_hint'), 'ann@gmail.com');
  await assert.rejects(fake.comeBack({ code: 'late' }), 'the port is closed');
});

test('a newer sign-in stops the one that waits, and so does the person', async () => {
  await using provider = await google();
  const { fake, ask } = provider;
  // Nobody answers the page, so the sign-in stays open until something stops it.
  fake.visit = () => {};
  const older = assert.rejects(signIn(ask), { code: 'G_CANCELLED' });
  // The page is opened some turns after signIn is called, so the loop yields until the fake has
  // seen it.
  while (!fake.page) await new Promise(setImmediate);
  const firstState = fake.page.state;

  const newer = assert.rejects(signIn(ask), { code: 'G_CANCELLED' });
  await older;
  // fake.page still shows the first sign-in until the second page opens. A changed state proves
  // that the second one is now waiting, so cancel() has something to stop.
  while (fake.page.state === firstState) await new Promise(setImmediate);

  assert.equal(cancel(), true);
  await newer;
  assert.equal(cancel(), false);
});

test('what the page or the browser did is told in words', async (t) => {
  await using provider = await google();
  const { fake, ask } = provider;
  // Each row holds the query the page comes back with, the error code, and the text the browser
  // must show. In the first row the error outweighs the code beside it. The third keeps only the
  // first sentence of the description and escapes its markup. An empty code counts as no answer.
  const endings: [Record<string, string>, string, RegExp][] = [
    [{ error: 'access_denied', code: 'x' }, 'G_DECLINED', /You chose not to let Mail into this mailbox/],
    [{ error: 'admin_policy_enforced' }, 'G_ADMIN_BLOCKED', /Google admin has blocked Veltrane Mail/],
    [
      { error: 'odd', error_description: 'No <b>luck</b>. Ask again.\nMore' },
      'G_PAGE_FAILED',
      /the sign-in \(No &lt;b&gt;luck&lt;\/b&gt;\)\. Nothing was saved\. You can close/,
    ],
    [{ code: '' }, 'G_BAD_ANSWER', /Google sent no answer\./],
  ];
  for (const [query, code, shown] of endings) {
    await t.test(code, async () => {
      // signIn rejects without the page's text, so the visit hands that over through a promise of
      // its own.
      const page = Promise.withResolvers<string>();
      fake.visit = () => fake.comeBack(query).then(({ text }) => page.resolve(text), page.reject);
      await assert.rejects(signIn(ask), { code });
      assert.match(await page.promise, shown);
    });
  }
  // The failure's own code must survive as causeCode beside the code the person is told about.
  const noBrowser = () => Promise.reject(Object.assign(new Error('none'), { code: 'ENOENT' }));
  await assert.rejects(signIn({ ...ask, openPage: noBrowser }), { code: 'G_NO_BROWSER', causeCode: 'ENOENT' });
  fake.visit = () => {};
  await assert.rejects(signIn({ ...ask, timeoutMs: 1 }), { code: 'G_TIMED_OUT' });
});

test('a grant that does not check out is not kept', async (t) => {
  // The exp claim counts seconds, not milliseconds. claimsFor allows five minutes of slack, so a
  // token that expired four minutes ago passes and one of six minutes ago does not.
  const minutesAgo = (minutes: number) => Date.now() / 1000 - minutes * 60;
  const grants: [string, { claims?: object; answer?: object }, string | null][] = [
    ['verified in words, by a clock a little out', { claims: { email_verified: 'true', exp: minutesAgo(4) } }, null],
    ['an address nobody verified', { claims: { email_verified: false } }, 'G_BAD_ANSWER'],
    ['for another sign-in', { claims: { nonce: 'other' } }, 'G_BAD_ANSWER'],
    ['for another program', { claims: { aud: 'other' } }, 'G_BAD_ANSWER'],
    ['by somebody else', { claims: { iss: 'https://accounts.example' } }, 'G_BAD_ANSWER'],
    ['expired', { claims: { exp: minutesAgo(6) } }, 'G_BAD_ANSWER'],
    ['nothing to renew it with', { answer: { refresh_token: null } }, 'G_BAD_ANSWER'],
    ['the mail box left unticked', { answer: { scope: 'openid email' } }, 'G_MAIL_UNTICKED'],
  ];
  for (const [name, { claims, answer }, code] of grants) {
    await t.test(name, async () => {
      await using provider = await google();
      const { fake, ask } = provider;
      // Merging over the good defaults leaves one fault per row; an undefined part changes
      // nothing.
      Object.assign(fake.claims, claims);
      Object.assign(fake.answer, answer);
      if (code) await assert.rejects(signIn(ask), { code });
      else assert.equal((await signIn(ask)).address, 'ann@gmail.com');
    });
  }
});

test('a renewal keeps the old refresh token, and its refusals say whether a person is needed', async (t) => {
  await using provider = await google();
  const { fake, ask } = provider;
  const { refreshToken } = await signIn(ask);
  const renewal = { ...ask, refreshToken };
  // The lifetime comes as text and is below the minimum: '30' is read as 30 s and raised to 60 s,
  // which from a clock at 0 gives 60_000.
  fake.answer = { expires_in: '30' };
  const renewed = await renew({ ...renewal, now: () => 0 });
  assert.deepEqual(renewed, { accessToken: 'key-3', refreshToken, expiresAt: 60_000 });

  // Where the body names no known error the status decides: 503 with plain text and 429 with an
  // unfamiliar name both mean later. A 200 without an access token is a bad answer, and a 307
  // makes fetch itself fail, which counts as offline.
  const refusals: [number, string, string, boolean][] = [
    [400, '{"error":"invalid_grant"}', 'G_SIGN_IN_AGAIN', false],
    [503, 'busy', 'G_TRY_LATER', true],
    [429, '{"error":"slow_down"}', 'G_TRY_LATER', true],
    [400, '{"error":"invalid_<b>client"}', 'G_REFUSED_MAIL', false],
    [200, '{}', 'G_BAD_ANSWER', false],
    [307, '', 'G_OFFLINE', true],
  ];
  for (const [status, body, code, retryable] of refusals) {
    await t.test(code, async () => {
      fake.refusal = { status, body };
      await assert.rejects(renew(renewal), { code, retryable });
    });
  }
  assert.ok(!fake.asked.some(({ path }) => path === '/elsewhere'), 'a redirect is not followed');

  // The last refusal is still set and has to go before a revocation that should succeed.
  fake.refusal = null;
  assert.equal(await revoke({ token: refreshToken, revokeUrl: `${fake.url}/revoke` }), true);
  assert.equal(fake.holds(refreshToken), false);
  // Nothing is expected to listen on port 1; revoke must answer false there instead of rejecting.
  assert.equal(await revoke({ token: refreshToken, revokeUrl: 'http://127.0.0.1:1/revoke' }), false);
});
