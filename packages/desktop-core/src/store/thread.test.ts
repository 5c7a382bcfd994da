import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import type { Worker } from 'node:worker_threads';
import { TemporaryStore } from './temporary-store.ts';

test('when the thread dies amid its work, all who wait for it are answered, and the store goes on without it', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { store } = new TemporaryStore(t);
  const place = { accountId: 1, folder: 'Work', uidvalidity: 1 };
  const deliver = (lo: number) => {
    const messages = Array.from({ length: 100 }, (_, index) => {
      const text = `mail ${lo + index}`;
      return { uid: lo + index, source: Buffer.from(text), text, subject: text };
    });
    const completes = { kind: 'range', lo, hi: lo + 99 } as const;
    return store.deliver({ ...place, messages, heldBefore: [], oldBelow: 0, completes });
  };
  store.applyUidValidity(place);
  const born = once(process, 'worker');
  store.expectMuch();
  const [thread] = (await born) as [Worker];
  await once(thread, 'message');

  const deliveries = Array.from({ length: 20 }, (_, index) => deliver(1 + index * 100));
  const answers = Promise.allSettled(deliveries);
  await deliveries[0];
  void thread.terminate();
  store.owe({ kind: 'rename-folder', accountId: 1, from: 'Work', to: 'Jobs' });
  await Promise.all([answers, store.whenFree(place)]);
  place.folder = 'Jobs';
  assert.deepEqual(await deliver(2001), { kind: 'stored', messages: 100 });
});
