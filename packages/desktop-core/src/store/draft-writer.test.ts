/*
 * Runs a DraftWriter against a temporary store, on a clock that the test moves by hand. Composer
 * plays the window around the writer: it hands over the fields as they stand, keeps the armed
 * timers in a list and fires them in order of time. Typing touches the writer, passing time lets
 * it write, and what landed is read back from the store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DraftWriter, type DraftWriterOptions } from './draft-writer.ts';
import type { DraftSaveFields } from './drafts.ts';
import type { Store } from './index.ts';
import { TemporaryStore } from './temporary-store.ts';

/** A composer on a clock that stands still until it is moved. */
class Composer {
  now = 0;
  timers: { at: number; run: () => void }[] = [];
  snapshots = 0;
  fields: DraftSaveFields = {
    aliasId: null,
    kind: 'new',
    to: '',
    cc: '',
    bcc: '',
    subject: '',
    bodyText: '',
    bodyHtml: null,
    inReplyTo: null,
    refs: null,
    threadId: null,
    sendAt: null,
    attachments: [],
  };
  readonly store: Store;
  readonly writer: DraftWriter;

  constructor(store: Store, more: Partial<DraftWriterOptions> = {}) {
    this.store = store;
    this.writer = new DraftWriter({
      store,
      accountId: 1,
      sessionId: 'now',
      id: null,
      rev: 0,
      ignoreText: null,
      snapshot: () => {
        this.snapshots++;
        return this.fields;
      },
      setTimer: (run, ms) => {
        const timer = { at: this.now + ms, run };
        this.timers.push(timer);
        return timer;
      },
      clearTimer: (timer) => {
        this.timers = this.timers.filter((armed) => armed !== timer);
      },
      ...more,
    });
  }

  type(bodyText: string): void {
    this.fields = { ...this.fields, bodyText };
    this.writer.touch();
  }

  /**
   * A timer due exactly at the end still fires. The list is read anew on each turn, because a
   * callback may clear the other timer. When a callback throws, the clock stays at that timer's
   * moment and the rest of the time does not pass.
   */
  pass(ms: number): void {
    const until = this.now + ms;
    for (;;) {
      const due = this.timers.filter((timer) => timer.at <= until).sort((one, other) => one.at - other.at)[0];
      if (!due) break;
      this.now = due.at;
      this.timers = this.timers.filter((timer) => timer !== due);
      due.run();
    }
    this.now = until;
  }

  get stored(): string | undefined {
    return this.store.getDraft({ accountId: 1, id: this.writer.id ?? 0 })?.body_text;
  }
}

test('an edit is written 400 ms after the last one, and after 5 s at the latest', (t) => {
  const composer = new Composer(new TemporaryStore(t).store);
  composer.type('a');
  composer.pass(399);
  assert.equal(composer.snapshots, 0);
  composer.pass(1);
  assert.equal(composer.stored, 'a');

  // The first write landed at 400, so the longest wait ends at 5400. Edits 250 ms apart keep
  // pushing the quiet timer away: the 20th comes at 5150 and would be written at 5550, but the
  // other timer takes it at 5400.
  for (let edit = 1; edit <= 20; edit++) {
    composer.type(`steady ${edit}`);
    composer.pass(250);
  }
  assert.equal(composer.stored, 'steady 20');
  assert.deepEqual([composer.writer.rev, composer.snapshots, composer.timers.length], [2, 2, 0]);
});

test('what is stored already is not written again, and attachments count as changed only when they are', (t) => {
  const composer = new Composer(new TemporaryStore(t).store);
  const revAfter = (attachments: DraftSaveFields['attachments']) => {
    composer.fields = { ...composer.fields, attachments };
    composer.type('words');
    composer.pass(800);
    composer.writer.flush({ durable: true });
    return composer.writer.rev;
  };
  const file = { position: 0, filename: 'a', mime: 'text/plain', bytes: Buffer.from('a') };
  assert.equal(revAfter([]), 1);
  assert.equal(revAfter([]), 1);
  composer.fields = { ...composer.fields, attachments: [file] };
  composer.writer.flush({ durable: true });
  assert.equal(composer.writer.rev, 2);
  // Null means unchanged, so the stored file stays and nothing is written. The empty list after it
  // takes the file away, which is a change only because the row held one.
  assert.equal(revAfter(null), 2);
  assert.equal(revAfter([]), 3);
});

