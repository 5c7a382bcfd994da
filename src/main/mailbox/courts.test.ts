import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';
import type { Mailbox } from './index.ts';

let lastUid = 0;
function receive({ store }: Mailbox, folder: string, count = 1): void {
  for (let index = 0; index < count; index += 1) {
    lastUid += 1;
    const messageId = `<${lastUid}@a>`;
    store.putMessage({
      accountId: 1,
      folder,
      uidvalidity: 1,
      uid: lastUid,
      messageId,
      fromAddr: 'bob@a.test',
      dateUtc: lastUid,
    });
  }
}

test('a page holds 200 conversations and says whether there are more', (t) => {
  const { mailbox } = testMailbox(t);
  receive(mailbox, 'INBOX', 201);
  const page = mailbox.inbox(1, { state: 'yours' });
  assert.deepEqual([page.threads.length, page.capped, page.counts.yours], [200, true, 201]);

  const threadId = page.threads[0]?.threadId ?? '';
  assert.equal(mailbox.setDone(1, threadId).changed, true);
  const next = mailbox.inbox(1, { state: 'yours' });
  assert.deepEqual([next.threads.length, next.capped, next.counts.yours], [200, false, 200]);
  assert.deepEqual(
    mailbox.recentlyDone(1).map((done) => done.threadId),
    [threadId],
  );
});

test("bins and other people's folders wait for nobody, whatever they are called, until one is chosen", (t) => {
  const { mailbox } = testMailbox(t);
  for (const folder of ['INBOX', 'INBOX.Junk', 'Deleted Items', 'Trash/2019', 'Papierkorb', 'Werbung', 'user/bob']) {
    receive(mailbox, folder);
  }
  const waiting = (folder?: string) => {
    const { counts, threads } = mailbox.inbox(1, { folder });
    assert.equal(counts.yours, threads.length);
    return threads.map((row) => row.folder);
  };
  assert.deepEqual(waiting(), ['user/bob', 'Werbung', 'Papierkorb', 'Trash/2019', 'INBOX']);
  mailbox.setAccountPref(1, 'junkFolder', 'Werbung');
  mailbox.setAccountPref(1, 'trashFolder', 'Papierkorb');
  mailbox.setAccountPref(1, 'namespaces', '{"own":[""],"others":["user/"]}');
  assert.deepEqual(waiting(), ['Trash/2019', 'INBOX']);
  assert.deepEqual(waiting('Werbung'), ['Werbung']);
});

test('the numbers are the same on every list', (t) => {
  const { mailbox } = testMailbox(t);
  receive(mailbox, 'INBOX', 3);
  const [later, starred] = mailbox.inbox(1).threads;
  mailbox.snooze(1, later?.threadId ?? '', Date.now() + 60_000);
  mailbox.store.setStarred({ accountId: 1, threadId: starred?.threadId ?? '' });
  for (const [list, rows] of [
    [{}, 2],
    [{ state: 'theirs' }, 0],
    [{ snoozed: true }, 1],
    [{ starred: true }, 1],
  ] as const) {
    const page = mailbox.inbox(1, list);
    assert.deepEqual([page.threads.length, page.later, page.counts], [rows, 1, { yours: 2, theirs: 0, none: 0 }]);
  }
});
