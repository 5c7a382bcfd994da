/*
 * Follows mailboxes that sign in on a provider's page through adding, opening, key renewal and
 * signing in again. Most tests put a scripted provider in place of the real one and lead the
 * mailbox to a fake IMAP server, or replace its connect to choose the refusal. They then look at
 * which keys were offered, how often a renewal was asked for, and which credential is kept at the
 * end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { FakeImap, type SignIn } from '../../../test/support/fake-imap.ts';
import { leadTo, testMailbox } from '../../../test/support/mailbox.ts';
import { ImapError } from '../../sync/imap.ts';
import { FakeIdentity, googleAt } from '../check/fake-identity.ts';
import type { SignInGrant } from '../sign-in/browser-signin.ts';
import { configOf } from './config.ts';
import type { Mailbox } from './index.ts';
import { accessToken, credentialOf, type MicrosoftSignIn } from './keys.ts';
import { G_SERVERS, MS_WORK_SERVERS } from './providers.ts';

trustTestServers();

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;

/** A provider that signs everybody in, and renews with the keys given, one after another. */
function providerOf(grant: Partial<SignInGrant>, ...keys: string[]) {
  // The grant is spread last, so a test can override any field. An empty address stands for a
  // provider that does not say who signed in, which is never taken for a wrong account.
  const first = { refreshToken: 'refresh', accessToken: 'key', expiresAt: Date.now() + HOUR_MS, address: '', ...grant };
  const renewals: unknown[] = [];
  return {
    renewals,
    signIn: async () => first,
    renew: async (ask: { refreshToken: string }) => {
      renewals.push(ask);
      // The refresh token comes back unchanged and the end of the key is that of the first grant,
      // so with expiresAt 0 a renewed key has run out as well.
      return { ...first, refreshToken: ask.refreshToken, accessToken: keys.shift() ?? 'none left' };
    },
    revoke: async () => true,
  };
}

const refused = (code: string) => new ImapError({ code, message: 'no' });
const rowsOf = ({ store }: Mailbox) => store.db.prepare('SELECT COUNT(*) FROM accounts').pluck().get();

test('a Google mailbox is proved with its new key, and a fetch and a send that need another share one renewal', async (t) => {
  await using identity = await FakeIdentity.start();
  const keys: SignIn[] = [];
  // push answers the new length, which is at least 1, so each sign-in is accepted and recorded on
  // the way.
  await using imap = await FakeImap.start({ accept: (signIn) => Boolean(keys.push(signIn)) || 'no' });
  // One clock for the key's end and for whoever looks at it, which stands still however long the sign-in takes.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { mailbox, temporary } = testMailbox(t, { google: googleAt(identity, 'ann@gmail.com') });
  const asked = leadTo(mailbox, imap);

  const { id, host, sealed } = await mailbox.addGoogle({ email: ' Ann@gmail.com ' });

  assert.deepEqual([host, sealed], [G_SERVERS.host, true]);
  assert.deepEqual(configOf(mailbox, id), { ...G_SERVERS, auth: 'google' });
  assert.deepEqual(keys, [{ mechanism: 'XOAUTH2', user: 'Ann@gmail.com', secret: 'key-2' }]);
  assert.equal(mailbox.keepsMailOffServers(id), true);
  assert.ok(!temporary.holdsOnDisk('refresh-2') && !temporary.holdsOnDisk('key-2'));

  // An hour less five minutes and one second leaves 301 seconds, and the key is still used. Two
  // seconds later 299 are left, which is too few, so both callers below need a new one.
  t.mock.timers.tick(HOUR_MS - 5 * MINUTE_MS - 1000);
  assert.equal(await accessToken(mailbox, id, 'google'), 'key-2', 'a second more than five minutes left');
  t.mock.timers.tick(2000);
  const [fetching, sending] = await Promise.all([mailbox.openImap(id), accessToken(mailbox, id, 'google')]);
  await fetching.close();

  assert.equal(sending, 'key-3');
  assert.equal(asked.at(-1)?.accessToken, 'key-3');
  assert.equal(identity.asked.filter(({ fields }) => fields.grant_type === 'refresh_token').length, 1);
});

test('a sign-in that does not open the mailbox it was for leaves nothing behind', async (t) => {
  // In order: name, provider, address typed, what is special about the grant, the code the mail
  // server refuses with, and the code expected. Null means that the sign-in has to fail before any
  // connection is made. Another Google account is noticed at once, another Microsoft account only
  // after the server has refused it.
  const grants: [string, 'google' | 'microsoft', string, Partial<SignInGrant>, string | null, string][] = [
    ['another Google account', 'google', 'ann@gmail.com', { address: 'bob@gmail.com' }, null, 'G_WRONG_ACCOUNT'],
    ['a company without its directory', 'microsoft', 'ann@firm.example', {}, null, 'MS_BAD_ANSWER'],
    [
      'another Microsoft account',
      'microsoft',
      'ann@hotmail.com',
      { address: 'bob@hotmail.com' },
      'AUTH_MICROSOFT_REFUSED',
      'MS_WRONG_ACCOUNT',
    ],
    ['a key that is refused', 'google', 'ann@gmail.com', {}, 'AUTH_GOOGLE_REFUSED', 'AUTH_GOOGLE_REFUSED'],
  ];
  for (const [name, provider, email, grant, refusal, code] of grants) {
    await t.test(name, async (t) => {
      const signIn = providerOf(grant);
      const { mailbox } = testMailbox(t, { [provider]: signIn });
      let connections = 0;
      mailbox.connect = async () => {
        connections += 1;
        throw refused(refusal ?? 'unexpected');
      };
      const adding = provider === 'google' ? mailbox.addGoogle({ email }) : mailbox.addMicrosoft({ email });
      await assert.rejects(adding, { code });
      // No renewal either: a key that is refused while a mailbox is being added is not exchanged
      // for another.
      assert.deepEqual([connections, signIn.renewals.length], [refusal ? 1 : 0, 0]);
      assert.equal(rowsOf(mailbox), 2);
    });
  }
});

