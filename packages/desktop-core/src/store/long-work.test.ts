/*
 * Checks that long work owed to a store ends in the same state however often the process doing it
 * is killed. Four tests fill a store on disk, owe or cause work in it, close it, let one worker
 * process after another go on with it, then reopen the store and look at the outcome. The last
 * test stays in this process and makes the work fail through a trigger instead.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Store } from './index.ts';
import { owed } from './long-work.ts';
import { TemporaryStore } from './temporary-store.ts';

const WORKER = join(import.meta.dirname, 'killed-worker.ts');
/** So many that the store's own thread begins to help. */
const MESSAGES = 2_000;
const place = { folder: 'Work', uidvalidity: 1 };

/**
 * Each message is marked done at a time equal to its uid, so a later query can tell whether every
 * mark stayed with its own message. The same word gives the same texts in every mailbox.
 */
function storeMail(store: Store, accountId: number, word: string): void {
  store.applyUidValidity({ accountId, ...place });
  store.transaction(() => {
    for (let uid = 1; uid <= MESSAGES; uid += 1) {
      const key = { accountId, ...place, uid };
      const text = `${word} ${uid}`;
      const blobHash = store.putBlob(Buffer.from(text));
      store.putMessage({ ...key, blobHash, bodyComplete: true, messageId: `<${uid}@x>`, subject: text });
      store.indexMessage({ ...key, subject: text, sender: '', body: text });
      store.setDone({ accountId, threadId: `<${uid}@x>`, done: true, at: uid });
    }
    store.markComplete({ accountId, ...place, lo: 1, hi: MESSAGES });
  });
}

/** Kills every process soon after its first portion, until one comes to its end. */
async function workUntilDone(path: string): Promise<number> {
  // There is no limit on the rounds: the loop ends because each worker gets through some work
  // before it is killed, and the next goes on from the place noted in the store.
  for (let kills = 0; ; kills += 1) {
    const worker = spawn(process.execPath, [WORKER, path], { stdio: ['ignore', 'pipe', 'inherit'] });
    const ended = once(worker, 'close');
    // A worker that finds little left may end without printing, so waiting for output alone could
    // hang.
    await Promise.race([once(worker.stdout, 'data'), ended]);
    await Promise.race([pause(Math.random() * 400), ended]);
    worker.kill('SIGKILL');
    // A killed process closes with null for its code, so only a worker that came to its own end
    // gives 0.
    if ((await ended)[0] === 0) return kills;
  }
}

const count = (store: Store, from: string) => store.db.prepare(`SELECT COUNT(*) FROM ${from}`).pluck().get();
/**
 * The limit is twice what is stored, so that messages found twice would raise the count instead of
 * being cut off.
 */
const found = (store: Store, query: string) => store.search({ accountId: 1, query, limit: 2 * MESSAGES }).length;

test('a folder renamed under kills keeps every message, its marks and its words', async (t) => {
  const disk = new TemporaryStore(t);
  storeMail(disk.store, 1, 'first');
  disk.store.owe({ kind: 'rename-folder', accountId: 1, from: 'Work', to: 'Jobs' });
  // This one waits, since the mailbox already has work. What is left of the first rename is noted
  // under its old id and so stays ahead. At most 8 steps of 25 messages are done by `owe` itself,
  // which leaves 1,800 of the 2,000 to the workers.
  disk.store.owe({ kind: 'rename-folder', accountId: 1, from: 'Jobs', to: 'Tasks' });
  assert.ok(disk.store.isAtWork({ accountId: 1, folder: 'Tasks' }));
  disk.store.close();
  assert.ok((await workUntilDone(disk.store.db.name)) > 0, 'it was done before the first kill');

  const store = disk.reopen();
  assert.equal(store.db.pragma('integrity_check', { simple: true }), 'ok');
  assert.deepEqual(store.folders({ accountId: 1 }), [{ name: 'Tasks', total: MESSAGES, unread: MESSAGES }]);
  assert.deepEqual([found(store, 'first'), found(store, 'in:Tasks')], [MESSAGES, MESSAGES]);
  assert.equal(count(store, 'messages WHERE done_at = uid'), MESSAGES);
  const ask = { accountId: 1, folder: 'Tasks', uidvalidity: 1 };
  assert.deepEqual(store.missingRanges({ ...ask, lo: 1, hi: MESSAGES }), []);
  assert.deepEqual(store.applyUidValidity(ask), { reset: false, previous: 1 });
});

