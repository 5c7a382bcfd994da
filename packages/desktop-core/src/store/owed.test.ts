/*
 * Exercises the moves that rules owe and the log of automatic mail. Both tests write through one
 * store, then reopen it before reading back, so the later answers rest on what was saved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TemporaryStore } from './temporary-store.ts';

test('a conversation owes a move once, and a move that keeps failing goes last and is given up', (t) => {
  const disk = new TemporaryStore(t);
  const queue = (threadId: string, accountId = 1) =>
    disk.store.queueRuleAction({ accountId, threadId, action: 'move', target: 'Bills', byRule: 'r', now: 5 }).queued;
  // The third call repeats a move already owed. Account 2 owes its own, while account 9 has no row
  // in accounts, so the insert selects nothing.
  assert.deepEqual(
    [queue('a'), queue('b'), queue('a'), queue('a', 2), queue('a', 9)],
    [true, true, false, true, false],
  );

  const store = disk.reopen();
  const owed = () => store.owedRuleActions({ accountId: 1 }).map((action) => action.thread_id);
  const [first] = store.owedRuleActions({ accountId: 1, limit: 1 });
  assert.equal(first?.thread_id, 'a');
  const fail = () => store.ruleActionFailed(first.id, 'no such folder').givenUp;
  assert.equal(fail(), false);
  // Both were queued at 5, so the one failure alone puts "a" behind "b".
  assert.deepEqual(owed(), ['b', 'a']);
  // With the failure above these make five, the limit at which a move is given up.
  assert.deepEqual([fail(), fail(), fail(), fail()], [false, false, false, true]);
  assert.deepEqual(owed(), ['b']);
  // A move that was given up does not block a new one for the same conversation.
  assert.equal(queue('a'), true);

  for (const action of store.owedRuleActions({ accountId: 1 })) store.ruleActionDone(action.id);
  assert.deepEqual(owed(), []);
});

test('automatic mail is remembered by bare address and by the message it answered', (t) => {
  const disk = new TemporaryStore(t);
  const kind = 'ooo';
  disk.store.recordAutoSend({ accountId: 1, kind, to: 'Bo <Bo@X.org>', at: 20, messageId: '<m@x>', messageDate: 7 });
  disk.store.recordAutoSend({ accountId: 1, kind, to: 'cy@x.org', at: 5, messageId: '<undated@x>' });
  disk.store.recordAutoSend({ accountId: 1, kind, to: 'bo@x.org', at: 10 });
  disk.store.recordAutoSend({ accountId: 9, kind, to: 'bo@x.org', at: 30 });

  const store = disk.reopen();
  // The latest time wins, not the last insert: 10 was recorded after 20.
  assert.deepEqual(store.lastAutoSend({ accountId: 1, kind, to: 'BO@x.org' }), { kind, to: 'bo@x.org', at: 20 });
  assert.equal(store.lastAutoSend({ accountId: 1, kind: 'forward', to: 'bo@x.org' }), null);
  // The bound is inclusive: from 10 on, the sends at 10 and 20 count and the one at 5 does not.
  assert.deepEqual(
    [10, 11, 21].map((since) => store.autoSendCount({ accountId: 1, kind, since })),
    [2, 1, 0],
  );
  // Without a date the SQL comparison yields null, which COALESCE turns into a match, so the id
  // alone decides.
  const isSent = (accountId: number, messageId: string, messageDate: number | null = null) =>
    store.autoSentFor({ accountId, kind, messageId, messageDate });
  assert.deepEqual([isSent(1, '<m@x>'), isSent(2, '<m@x>'), isSent(9, '<m@x>')], [true, false, false]);
  // Another message of the same id, and one that was answered before dates were noted.
  assert.deepEqual([isSent(1, '<m@x>', 7), isSent(1, '<m@x>', 8), isSent(1, '<undated@x>', 8)], [true, false, true]);
});
