/*
 * Checks that the space report counts a blob shared by two folders once in its grand total, yet in
 * full for each folder holding it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';

test('a folder counts all it holds, the whole only what the disk does', (t) => {
  const { mailbox } = testMailbox(t);
  const { store } = mailbox;
  const blobHash = store.putBlob(Buffer.from('Subject: x\r\n\r\nx'));
  const key = { accountId: 1, uidvalidity: 1 };
  store.putMessage({ ...key, folder: 'INBOX', uid: 1, blobHash });
  store.putMessage({ ...key, folder: 'INBOX', uid: 2 });
  store.putMessage({ ...key, folder: 'Archive', uid: 1, blobHash });
  store.putMessage({ ...key, folder: 'Withheld', uid: 1 });

  const { bytes, emails, mailboxes } = mailbox.space();

  // The blob is 15 bytes: 15 once over, 15 + 15 = 30 by folder. A message without a blob raises
  // its folder's count, not its bytes.
  assert.deepEqual([bytes, emails, mailboxes[0]?.bytes], [15, 1, 30]);
  assert.deepEqual(
    new Map(mailboxes[0]?.folders.map(({ folder, count, bytes }) => [folder, [count, bytes]])),
    new Map([
      ['INBOX', [2, 15]],
      ['Archive', [1, 15]],
      ['Withheld', [1, 0]],
    ]),
  );
});
