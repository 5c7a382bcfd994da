import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Store } from '@veltrane/desktop-core';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { saveConfig } from './config.ts';
import { keepCredential } from './keys.ts';
import { accountPrefs, aliasSignatureKey } from './prefs.ts';

const RAW = Buffer.from('Subject: Both\r\n\r\nA message that two mailboxes hold.');

function storeMail(store: Store, accountId: number, raw: Buffer, uid = 1): void {
  const message = { accountId, folder: 'INBOX', uidvalidity: 1, uid };
  store.putMessage({ ...message, blobHash: store.putBlob(raw), bodyComplete: true, messageId: `<${uid}@example.org>` });
  store.indexMessage({ ...message, subject: 'Subject', sender: 'bob@example.org', body: raw.toString() });
}

test('a removed mailbox leaves nothing behind, and takes nothing of another one with it', async (t) => {
  const handedBack: string[] = [];
  const google = {
    signIn: () => Promise.reject(new Error('not asked')),
    renew: () => Promise.reject(new Error('not asked')),
    revoke: async ({ token }: { token: string }) => handedBack.push(token) > 1,
  };
  const uninvited: number[] = [];
  const { mailbox, temporary } = testMailbox(t, {
    google,
    onAbandoned: ({ eventId }) => uninvited.push(eventId),
  });
  const { store } = mailbox;
  storeMail(store, 1, RAW);
  storeMail(store, 2, RAW);
  storeMail(store, 1, Buffer.from('Subject: Own\r\n\r\nUnmistakable words.'), 2);
  const undo = { sequence: null, when: null, answers: [] };
  for (const eventId of [7, 8]) {
    store.queueSend({
      accountId: 1,
      messageId: `<${eventId}@example.org>`,
      raw: 'Unmistakable words, unsent.',
      to: 'bob@example.org',
      undoMs: 0,
      invite: { eventId, sequence: 1, when: null, rescheduled: false, undo },
    });
  }
  // On its way, but not handed over yet.
  store.claimNextSend({ accountId: 1 });
  store.addAlias({ accountId: 1, address: 'alias@example.org', name: '' });
  store.queueRuleAction({ accountId: 1, threadId: 't', action: 'move', target: 'A', byRule: 'r', now: 1 });
  store.recordAutoSend({ accountId: 1, kind: 'ooo', to: 'bob@example.org', at: 1 });
  saveConfig(mailbox, 1, { host: 'imap.example.org', auth: 'google' });
  keepCredential(mailbox, 1, 'google', 'refresh token');
  const ownNames = (id: number) => [...Object.values(accountPrefs(id)), aliasSignatureKey(id, 7)];
  for (const name of [...ownNames(1), ...ownNames(12), 'rules' as const]) mailbox.setPref(name, 'value');

  assert.equal(mailbox.forget(1), true);
  assert.deepEqual(uninvited, [7, 8], 'their guests were never told');
  // A fetch that is still running must not bring anything back.
  mailbox.setAccountPref(1, 'rulesSeen', '5');

  const named = store.db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND sql LIKE '%account_id%'")
    .pluck()
    .all() as string[];
  const left = named.filter((table) => store.db.prepare(`SELECT 1 FROM ${table} WHERE account_id = 1`).get());
  assert.deepEqual(left, []);
  assert.ok(ownNames(1).every((name) => mailbox.pref(name) === null));
  assert.ok([...ownNames(12), 'rules' as const].every((name) => mailbox.pref(name) === 'value'));
  assert.equal(store.db.prepare("SELECT COUNT(*) FROM secrets WHERE scope = 'mail:1'").pluck().get(), 0);
  assert.ok(!temporary.holdsOnDisk('Unmistakable'));
  assert.ok(!temporary.holdsOnDisk('imap.example.org'));

  const shared = store.getMessage({ accountId: 2, folder: 'INBOX', uidvalidity: 1, uid: 1 })?.blob_hash;
  assert.deepEqual(shared && store.getBlob(shared), RAW);
  const found = store.db.prepare("SELECT COUNT(*) FROM message_search WHERE message_search MATCH 'message'").pluck();
  assert.equal(found.get(), 1);
  assert.deepEqual(handedBack, [], 'the removal did not wait for Google');
  await new Promise(setImmediate);
  assert.deepEqual(handedBack, ['refresh token']);
});

test('a removal that fails keeps the mail and still drops the credential', (t) => {
  const { mailbox } = testMailbox(t);
  storeMail(mailbox.store, 1, RAW);
  keepCredential(mailbox, 1, 'password', 'secret');
  mailbox.store.db.exec(`CREATE TRIGGER broken BEFORE DELETE ON accounts BEGIN SELECT RAISE(ABORT, 'broken'); END`);

  assert.throws(() => mailbox.forget(1), /broken/);

  assert.ok(mailbox.store.getMessage({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uid: 1 }));
  assert.equal(mailbox.secrets.has('mail:1', 'imap_password'), false);
  mailbox.store.db.exec('DROP TRIGGER broken');
  assert.equal(mailbox.forget(1), true);
});
