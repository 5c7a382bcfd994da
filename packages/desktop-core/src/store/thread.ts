import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { messageOf } from '../refusal.ts';
import type { Store } from './index.ts';
import { forbidOpening, goingFirst, newTurns, type Turn, type Turns, waitUntilClosed } from './turns.ts';
import type { PortionHeard } from './upkeep.ts';

/** The built program holds the thread's file beside this one, as JavaScript. */
const FILE = new URL(`./store-thread${extname(import.meta.url)}`, import.meta.url);
/** A thread that has had nothing to do for so long gives its memory back. */
const IDLE_MS = 20_000;

export interface ThreadData {
  path: string;
  turns: Turns;
}

/** What the store lets its thread do. What goes over and what comes back is plain data. */
export type Handed = 'deliver' | 'importEvents' | 'reconcile' | 'roomTakenAside' | 'storeFeed';

export type ToThread =
  | { kind: 'do'; id: number; name: Handed; given: unknown }
  /** There may be upkeep or long work; somebody may wait for that of a mailbox. */
  | { kind: 'keep-up'; accountId: number | undefined }
  | { kind: 'end' };

export type FromThread =
  | { kind: 'ready' }
  | { kind: 'done'; id: number; answer: unknown }
  | { kind: 'failed'; id: number; failure: Told }
  | { kind: 'portion'; accountId: number | null; failure: Told | null };

/** What of a failure reaches another thread. */
export interface Told {
  message: string;
  code: string | null;
}

const directly: Turn = (write) => write();

/**
 * The store's own thread, with a connection of its own, seen from the thread that has the windows. It writes what is
 * fetched and does upkeep and long work. The store works without it too, and does so until it is ready.
 */
export class StoreThread {
  /** Null in the thread itself. */
  readonly #path: string | null;
  readonly #onPortion: PortionHeard;
  #worker: Worker | null = null;
  #turns = newTurns();
  /** It broke down: for the rest of this run the store does without. */
  #broken = false;
  #idle: NodeJS.Timeout | undefined;
  readonly #handed = new Map<number, PromiseWithResolvers<unknown>>();
  #starting = Promise.withResolvers<void>();
  #lastId = 0;
  ready = false;
  /** Every write of this thread goes through here, so that the other one gives way. */
  turn: Turn = directly;

  constructor(path: string | null, onPortion: PortionHeard) {
    this.#path = path;
    this.#onPortion = onPortion;
  }

  /** Answers whether there is one, or will be in a moment. */
  start(): boolean {
    if (this.#worker) return true;
    if (this.#broken || this.#path === null || this.#path === ':memory:') return false;
    this.#turns = newTurns();
    this.#starting = Promise.withResolvers();
    const workerData: ThreadData = { path: this.#path, turns: this.#turns };
    const worker = new Worker(FILE, { workerData, execArgv: [] });
    worker.on('message', (report: FromThread) => this.#hear(report));
    worker.on('error', (failure) => this.#breakDown(worker, messageOf(failure)));
    worker.on('exit', () => this.#breakDown(worker, 'it ended'));
    this.#worker = worker;
    this.turn = goingFirst(this.#turns);
    this.#endWhenIdle();
    return true;
  }

  /** Answers once it can take something on, and whether it will. */
  async whenReady(): Promise<boolean> {
    if (!this.start()) return false;
    await this.#starting.promise;
    return this.ready;
  }

  /** Lets the thread's store do this, and answers what it answered. */
  hand<Name extends Handed>(name: Name, given: Parameters<Store[Name]>[0]): ReturnType<Store[Name]> {
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#handed.set(id, answer);
    this.#tell({ kind: 'do', id, name, given });
    return answer.promise as ReturnType<Store[Name]>;
  }

  keepUp(accountId?: number): void {
    this.#tell({ kind: 'keep-up', accountId });
  }

  /** Waits until it has written what it has in hand and let go of the file. */
  end(): void {
    const worker = this.#worker;
    if (!worker) return;
    this.#forget(new Error('The store was closed.'));
    if (forbidOpening(this.#turns)) return;
    worker.postMessage({ kind: 'end' } satisfies ToThread);
    waitUntilClosed(this.#turns);
  }

  #tell(message: ToThread): void {
    this.#worker?.postMessage(message);
    this.#endWhenIdle();
  }

  #hear(report: FromThread): void {
    this.#endWhenIdle();
    switch (report.kind) {
      case 'ready':
        this.ready = true;
        this.#starting.resolve();
        return;
      case 'done':
        this.#handed.get(report.id)?.resolve(report.answer);
        this.#handed.delete(report.id);
        return;
      case 'failed':
        this.#handed.get(report.id)?.reject(heard(report.failure));
        this.#handed.delete(report.id);
        return;
      case 'portion':
        this.#onPortion(report.accountId, report.failure && heard(report.failure));
    }
  }

  #endWhenIdle(): void {
    clearTimeout(this.#idle);
    this.#idle = setTimeout(() => {
      if (this.#handed.size > 0) return this.#endWhenIdle();
      this.end();
      // Work that failed there is tried again here.
      this.#onPortion(null, null);
    }, IDLE_MS).unref();
  }

  #breakDown(worker: Worker, why: string): void {
    if (this.#worker !== worker) return;
    this.#broken = true;
    console.error('[store] goes on without its thread:', why);
    this.#forget(new Error('The store could not write what came. The next fetch goes on from there.'));
    // Whoever waits for long work is served without the thread.
    this.#onPortion(null, null);
  }

  #forget(failure: Error): void {
    this.#worker = null;
    this.ready = false;
    this.turn = directly;
    this.#starting.resolve();
    clearTimeout(this.#idle);
    for (const { reject } of this.#handed.values()) reject(failure);
    this.#handed.clear();
  }
}

/** A failure as the caller would have met it here. */
const heard = ({ message, code }: Told): Error => Object.assign(new Error(message), code !== null && { code });
