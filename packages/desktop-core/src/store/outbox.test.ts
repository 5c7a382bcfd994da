import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Store } from './index.ts';
import type { OutboxRow } from './outbox.ts';
import { TemporaryStore } from './temporary-store.ts';

const MINUTE = 60_000;

function queue(store: Store, more: Partial<Parameters<Store['queueSend']>[0]> = {}): number {
  return store.queueSend({ accountId: 1, messageId: '<a@x>', raw: 'words', to: 'bo@x.org', undoMs: 0, ...more }).id;
}

function entry(store: Store, id: number): OutboxRow | undefined {
  return store.outbox({ accountId: 1 }).find((row) => row.id === id);
}

test('a message waits out its undo window, is claimed once, and after a crash only what was handed over is in doubt', (t) => {
  const disk = new TemporaryStore(t);
  const raw = Buffer.from([0, 255, 13, 10]);
  const before = Date.now();
  const { id, sendAfter } = disk.store.queueSend({
    accountId: 1,
    messageId: '<a@x>',
    raw,
    to: ['"Low, Bo" <Bo@X.org>', 'cy@x.org'],
  });
  assert.ok(sendAfter >= before + 12_000 && sendAfter <= Date.now() + 12_000);
  assert.equal(disk.store.claimNextSend({ accountId: 1 }), null);
  assert.equal(disk.store.claimNextSend({ accountId: 2, now: sendAfter }), null);
  assert.deepEqual(disk.store.claimNextSend({ accountId: 1, now: sendAfter })?.raw, raw);

  let store = disk.reopen();
  assert.equal(store.claimNextSend({ accountId: 1, now: sendAfter }), null);
  assert.equal(store.requeueInterrupted({ accountId: 1 }), 1);
  assert.deepEqual(store.claimNextSend({ accountId: 1, now: sendAfter })?.raw, raw);
  store.noteHandedOver({ id });

  store = disk.reopen();
  assert.equal(store.requeueInterrupted({ accountId: 1 }), 0);
  assert.deepEqual(
    store.sentCopiesDue({ accountId: 1, state: 'sending' }).map((copy) => copy.id),
    [id],
  );
  assert.deepEqual(store.envelopeFor(id), ['bo@x.org', 'cy@x.org']);
  assert.equal(entry(store, id)?.to_addrs, '"Low, Bo" <Bo@X.org>, cy@x.org');
});

test('a message sent while the clock was ahead does not wait for that time to come, one for a chosen time does', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2026, 5, 1, 14) });
  const { store } = new TemporaryStore(t);
  const [usual, refused] = [queue(store, { undoMs: MINUTE }), queue(store)];
  store.markSendFailed({ id: refused, error: 'busy', retry: true });
  queue(store, { sendAt: Date.now() + MINUTE });
  assert.equal(store.claimNextSend({ accountId: 1 }), null);
  t.mock.timers.setTime(Date.UTC(2026, 5, 1, 12));
  const claimed = Array.from({ length: 3 }, () => store.claimNextSend({ accountId: 1 })?.id);
  assert.deepEqual(claimed, [usual, refused, undefined]);
});

test('a sent message leaves the outbox a month after, unless it has the only copy', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2026, 5, 1) });
  const { store } = new TemporaryStore(t);
  const key = { accountId: 1, folder: 'Sent', uidvalidity: 1 };
  for (const [uid, messageId] of ['<held@x>', '<only copy@x>'].entries()) {
    const id = queue(store, { messageId });
    store.markSent({ id });
    store.noteFiled({ id, folder: 'Sent' });
    if (uid === 0)
      store.putMessage({ ...key, uid, messageId, blobHash: store.putBlob(Buffer.from('x')), bodyComplete: true });
  }
  const listed = () => {
    store.emptySent({ accountId: 1 });
    return store.outbox({ accountId: 1 }).map((row) => row.message_id);
  };
  assert.equal(listed().length, 2);
  t.mock.timers.setTime(Date.UTC(2026, 6, 2));
  assert.deepEqual(listed(), ['<only copy@x>']);
});

