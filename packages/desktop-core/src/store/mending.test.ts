import assert from 'node:assert/strict';
import { closeSync, openSync, writeSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Store } from './index.ts';
import { migrateSchema } from './migrations.ts';
import { TemporaryStore } from './temporary-store.ts';

const MESSAGES = 300;
const key = (uid: number) => ({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uid });

function keep(store: Store, ...uids: number[]): void {
  store.transaction(() => {
    for (const uid of uids) {
      const body = `word${uid % 10} ${'more '.repeat(uid)}`;
      const [subject, sender] = [`number${uid}`, `person${uid}@example.org`];
      const blobHash = store.putBlob(Buffer.from(`Subject: ${subject}\r\n\r\n${body}`));
      const about = { messageId: `<${uid}@x>`, subject, fromAddr: sender, dateUtc: uid, previewText: body };
      store.putMessage({ ...key(uid), ...about, blobHash, bodyComplete: true });
      store.indexMessage({ ...key(uid), subject, sender, body });
    }
  });
}

/** Overwrites every page of a table or an index but the first, or that one when there is no other. */
function ruin({ db }: Store, tree: string): void {
  const pages = db.prepare('SELECT pageno FROM dbstat WHERE name = ? ORDER BY path').pluck().all(tree) as number[];
  ruinPages({ db }, pages.length > 1 ? pages.slice(1) : pages);
}

function ruinPages({ db }: Pick<Store, 'db'>, pages: number[]): void {
  db.close();
  const file = openSync(db.name, 'r+');
  for (const page of pages) writeSync(file, Buffer.alloc(4096, 0xa5), 0, 4096, (page - 1) * 4096);
  closeSync(file);
}

const seen = (store: Store) => ({
  folders: store.folders({ accountId: 1 }),
  counts: store.threadCounts({ accountId: 1 }),
  listed: store.threads({ accountId: 1, limit: MESSAGES * 2 }).map(({ subject }) => subject),
  found: store.search({ accountId: 1, query: 'word7', limit: MESSAGES }).map(({ uid }) => uid),
});

test('a damaged page of stored bytes costs the message that lies on it alone', (t) => {
  t.mock.method(console, 'error', () => {});
  const disk = new TemporaryStore(t);
  const [lost, kept] = ['lost ', 'kept '].map((word) => disk.store.putBlob(Buffer.from(word.repeat(5000))));
  assert.ok(lost && kept);
  const pages = disk.store.db.prepare("SELECT pageno FROM dbstat WHERE name = 'blobs' AND path LIKE '%000+%'");
  ruinPages(disk.store, [pages.pluck().all()[1] as number]);
  const store = disk.reopen();
  assert.deepEqual([store.verifyBlob(lost), store.verifyBlob(kept)], [{ ok: false, reason: 'corrupt' }, { ok: true }]);
});

test('whatever is worked out from the mail may be damaged: mail goes on arriving, and all of it is seen again', async (t) => {
  t.mock.method(console, 'error', () => {});
  const whole = new TemporaryStore(t).store;
  const first = Array.from({ length: MESSAGES }, (_, index) => index + 1);
  keep(whole, ...first, MESSAGES + 1);
  const damaged = [
    ...['message_search_data', 'message_search_idx', 'message_search_config', 'search_map'],
    ...['conversations', 'conversations_thread', 'tallies', 'unsettled'],
    ...['messages_people', 'sqlite_autoindex_messages_1', 'blobs_room', 'sqlite_autoindex_blobs_1'],
    'long_work',
  ];
  for (const tree of damaged) {
    const disk = new TemporaryStore(t);
    keep(disk.store, ...first);
    seen(disk.store);
    ruin(disk.store, tree);

    const store = disk.reopen();
    keep(store, MESSAGES + 1);
    seen(store);
    while (store.refilling().lists + store.refilling().search > 0) await pause(5);
    assert.deepEqual(seen(store), seen(whole), tree);
    const faults = store.db.pragma('integrity_check') as { integrity_check: string }[];
    const text = faults.map((fault) => fault.integrity_check).join('\n');
    assert.doesNotMatch(text, /^(?!ok$|\*\*\* in database|Page \d+: never used)./m, tree);
  }
});

test('what tells how far a folder is fetched may be damaged: the next fetch finds out, and old mail stays old', (t) => {
  t.mock.method(console, 'error', () => {});
  const inbox = { accountId: 1, folder: 'INBOX', uidvalidity: 1 };
  const all = { ...inbox, lo: 5, hi: 9 };
  for (const tree of ['folders', 'synced_ranges', 'synced_ranges_folder', 'messages_absent', 'messages_incomplete']) {
    const disk = new TemporaryStore(t);
    disk.store.applyUidValidity(inbox);
    disk.store.keepWindow({ ...inbox, lowest: 5, depth: 5 });
    disk.store.markComplete(all);
    ruin(disk.store, tree);

    const store = disk.reopen();
    assert.equal(store.applyUidValidity(inbox).reset, false, tree);
    assert.deepEqual([store.setAside(inbox).count, store.incompleteMessages(inbox)], [0, []], tree);
    assert.equal(store.lowestFetched(inbox), 5, tree);
    assert.deepEqual(store.missingRanges(all), tree === 'synced_ranges' ? [{ lo: 5, hi: 9 }] : [], tree);
    store.markComplete(all);
    assert.deepEqual(store.missingRanges(all), [], tree);
  }
});

