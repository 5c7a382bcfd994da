import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Store } from './index.ts';
import type { PutMessage } from './messages.ts';
import { CONVERSATION_TABLES, MAILBOX_TABLES } from './schema.ts';
import { TemporaryStore } from './temporary-store.ts';

const ANN = 'ann@example.org';

function put(store: Store, fields: Partial<PutMessage> & { uid: number }): PutMessage {
  const message = { accountId: 1, folder: 'INBOX', uidvalidity: 1, ...fields };
  store.putMessage(message);
  return message;
}

test('bytes come back as they were handed over, and bad ones are told and mended', (t) => {
  const disk = new TemporaryStore(t);
  const bytes = Buffer.from([0, 255, 13, 10, 0]);
  const hash = disk.store.putBlob(bytes);
  const store = disk.reopen();
  assert.deepEqual(store.getBlob(hash), bytes);
  store.db.prepare('UPDATE blobs SET data = ?').run(Buffer.from('rot'));
  assert.deepEqual(store.verifyBlob(hash), { ok: false, reason: 'corrupt' });
  store.putBlob(bytes);
  assert.deepEqual(store.verifyBlob(hash), { ok: true });
  assert.deepEqual(store.verifyBlob('none'), { ok: false, reason: 'missing' });
});

test('a later copy without a body takes nothing away', (t) => {
  const { store } = new TemporaryStore(t);
  const whole = {
    blobHash: 'h',
    bodyComplete: true,
    html: '<p>',
    previewText: ' a \n b ',
    references: ['<r@x>', '<s@x>'],
  };
  const key = put(store, { uid: 1, ...whole, hasAttachment: true, subject: 'Hello', flags: '["\\\\Flagged"]' });
  store.setDone({ accountId: 1, threadId: '<r@x>', done: true, at: 5 });
  const before = store.getMessage(key);
  put(store, { uid: 1, blobHash: null, bodyComplete: false, flags: '[]', previewText: '' });
  assert.deepEqual(store.getMessage(key), before);
  assert.equal(before?.preview, 'a b');
  assert.equal(before.starred, 1);
});

test('arrivals rise strictly, also when the clock is set back', (t) => {
  const { store } = new TemporaryStore(t);
  t.mock.timers.enable({ apis: ['Date'], now: 5000 });
  const arrivals = [5000, 5000, 1000].map((now, uid) => {
    t.mock.timers.setTime(now);
    return store.getMessage(put(store, { uid }))?.fetched_at;
  });
  assert.deepEqual(arrivals, [5000, 5001, 5002]);
});

test('old mail has no arrival, but a message held here keeps the one it had', (t) => {
  const { store } = new TemporaryStore(t);
  const held = put(store, { uid: 2 });
  const arrival = store.getMessage(held)?.fetched_at;
  put(store, { uid: 2, oldMail: true });
  assert.deepEqual([store.getMessage(held)?.fetched_at, arrival === 0], [arrival, false]);
  assert.equal(store.getMessage(put(store, { uid: 1, oldMail: true }))?.fetched_at, 0);
});

test('a message keeps its marks through a move, and a copy of it starts with them', (t) => {
  const { store } = new TemporaryStore(t);
  const moved = put(store, { uid: 1, blobHash: 'same', messageId: '<m@x>' });
  store.setDone({ accountId: 1, threadId: '<m@x>', done: true, at: 7 });
  const before = store.getMessage(moved);
  store.noteMoved(moved);
  store.db.exec('DELETE FROM messages');
  const there = store.getMessage(put(store, { uid: 9, folder: 'Done', blobHash: 'same', messageId: '<m@x>' }));
  assert.deepEqual([there?.fetched_at, there?.done_at], [before?.fetched_at, 7]);
  const copy = store.getMessage(put(store, { uid: 1, folder: 'All mail', blobHash: 'same', messageId: '<m@x>' }));
  assert.equal(copy?.done_at, 7);
  const other = store.getMessage(put(store, { uid: 2, blobHash: 'other', messageId: '<m@x>' }));
  assert.equal(other?.done_at, null);

  const cutOff = put(store, { uid: 3, blobHash: 'cut off', messageId: '<c@x>' });
  store.noteMoved(cutOff);
  store.setStarred({ accountId: 1, threadId: '<c@x>' });
  store.noteMoved(cutOff);
  store.db.exec('DELETE FROM messages');
  assert.equal(
    store.getMessage(put(store, { uid: 10, blobHash: 'cut off', messageId: '<c@x>' }))?.starred,
    1,
    'the marks of the last move',
  );
});

test('a conversation is one and has one id, in whatever order its messages arrive', (t) => {
  const { store } = new TemporaryStore(t);
  const messages = [
    { messageId: '<1@x>', dateUtc: 1 },
    { messageId: '<2@x>', dateUtc: 2, inReplyTo: 'Your mail of Monday <1@x>' },
    { messageId: '<3@x>', dateUtc: 3, references: '<2@x>' },
    { messageId: '<4@x>', dateUtc: 4, references: ['<2@x>', '<3@x>'] },
  ];
  for (const order of permutations(messages)) {
    store.db.exec('DELETE FROM messages; DELETE FROM thread_map');
    for (const [uid, message] of order.entries()) put(store, { uid, ...message });
    const ids = store.db.prepare('SELECT DISTINCT thread_id FROM messages').pluck().all();
    assert.deepEqual(ids, ['<1@x>'], order.map((message) => message.messageId).join());
  }
});