test('nobody is sent to a sign-in page for a mailbox that is here already', async (t) => {
  const signIn = async () => assert.fail('a page was opened');
  const { mailbox } = testMailbox(t, { google: { ...providerOf({}), signIn } });
  // Upper case shows that the comparison ignores it. Without any account the address would be
  // empty and fail with MISSING instead, so the test cannot pass by accident.
  const [{ email = '' } = {}] = mailbox.store.db.prepare('SELECT email FROM accounts').all() as { email: string }[];
  await assert.rejects(mailbox.addGoogle({ email: email.toUpperCase() }), { code: 'ALREADY_HERE' });
});

test('Microsoft is asked five times in all, with one new key, and longer and longer pauses', async (t) => {
  const tenant = 'aaaaaaaa-1111-2222-3333-444444444444';
  const microsoft = providerOf({ tenant }, 'second key');
  const pauses: number[] = [];
  // Notes the number of the attempt instead of waiting, so the test takes no real time.
  const { mailbox } = testMailbox(t, { microsoft, msWait: async (attempt) => pauses.push(attempt) });
  await using imap = await FakeImap.start();
  leadTo(mailbox, imap);
  const { id } = await mailbox.addMicrosoft({ email: 'ann@firm.example' });
  assert.deepEqual(configOf(mailbox, id), { ...MS_WORK_SERVERS, auth: 'microsoft', msTenant: tenant });

  const keys: unknown[] = [];
  mailbox.connect = async ({ accessToken, msWork }) => {
    keys.push([accessToken, msWork]);
    throw refused(keys.length === 1 ? 'AUTH_MICROSOFT_REFUSED' : 'MS_NOT_CONNECTED');
  };
  await assert.rejects(mailbox.openImap(id), { code: 'MS_NOT_CONNECTED' });

  // The first key is refused once and replaced, and the new one is tried four times, since a
  // mailbox that is not connected is no fault of the key. Four retries with three pauses mean that
  // one retry follows without waiting.
  assert.deepEqual(keys, [['key', true], ...Array(4).fill(['second key', true])]);
  assert.deepEqual(pauses, [2, 3, 4]);
  assert.deepEqual(microsoft.renewals, [{ refreshToken: 'refresh', tenant }]);
});

test('an ended sign-in says so, keeps what is there, and is mended by signing in again', async (t) => {
  // A key that has already run out makes the next opening ask for a renewal.
  const google = providerOf({ expiresAt: 0 });
  const { mailbox } = testMailbox(t, { google });
  await using imap = await FakeImap.start();
  leadTo(mailbox, imap);
  const { id } = await mailbox.addGoogle({ email: 'ann@gmail.com' });
  google.renew = async () => {
    // The error carries the refresh token on purpose: what reaches the caller must not contain it.
    throw Object.assign(new Error('Sign in again.'), { code: 'G_SIGN_IN_AGAIN', token: 'refresh' });
  };

  await assert.rejects(mailbox.openImap(id), (failure) => {
    assert.ok(failure instanceof ImapError);
    assert.ok(!JSON.stringify(failure).includes('refresh'));
    return failure.code === 'G_SIGN_IN_AGAIN';
  });
  assert.equal(credentialOf(mailbox, id, 'google'), 'refresh');

  google.signIn = providerOf({ refreshToken: 'newer' }).signIn;
  await mailbox.signInAgain(id);
  assert.equal(credentialOf(mailbox, id, 'google'), 'newer');
  // renew still throws, so this opens only because the key from the new sign-in is held and has an
  // hour left.
  await (await mailbox.openImap(id)).close();
  await assert.rejects(mailbox.signInAgain(1), { code: 'NOT_MICROSOFT' });
});

test('a renewal that outlives its mailbox, or a newer sign-in, puts nothing back', async (t) => {
  // Holds the renewal back until one mailbox is gone and the other has signed in anew.
  const answer = Promise.withResolvers<void>();
  const late = { refreshToken: 'late', accessToken: 'late key', expiresAt: Date.now() + HOUR_MS };
  const microsoft: MicrosoftSignIn = {
    ...providerOf({ expiresAt: 0 }),
    renew: () => answer.promise.then(() => late),
  };
  const { mailbox } = testMailbox(t, { microsoft });
  await using imap = await FakeImap.start();
  leadTo(mailbox, imap);
  const removed = await mailbox.addMicrosoft({ email: 'ann@hotmail.com' });
  const kept = await mailbox.addMicrosoft({ email: 'bob@hotmail.com' });

  // Both renewals have to begin before the changes below. The rejection is awaited from the start,
  // so it cannot surface as an unhandled one.
  const orphaned = assert.rejects(accessToken(mailbox, removed.id, 'microsoft'), { code: 'NO_ACCOUNT' });
  const overtaken = accessToken(mailbox, kept.id, 'microsoft');
  mailbox.forget(removed.id);
  microsoft.signIn = providerOf({ refreshToken: 'newer' }).signIn;
  await mailbox.signInAgain(kept.id);
  answer.resolve();
  await Promise.all([orphaned, overtaken]);

  assert.equal(credentialOf(mailbox, removed.id, 'microsoft'), null);
  assert.equal(credentialOf(mailbox, kept.id, 'microsoft'), 'newer');
});