test('a failed write is tried again, and after a failed close the draft is offered back as last stored', (t) => {
  const { store } = new TemporaryStore(t);
  const composer = new Composer(store);
  composer.type('kept');
  composer.pass(800);
  const save = store.saveDraftDurable;
  store.saveDraftDurable = () => {
    throw new Error('disk full');
  };
  composer.type('more');
  assert.throws(() => composer.pass(800), /disk full/);
  assert.equal(composer.writer.rev, 1);
  store.saveDraftDurable = save;
  // The quiet timer failed at 1200, where the clock stopped. The timer for the longest wait, armed
  // at 800, is still due at 5800, before these 5000 ms end at 6200.
  composer.pass(5000);
  assert.deepEqual([composer.stored, composer.writer.rev], ['more', 2]);

  composer.type('lost');
  store.saveDraftDurable = () => {
    throw new Error('disk full');
  };
  assert.throws(() => composer.writer.close(), /disk full/);
  // The store works again, so only the closed writer can be why nothing more is written. The
  // failed flush also kept `close` from marking the row as cleanly closed, so another session is
  // offered it.
  store.saveDraftDurable = save;
  composer.fields = { ...composer.fields, bodyText: '' };
  composer.pass(10_000);
  assert.equal(composer.writer.flush({ durable: true }), null);
  assert.deepEqual(
    store.recoveredDrafts({ accountId: 1, sessionId: 'later' }).map((row) => row.body_text),
    ['more'],
  );
});

test('the writer goes on with the second copy, and learns that its row has gone', (t) => {
  const { store } = new TemporaryStore(t);
  const composer = new Composer(store);
  composer.type('mine');
  composer.writer.flush({ durable: true });
  const original = composer.writer.id ?? 0;
  // Without `expectRev` this overwrites the row in place and takes it from rev 1 to 2. The writer
  // still expects 1, so its next save becomes a copy, which counts on from 1 to 2.
  store.saveDraft({ accountId: 1, sessionId: 'other', id: original, bodyText: 'theirs' });
  // Unchanged words are no reason to believe that the row still holds them.
  composer.writer.flush({ durable: true });
  assert.notEqual(composer.writer.id, original);
  assert.deepEqual([composer.stored, composer.writer.rev], ['mine', 2]);
  assert.equal(store.getDraft({ accountId: 1, id: original })?.body_text, 'theirs');

  store.discardDraft({ accountId: 1, id: composer.writer.id ?? 0 });
  composer.type('late');
  composer.pass(800);
  assert.equal(composer.writer.gone, true);
  assert.deepEqual(store.draftCounts({ accountId: 1 }), { open: 1 });
});

test('closing keeps the last words, leaves no row for nothing, and lets a draft on its way go', (t) => {
  const { store } = new TemporaryStore(t);
  const untouched = new Composer(store, { ignoreText: 'Ann' });
  untouched.type('\nAnn');
  assert.equal(untouched.writer.close(), null);

  const closed = new Composer(store);
  closed.type('last words');
  assert.equal(typeof closed.writer.close(), 'number');
  assert.equal(closed.timers.length, 0);
  assert.equal(closed.stored, 'last words');

  // An empty draft makes no row but may update one: 'Dear' made it, so 'Ann' is written there too.
  // Closing without `keepsEmpty` is what removes it.
  const emptied = new Composer(store, { ignoreText: 'Ann' });
  for (const words of ['Dear', 'Ann']) {
    emptied.type(words);
    emptied.pass(500);
  }
  assert.equal(emptied.stored, 'Ann');
  assert.equal(emptied.writer.close({ keepsEmpty: false }), null);

  const sent = new Composer(store);
  sent.type('sent');
  sent.writer.flush({ durable: true });
  const { id, rev } = sent.writer;
  store.promoteDraft({ accountId: 1, id: id ?? 0, expectRev: rev, messageId: '<a@x>', raw: Buffer.from('sent') });
  // The row is no longer open, so the last save and the clean close both leave it as it is.
  sent.type('and more');
  assert.equal(sent.writer.close(), id);
  assert.equal(sent.stored, 'sent');

  const stopped = new Composer(store);
  stopped.type('stopped');
  // The timers stay armed and fire, but the flush returns before it takes a snapshot.
  stopped.writer.closed = true;
  stopped.pass(10_000);
  assert.equal(stopped.writer.close(), null);
  // The one left is 'last words'. It was written under session 'now', so only its clean close
  // keeps it from being offered to 'later'.
  assert.deepEqual(store.draftCounts({ accountId: 1 }), { open: 1 });
  assert.deepEqual(store.recoveredDrafts({ accountId: 1, sessionId: 'later' }), []);
});