function permutations<T>(items: T[]): T[][] {
  if (items.length < 2) return [items];
  return items.flatMap((item, at) => permutations(items.toSpliced(at, 1)).map((others) => [item, ...others]));
}

test('ranges grow together and leave exactly the gaps', (t) => {
  const { store } = new TemporaryStore(t);
  const at = (lo: number, hi: number) => ({ accountId: 1, folder: 'INBOX', uidvalidity: 1, lo, hi });
  for (const [lo, hi] of [
    [1, 1],
    [8, 9],
    [5, 6],
    [7, 7],
    [20, 30],
    [6, 8],
  ] as const)
    store.markComplete(at(lo, hi));
  assert.equal(JSON.stringify(store.missingRanges(at(1, 25))), '[{"lo":2,"hi":4},{"lo":10,"hi":19}]');
  assert.equal(store.db.prepare('SELECT COUNT(*) FROM synced_ranges').pluck().get(), 3);
});

test('bodies that never came are asked for least tried first, and given up', (t) => {
  const { store } = new TemporaryStore(t);
  for (const uid of [1, 2, 3]) put(store, { uid, bodyComplete: uid === 2 });
  store.noteRefillTried({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uids: [2, 3] });
  const uids = (giveUpAfter?: number) =>
    store
      .incompleteMessages({ accountId: 1, folder: 'INBOX', ...(giveUpAfter && { giveUpAfter }) })
      .map(({ uid }) => uid);
  assert.deepEqual([uids(), uids(2), uids(1)], [[1, 3], [1, 3], [1]]);
});

test('an address can be added once, and mail sent from it waits on the others', (t) => {
  const { store } = new TemporaryStore(t);
  const key = put(store, { uid: 1, fromAddr: 'Ann <Sales@Example.org>' });
  assert.throws(() => store.addAccount('ANN@example.org'), { code: 'ALREADY_HERE' });
  const add = (address: string) => store.addAlias({ accountId: 1, address, name: 'Ann' });
  assert.deepEqual(add('nobody'), { ok: false, why: 'That is not an email address.' });
  assert.deepEqual(add(ANN.toUpperCase()), { ok: false, why: 'That address is already on this mailbox.' });
  assert.deepEqual(add('sales@example.org'), { ok: true, id: 1 });
  assert.equal(store.getMessage(key)?.outbound, 1);
  store.removeAlias({ accountId: 1, aliasId: 1 });
  assert.deepEqual(add('sales@example.org'), { ok: true, id: 2 });
  assert.deepEqual(
    store.identities({ accountId: 1 }).map(({ key, name }) => [key, name]),
    [
      ['1', null],
      ['1:2', 'Ann'],
    ],
  );
});

test('a removed mailbox leaves no readable word on disk, and nothing is written for it again', (t) => {
  const disk = new TemporaryStore(t);
  const { store } = disk;
  const secret = 'zanzibar';
  const write = (accountId: number, word: string) => {
    const blobHash = store.putBlob(Buffer.from(`raw ${word}`));
    const key = put(store, {
      accountId,
      uid: 1,
      blobHash,
      messageId: `<${word}@x>`,
      subject: word,
      html: word.repeat(2000),
    });
    store.indexMessage({ ...key, subject: word, sender: word, body: word });
    store.markComplete({ ...key, lo: 1, hi: 1 });
  };
  write(1, secret);
  write(2, 'madagascar');
  store.threadCounts({ accountId: 1 });
  store.transaction(() => {
    store.unindexMessage({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uid: 1 });
    for (const table of MAILBOX_TABLES) store.db.prepare(`DELETE FROM ${table} WHERE account_id = 1`).run();
    store.db.exec('DELETE FROM accounts WHERE id = 1');
    store.db.exec('DELETE FROM blobs WHERE hash NOT IN (SELECT blob_hash FROM messages)');
  });
  store.scrub();
  assert.equal(disk.holdsOnDisk(secret), false);
  assert.equal(store.search({ accountId: 2, query: 'madagascar', limit: 9 }).length, 1);
  write(1, 'late');
  for (const table of MAILBOX_TABLES) {
    assert.equal(store.db.prepare(`SELECT COUNT(*) FROM ${table} WHERE account_id = 1`).pluck().get(), 0, table);
  }
});

for (const { column, listed, apart } of [
  { column: 'account_id', listed: MAILBOX_TABLES, apart: ['drafts'] },
  // Worked out anew from the mail.
  { column: 'thread_id', listed: CONVERSATION_TABLES, apart: ['conversations', 'unsettled'] },
]) {
  test(`every table with ${column === 'account_id' ? 'an' : 'a'} ${column} is on the list of those that follow it`, (t) => {
    const { store } = new TemporaryStore(t);
    const tables = store.db
      .prepare(`
        SELECT m.name FROM sqlite_master AS m JOIN pragma_table_info(m.name) AS c ON c.name = ? WHERE m.type = 'table'`)
      .pluck()
      .all(column);
    assert.deepEqual([...listed, ...apart].sort(), tables.sort());
  });
}