test('each answer of the person counts in one state only, and only for its own mailbox', (t) => {
  const { store } = new TemporaryStore(t);
  const states = ['queued', 'sending', 'sent', 'failed', 'unknown'] as const;
  const answers: Record<
    string,
    [works: string, after: string | undefined, (a: { accountId: number; id: number }) => boolean]
  > = {
    cancel: ['queued', undefined, (a) => store.cancelSend(a)],
    retry: ['failed', 'queued', (a) => store.retrySend(a)],
    discard: ['failed', undefined, (a) => store.discardSend(a)],
    'clear the note': ['sent', 'sent', (a) => store.clearSendNote(a)],
    'it was sent': ['unknown', 'sent', (a) => store.resolveUnknownSend({ ...a, outcome: 'sent' }).settled],
    'send it': ['unknown', 'queued', (a) => store.resolveUnknownSend({ ...a, outcome: 'resend' }).settled],
    'do not send it': ['unknown', undefined, (a) => store.resolveUnknownSend({ ...a, outcome: 'discard' }).settled],
  };
  for (const [name, [works, after, answer]] of Object.entries(answers)) {
    for (const state of states) {
      const id = queue(store, { undoMs: MINUTE });
      store.db.prepare('UPDATE outbox SET state = ?, last_error = ? WHERE id = ?').run(state, 'why', id);
      assert.equal(answer({ accountId: 2, id }), false);
      assert.equal(answer({ accountId: 1, id }), state === works, `${name}, ${state}`);
      const row = entry(store, id);
      assert.equal(row?.state, state === works ? after : state, `${name}, ${state}`);
      if (state !== works || !row) continue;
      assert.equal(row.last_error, null);
      if (after === 'queued') assert.ok(row.send_after <= Date.now(), 'due now');
    }
  }
});

test('a refused message waits longer each time, without holding back the others', (t) => {
  const { store } = new TemporaryStore(t);
  const id = queue(store);
  const next = queue(store);
  const now = Date.now() + 1;
  const waits = Array.from({ length: 7 }, () => {
    assert.equal(store.claimNextSend({ accountId: 1, now: now + 31 * MINUTE })?.id, id);
    store.markSendFailed({ id, error: 'busy', retry: true, now });
    const wait = (entry(store, id)?.send_after ?? 0) - now;
    store.db.prepare('UPDATE outbox SET send_after = 0 WHERE id = ?').run(id);
    return wait / MINUTE;
  });
  assert.deepEqual(waits, [1, 2, 4, 8, 16, 30, 30]);

  store.markSendFailed({ id, error: 'busy', retry: true });
  assert.equal(store.claimNextSend({ accountId: 1 })?.id, next);
  store.markSent({ id: next, note: 'refused cy@x.org' });
  store.markSendFailed({ id: next, error: 'late', retry: true, backoffMs: 0 });
  assert.deepEqual([entry(store, next)?.state, entry(store, next)?.last_error], ['sent', 'refused cy@x.org']);
  store.markSendFailed({ id, error: 'no such user', retry: false });
  assert.deepEqual([entry(store, id)?.state, entry(store, id)?.last_error], ['failed', 'no such user']);
});

test('a draft is handed over together with its message, or not at all', (t) => {
  const disk = new TemporaryStore(t);
  const draft = disk.store.saveDraft({
    accountId: 1,
    sessionId: 's',
    to: 'Bo <bo@x.org>, cy@x.org',
    cc: 'cy@x.org',
    bcc: 'blind@x.org',
    subject: 'Lunch',
    threadId: 't1',
  });
  const id = draft.id ?? 0;
  const ask = { accountId: 1, id, expectRev: draft.rev, messageId: '<a@x>', raw: Buffer.from('words') };
  assert.throws(() => disk.store.promoteDraft({ ...ask, expectRev: 0 }), { code: 'DRAFT_CHANGED' });
  assert.throws(() => disk.store.promoteDraft({ ...ask, accountId: 2 }), { code: 'DRAFT_GONE' });
  assert.throws(() => disk.store.promoteDraft({ ...ask, accountId: 9 }), { code: 'NO_ACCOUNT' });
  assert.throws(() => queue(disk.store, { accountId: 9 }), { code: 'NO_ACCOUNT' });
  assert.deepEqual(disk.store.outbox({ accountId: 1 }), []);

  const queued = disk.store.promoteDraft(ask);
  assert.throws(() => disk.store.promoteDraft(ask), { code: 'DRAFT_GONE' });
  const store = disk.reopen();
  const [row, ...others] = store.outbox({ accountId: 1 });
  assert.deepEqual(others, []);
  assert.deepEqual([row?.id, row?.subject, row?.thread_id], [queued.outboxId, 'Lunch', 't1']);
  assert.doesNotMatch(JSON.stringify(row), /blind/);
  assert.deepEqual(store.envelopeFor(queued.id), ['bo@x.org', 'cy@x.org', 'cy@x.org', 'blind@x.org']);
  const handed = store.getDraft({ accountId: 1, id });
  assert.deepEqual([handed?.state, handed?.outbox_id, handed?.rev], ['handed-off', queued.id, draft.rev]);
});
