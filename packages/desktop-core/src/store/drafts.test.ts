/*
 * Follows drafts through the store: how they are saved and copied, handed to the outbox and taken
 * back, deleted, and offered again after a crash. Saves are made under session 'now', and 'later'
 * stands for the next run. Reopening the store shows that a result was kept on disk, and plain SQL
 * sets up states and times that the tests need to be exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSave } from './drafts.ts';
import type { Store } from './index.ts';
import { TemporaryStore } from './temporary-store.ts';

const file = (text: string) => [{ position: 0, filename: 'a.txt', mime: 'text/plain', bytes: Buffer.from(text) }];

function save(store: Store, more: Partial<DraftSave>) {
  return store.saveDraftDurable({ accountId: 1, sessionId: 'now', ...more });
}

/** A draft that is on its way, and its entry of the outbox. */
function handedOff(store: Store, bodyText: string): { id: number; entry: number } {
  const { id, rev } = save(store, { to: 'bo@x.org', bodyText });
  const ask = { accountId: 1, id: id ?? 0, expectRev: rev, messageId: '<a@x>', raw: Buffer.from('sent') };
  return { id: ask.id, entry: store.promoteDraft(ask).id };
}

test('a save from an older state becomes a second copy, with the files, and overwrites nothing', (t) => {
  const disk = new TemporaryStore(t);
  const missing = { position: 1, filename: 'large.mov', mime: 'video/quicktime', bytes: null };
  const first = save(disk.store, { bodyText: 'first', aliasId: 0, attachments: [...file('kept'), missing] });
  assert.deepEqual(first, { written: true, id: 1, rev: 1, gone: false });
  save(disk.store, { id: 1, expectRev: 1, bodyText: 'second', aliasId: 0 });
  // The row is at rev 2 by now, so a save that expects 1 is out of date. The copy counts on from 1
  // and lands at 2 as well. It names no attachments, so it gets those of the original, the missing
  // file included.
  const copy = save(disk.store, { id: 1, expectRev: 1, bodyText: 'other' });

  const store = disk.reopen();
  const held = store.getDraft({ accountId: 1, id: 1, withAttachmentBytes: true });
  assert.deepEqual([held?.rev, held?.body_text, held?.alias_id], [2, 'second', 0]);
  const second = store.getDraft({ accountId: 1, id: copy.id ?? 0, withAttachmentBytes: true });
  assert.deepEqual([second?.rev, second?.body_text, second?.forked_from], [copy.rev, 'other', 1]);
  assert.deepEqual(second?.attachments, held?.attachments);
  const files = held?.attachments.map(({ size, bytes }) => [size, bytes && String(bytes)]);
  assert.deepEqual(
    files,
    [
      [4, 'kept'],
      [null, null],
    ],
    'of a file that was not kept there is the name',
  );

  // Emptiness is no reason to refuse a save to a row that exists. The text goes because it was
  // left out, the files because the list is empty.
  assert.equal(save(store, { id: 1, expectRev: 2, attachments: [] }).rev, 3);
  const emptied = store.getDraft({ accountId: 1, id: 1 });
  assert.deepEqual([emptied?.body_text, emptied?.attachments], ['', []]);
});

test('only a draft that holds something makes a row', (t) => {
  const { store } = new TemporaryStore(t);
  // White space is dropped before the body is compared: '\n-- \nAnn\n' and the ignored text both
  // become '--Ann', while 'Hi--Ann' differs. A file without bytes still counts as a file. Account
  // 9 has no row to insert from, so nothing is made even though there are words.
  const cases: [more: Partial<DraftSave>, written: boolean][] = [
    [{ bodyText: ' \n', to: ' ' }, false],
    [{ bodyText: '\n-- \nAnn\n', ignoreText: '--\nAnn' }, false],
    [{ bodyText: 'Hi\n-- \nAnn', ignoreText: '--\nAnn' }, true],
    [{ bcc: 'bo@x.org' }, true],
    [{ attachments: file('') }, true],
    [{ allowEmpty: true }, true],
    [{ bodyText: 'for a mailbox that was removed', accountId: 9 }, false],
  ];
  for (const [more, written] of cases) {
    const saved = save(store, more);
    assert.deepEqual([saved.written, saved.id !== null], [written, written], JSON.stringify(more));
  }
});

