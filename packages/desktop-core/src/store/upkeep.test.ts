import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { TemporaryStore } from './temporary-store.ts';

test('in the turns after a write the log is carried into the file and deleted words leave the index', async (t) => {
  const { store } = new TemporaryStore(t);
  const key = (uid: number) => ({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uid });
  const waiting = () => {
    const [state] = store.db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[];
    return state && state.log - state.checkpointed;
  };
  const holding = store.db.prepare("SELECT COUNT(*) FROM message_search_data WHERE instr(block, 'zanzibar')").pluck();
  store.transaction(() => {
    store.putBlob(Buffer.alloc(6_000_000));
    for (const uid of [1, 2])
      store.indexMessage({ ...key(uid), subject: uid === 1 ? 'zanzibar' : 'x', sender: '', body: '' });
  });
  store.unindexMessage(key(1));
  assert.ok(Number(waiting()) > 1000);
  assert.equal(holding.get(), 1);

  for (let turn = 0; turn < 10; turn += 1) await nextTurn();

  assert.ok(Number(waiting()) < 1000);
  assert.equal(holding.get(), 0);
});
