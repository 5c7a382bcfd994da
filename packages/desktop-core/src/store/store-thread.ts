// The store's own thread, started by `thread.ts`.
import { parentPort, workerData } from 'node:worker_threads';
import { codeOf, messageOf } from '../refusal.ts';
import { Store } from './index.ts';
import type { FromThread, ThreadData, Told, ToThread } from './thread.ts';
import { mayOpen, noteClosed } from './turns.ts';

const { path, turns } = workerData as ThreadData;
const tell = (report: FromThread): void => parentPort?.postMessage(report);
/**
 * Copying an Error between threads drops added properties such as `code`, so message and code
 * travel as a plain object.
 */
const told = (failure: unknown): Told => ({ message: messageOf(failure), code: codeOf(failure) });

// Asked before the store is opened; on a no, the thread ends without a report.
if (!mayOpen(turns)) process.exit();
try {
  const store = new Store(path, {
    givesWay: turns,
    onPortion: (accountId, failure) => tell({ kind: 'portion', accountId, failure: failure && told(failure) }),
  });
  parentPort?.on('message', (asked: ToThread) => {
    switch (asked.kind) {
      // Answers may come in another order than the requests, so each carries the id of its own.
      case 'do':
        // Each name comes with what that method takes.
        (store[asked.name] as (given: unknown) => Promise<unknown>)(asked.given)
          .then((answer) => tell({ kind: 'done', id: asked.id, answer }))
          .catch((failure) => tell({ kind: 'failed', id: asked.id, failure: told(failure) }));
        return;
      case 'keep-up':
        store.keepUp(asked.accountId);
        return;
      case 'end':
        // The store closes before that is noted, so nobody is told of it too early. The exit ends
        // this thread only.
        store.close();
        noteClosed(turns);
        process.exit();
    }
  });
  tell({ kind: 'ready' });
} catch (failure) {
  // A store that failed to open is noted as closed too, and the error goes on to the thread's
  // owner.
  noteClosed(turns);
  throw failure;
}