test('the words of a deleted draft cannot be read in the files of the store', (t) => {
  const disk = new TemporaryStore(t);
  const secret = 'the surprise party';
  const { id } = save(disk.store, { bodyText: secret.repeat(900), attachments: file(secret.repeat(900)) });
  save(disk.store, { bodyText: 'stays' });
  // Copies the long words from the log into the database file. The save after it puts the short
  // ones into the log, so the deletion has to clear both places.
  disk.store.db.pragma('wal_checkpoint');
  save(disk.store, { id, bodyText: secret, bodyHtml: secret });
  // Shows that the search does find the words while they are there; without it the checks below
  // would prove nothing.
  assert.ok(disk.holdsOnDisk(secret));

  const row = disk.store.discardDraft({ accountId: 1, id: id ?? 0 });
  assert.equal(row?.attachments[0]?.bytes?.length, secret.length * 900);
  assert.ok(!disk.holdsOnDisk(secret));
  assert.equal(disk.store.discardDraft({ accountId: 1, id: id ?? 0 }), null);
  assert.deepEqual(save(disk.store, { id, bodyText: 'late' }), { written: false, id: null, rev: 0, gone: true });

  // The raw message of the outbox entry is just 'sent', so the secret lies in the draft alone and
  // must go with it.
  const sent = handedOff(disk.store, secret);
  disk.store.markSent({ id: sent.entry });
  assert.deepEqual(disk.store.reapHandedOffDrafts(), { deleted: 1, released: 0 });
  assert.ok(!disk.holdsOnDisk(secret));

  save(disk.store, { bodyText: secret });
  // Two drafts: the one just saved and 'stays', which the earlier deletions left alone.
  assert.deepEqual(disk.store.discardDraftsForAccount({ accountId: 1 }), { discarded: 2 });
  assert.ok(!disk.holdsOnDisk(secret));
});

test('a draft on its way is neither written nor thrown away, and comes back when its entry has gone', (t) => {
  const disk = new TemporaryStore(t);
  const { id, entry } = handedOff(disk.store, 'words');
  assert.equal(save(disk.store, { id, bodyText: 'more' }).written, false);
  assert.equal(disk.store.closeDraft({ accountId: 1, id }), false);
  assert.equal(disk.store.discardDraft({ accountId: 1, id }), null);
  assert.throws(() => disk.store.adoptDraft({ accountId: 1, id, sessionId: 'now' }), { code: 'DRAFT_GONE' });

  const changes = () => disk.store.db.prepare('SELECT total_changes()').pluck().get();
  const before = changes();
  for (const state of ['queued', 'sending', 'failed', 'unknown']) {
    disk.store.db.prepare('UPDATE outbox SET state = ?').run(state);
    assert.deepEqual(disk.store.reapHandedOffDrafts({ accountId: 1 }), { deleted: 0, released: 0 }, state);
  }
  // The four changes are the updates of the outbox entry above, one for each state. Looking for
  // settled drafts wrote nothing itself.
  assert.equal(changes(), Number(before) + 4);

  disk.store.db.prepare('DELETE FROM outbox WHERE id = ?').run(entry);
  assert.deepEqual(disk.store.reapHandedOffDrafts({ accountId: 2 }), { deleted: 0, released: 0 });
  // With its entry gone the draft was not sent, so it is opened again instead of deleted. It is
  // marked as cleanly closed, which is why no later session is offered it.
  assert.deepEqual(disk.store.reapHandedOffDrafts({ accountId: 1 }), { deleted: 0, released: 1 });
  const store = disk.reopen();
  assert.equal(store.getDraft({ accountId: 1, id })?.body_text, 'words');
  assert.deepEqual(store.recoveredDrafts({ accountId: 1, sessionId: 'later' }), []);
});

test('what a crash left behind is offered back until it is kept or taken over', (t) => {
  const disk = new TemporaryStore(t);
  const [kept = 0, adopted = 0] = ['one', '😀'.repeat(150)].map((bodyText) => save(disk.store, { bodyText }).id ?? 0);
  const taken = handedOff(disk.store, 'three');
  disk.store.cancelSend({ accountId: 1, id: taken.entry });
  assert.ok(disk.store.releaseDraft({ accountId: 1, id: taken.id, sessionId: 'now' }));

  const store = disk.reopen();
  const left = () =>
    store.recoveredDrafts({ accountId: 1, sessionId: 'later' }).map((row) => [row.id, row.offer_count]);
  // Rows saved within the same millisecond are ordered by id alone, others by time, so the list is
  // sorted to make the order certain.
  assert.deepEqual(left().sort(), [
    [kept, 0],
    [adopted, 0],
    [taken.id, 0],
  ]);
  assert.deepEqual(store.recoveredDrafts({ accountId: 1, sessionId: 'now' }), []);
  assert.ok(store.closeDraft({ accountId: 1, id: kept }));
  // Taking a draft over is not a write, so the rev stays at 1. The row now belongs to session
  // 'later', which is not offered its own drafts.
  assert.deepEqual(store.adoptDraft({ accountId: 1, id: adopted, sessionId: 'later' }), { rev: 1 });
  store.markDraftsOffered([taken.id]);
  assert.deepEqual(left(), [[taken.id, 1]]);

  assert.deepEqual(store.draftCounts({ accountId: 1 }), { open: 3 });
  save(store, { id: kept, bodyText: 'one', bcc: 'blind@x.org', attachments: file('x') });
  // Gives each row a time of its own, so that the newest first means the highest id first.
  store.db.prepare('UPDATE drafts SET updated_at = id').run();
  const list = store.drafts({ accountId: 1 });
  assert.deepEqual(
    list.map((row) => row.id),
    [taken.id, adopted, kept],
  );
  // The text is 150 characters but 300 UTF-16 units. SQLite's limit of 200 characters lets all of
  // it through, and the cut to 200 units happens afterwards in JavaScript.
  assert.equal(list[1]?.snippet.length, 200);
  assert.equal(list[2]?.attachments, 1);
  assert.doesNotMatch(JSON.stringify(list), /blind/);
});