test('a folder numbered afresh under kills gives its marks to the same mail under new numbers', async (t) => {
  const disk = new TemporaryStore(t);
  storeMail(disk.store, 1, 'first');
  const renumbered = { accountId: 1, folder: 'Work', uidvalidity: 2 };
  assert.equal(disk.store.applyUidValidity(renumbered).reset, true);
  disk.store.close();
  await workUntilDone(disk.store.db.name);

  const store = disk.reopen();
  assert.equal(store.setAside(renumbered).count, MESSAGES);
  assert.deepEqual(store.missingRanges({ ...renumbered, lo: 1, hi: 5 }), [{ lo: 1, hi: 5 }]);
  store.transaction(() => {
    // Half of it is on the server no more.
    for (let uid = 1; uid <= MESSAGES / 2; uid += 1) {
      // The texts come back in reverse: new uid 1 carries the text of old uid 2000, so its mark
      // must be 2000, which is 2001 - 1. Marks that followed the number instead of the content
      // would fail the count below.
      const blobHash = store.putBlob(Buffer.from(`first ${MESSAGES + 1 - uid}`));
      store.putMessage({ ...renumbered, uid, blobHash });
    }
  });
  assert.equal(count(store, `messages WHERE uidvalidity = 2 AND done_at = ${MESSAGES + 1} - uid`), MESSAGES / 2);
  store.owe({ kind: 'judge-set-aside', accountId: 1, folder: 'Work' });
  store.close();
  await workUntilDone(disk.store.db.name);
  const judged = disk.reopen();
  // The 1,000 messages that did not come back are kept as rows, but neither search nor the
  // folder's totals count them.
  assert.deepEqual([count(judged, 'messages WHERE absent = 2'), count(judged, 'messages')], [MESSAGES / 2, MESSAGES]);
  assert.equal(found(judged, 'first'), MESSAGES / 2);
  assert.deepEqual(judged.folders({ accountId: 1 }), [{ name: 'Work', total: MESSAGES / 2, unread: MESSAGES / 2 }]);
});

test('lists and a search index made anew under kills know every message once', async (t) => {
  const disk = new TemporaryStore(t);
  storeMail(disk.store, 1, 'first');
  disk.store.transaction(() => {
    for (const table of ['conversations', 'tallies', 'search_map']) disk.store.db.exec(`DELETE FROM ${table}`);
    disk.store.db.exec("INSERT INTO message_search (message_search) VALUES ('delete-all')");
    // `below` is exclusive and the work goes downwards, so 2,001 takes in the row with id 2,000.
    const all = { below: MESSAGES + 1, left: MESSAGES };
    disk.store.owe({ kind: 'refill-lists', ...all });
    disk.store.owe({ kind: 'refill-index', ...all });
  });
  disk.store.close();
  assert.ok((await workUntilDone(disk.store.db.name)) > 0, 'it was done before the first kill');

  const store = disk.reopen();
  assert.deepEqual(store.refilling(), { lists: 0, search: 0 });
  assert.deepEqual([found(store, 'first'), count(store, 'search_map')], [MESSAGES, MESSAGES]);
  assert.deepEqual(store.folders({ accountId: 1 }), [{ name: 'Work', total: MESSAGES, unread: MESSAGES }]);
  assert.equal(store.recentlyDone({ accountId: 1 })[0]?.doneAt, MESSAGES);
});

test('a mailbox removed under kills leaves no word of its own, and all of the others', async (t) => {
  const disk = new TemporaryStore(t);
  for (const accountId of [1, 2]) storeMail(disk.store, accountId, 'shared');
  // Other words go in under the same keys and are then replaced in turn, so the removal has to
  // clear out earlier text as well as the last.
  storeMail(disk.store, 1, 'unmistakable');
  storeMail(disk.store, 1, 'shared');
  disk.store.transaction(() => {
    disk.store.db.exec('DELETE FROM accounts WHERE id = 1');
    disk.store.owe({ kind: 'forget-mailbox', accountId: 1 });
  });
  disk.store.close();
  await workUntilDone(disk.store.db.name);

  const store = disk.reopen();
  assert.deepEqual(owed(store), []);
  assert.equal(disk.holdsOnDisk('unmistakable'), false);
  // Both mailboxes held equal texts, which share their blobs. Those must outlive the first mailbox
  // because messages of the second still name them.
  assert.deepEqual([count(store, 'messages'), count(store, 'blobs')], [MESSAGES, MESSAGES]);
  assert.equal(store.search({ accountId: 2, query: 'shared', limit: 2 * MESSAGES }).length, MESSAGES);
  assert.equal(store.threadCounts({ accountId: 2 }).yours, 0);
});

test('work that fails holds up neither other mailboxes nor, once it can be done, its own', async (t) => {
  const { store } = new TemporaryStore(t);
  for (const accountId of [1, 2]) storeMail(store, accountId, 'first');
  const renames = [1, 2].map((accountId) => ({ kind: 'rename-folder', accountId, from: 'Work', to: 'Jobs' }) as const);
  for (const work of renames) store.owe(work);
  t.mock.method(console, 'error', () => {});
  // Made only after both renames are owed: `owe` does the first portion at once and would itself
  // throw here.
  store.db.exec(`
    CREATE TRIGGER broken BEFORE UPDATE ON messages WHEN NEW.account_id = 1 BEGIN SELECT RAISE(ABORT, 'broken'); END`);
  const [own, other] = [1, 2].map((accountId) => store.whenFree({ accountId, folder: 'Work' }));
  await assert.rejects(async () => own, /broken/);
  await other;
  store.db.exec('DROP TRIGGER broken');
  // A rename keeps both its old and its new folder name busy, so waiting for the new one works
  // too.
  await store.whenFree({ accountId: 1, folder: 'Jobs' });
  assert.equal(count(store, "messages WHERE folder = 'Jobs'"), 2 * MESSAGES);
});