test('what was half done may be damaged: mail in doubt is looked for, none sent long ago is filed again', async (t) => {
  t.mock.method(console, 'error', () => {});
  const disk = new TemporaryStore(t);
  for (const messageId of ['handed over', 'sent now', 'sent long ago']) {
    const { id } = disk.store.queueSend({ accountId: 1, messageId, raw: 'words', to: 'bob@example.net', undoMs: 0 });
    disk.store.claimNextSend({ accountId: 1 });
    disk.store.noteHandedOver({ id });
    if (messageId !== 'handed over') disk.store.markSent({ id });
  }
  disk.store.db.exec("UPDATE outbox SET handed_at = handed_at - 1e9 WHERE message_id = 'sent long ago'");
  disk.store.putMessage({ ...key(1), accountId: 2 });
  disk.store.db.exec('DELETE FROM accounts WHERE id = 2');
  ruin(disk.store, 'sent_copies');
  ruin(disk.reopen(), 'long_work');

  const store = disk.reopen();
  const due = (state: 'sending' | 'sent') =>
    store.sentCopiesDue({ accountId: 1, state }).map(({ message_id }) => message_id);
  assert.deepEqual([due('sending'), due('sent')], [['handed over'], ['sent now']]);
  while (store.getMessage({ ...key(1), accountId: 2 })) await pause(5);
});

test('an updated program brings its tables up to date also where rows that it would change are damaged', (t) => {
  const disk = new TemporaryStore(t);
  const first = 'CREATE TABLE things (name TEXT); INSERT INTO things SELECT email || zeroblob(3000) FROM accounts';
  migrateSchema(disk.store.db, 'things', [first]);
  ruin(disk.store, 'things');
  const { db } = disk.reopen();
  const column = 'ALTER TABLE things ADD COLUMN size INTEGER';
  const whole = `${column}; UPDATE things SET size = length(name)`;
  assert.throws(() => migrateSchema(db, 'things', [first, whole]), { code: 'SQLITE_CORRUPT' });
  migrateSchema(db, 'things', [first, { whole, ifDamaged: column }]);
  assert.equal((db.pragma('table_info(things)') as unknown[]).length, 2);
});

test('a damaged page among the mail keeps no deleted bytes in the file', async (t) => {
  t.mock.method(console, 'error', () => {});
  const disk = new TemporaryStore(t);
  keep(disk.store, 1, 2, 3);
  seen(disk.store);
  const deleted = disk.store.putBlob(Buffer.from('deleted'));
  disk.store.db.exec(
    `INSERT INTO long_work (work) VALUES ('{"kind":"find-misread","after":0}'), ('{"kind":"clear-up"}')`,
  );
  ruin(disk.store, 'messages');
  const store = disk.reopen();
  store.keepUp();
  const giveUp = performance.now() + 5000;
  while (store.getBlob(deleted) && performance.now() < giveUp) await pause(5);
  assert.equal(store.getBlob(deleted), null);
});

test('damaged contacts and events are left out and counted by what shows or copies them, and by nothing that writes', async (t) => {
  t.mock.method(console, 'error', () => {});
  const disk = new TemporaryStore(t);
  const calendarId = disk.store.addCalendar({ name: 'Mine', colour: '#000000' });
  const [book] = disk.store.contactBooks();
  const note = 'x'.repeat(900);
  for (let day = 10; day < 30; day += 1) {
    const startsWall = `2027-01-${day}T10:00:00`;
    disk.store.putEvent({ calendarId, uid: `${day}`, summary: `${day}`, startsWall, description: note });
    disk.store.putContact({ bookId: book?.id ?? 0, fullName: `${day}`, note, fields: [] });
  }
  const leaf = disk.store.db.prepare("SELECT pageno FROM dbstat WHERE name = ? AND pagetype = 'leaf' LIMIT 1").pluck();
  ruinPages(
    disk.store,
    ['contacts', 'events'].map((table) => Number(leaf.get(table))),
  );

  const store = disk.reopen();
  const year = { from: Date.UTC(2027), to: Date.UTC(2028) };
  assert.throws(() => store.occurrences(year), { code: /^SQLITE_CORRUPT/ });
  const events = store.leniently((held) => held.occurrences(year)).length;
  const people = store.leniently((held) => held.findContacts({ term: '', limit: 99 })).total;
  const cards = (await store.leniently((held) => held.exportVcards(null))).match(/^BEGIN:VCARD/gm)?.length;
  assert.ok(events > 10 && people > 10);
  assert.deepEqual(store.unreadable(), { contacts: 20 - people, events: 20 - events });
  assert.equal(cards, people);
});
