import { messageOf } from '../refusal.ts';
import type { Store } from './index.ts';
import { joinIndex } from './long-deeds.ts';
import {
  accountOf,
  doPortion,
  endAtDamage,
  type FolderAsk,
  isAtWork,
  isLongest,
  type Owed,
  owed,
} from './long-work.ts';
import type { StoreThread } from './thread.ts';

/** Pages in the log that are worth a turn: carrying them into the file takes about 15 ms. */
const LONG_LOG = 500;
/** Pages of the search index that are written anew in one turn: also about 15 ms. */
const INDEX_STEP = 200;
/**
 * Such steps that the store's own thread does after each write. A message's words are written anew about four times until
 * its piece is a large one; once sixteen pieces of a size wait, some write has to join them all, for a third of a second.
 */
const MOST_INDEX_STEPS = 4;
/** Long work that takes no longer is over before the store's own thread has begun. */
const FEW_PORTIONS = 5;
/** Until what failed, as on a full disk, is tried again by itself. */
const TRIED_AGAIN_MS = 60_000;

/** A portion of a mailbox's long work was done, or failed. */
export type PortionHeard = (accountId: number | null, failure: Error | null) => void;

/**
 * What writes leave to be done, in turns of its own: done within the writes, it would make every second one twice as
 * long, and the removal of many messages several times.
 */
export class Upkeep {
  readonly #store: Store;
  readonly #thread: StoreThread;
  /** Given to the store's own thread alone. */
  readonly #onPortion: PortionHeard | undefined;
  #planned = false;
  /** One after the other, without a moment in which nothing was owed. */
  #portions = 0;
  /** Whose long work failed. The rest of it waits, so that it is done in its order; that of other mailboxes goes on. */
  readonly #failed = new Set<number | null>();
  #waiting: { ask: FolderAsk; resolve(): void; reject(failure: unknown): void }[] = [];

  constructor(store: Store, thread: StoreThread, onPortion?: PortionHeard) {
    this.#store = store;
    this.#thread = thread;
    this.#onPortion = onPortion;
  }

  /** Work that failed is tried again by itself, or at once when somebody waits for it. */
  soon(waitedFor?: number): void {
    if (waitedFor !== undefined) {
      this.#failed.delete(waitedFor);
      if (this.#thread.ready) this.#thread.keepUp(waitedFor);
    }
    if (this.#planned) return;
    this.#planned = true;
    setImmediate(async () => {
      let more = false;
      try {
        if (this.#thread.ready) this.#thread.keepUp();
        else more = this.#store.db.open && (await this.#next());
      } catch (failure) {
        // Nothing is lost by it, and the next write tries again.
        console.error('[store] upkeep failed:', messageOf(failure));
      }
      this.#planned = false;
      if (more) this.soon();
    });
  }

  /** Answers whether there may be more to do. */
  async #next(): Promise<boolean> {
    const steps = this.#onPortion ? MOST_INDEX_STEPS : 0;
    for (let step = 0; step < steps && joinIndex(this.#store, INDEX_STEP); step += 1);
    if (this.#shortenLog()) return true;
    const works = owed(this.#store).filter(({ work }) => !this.#failed.has(accountOf(work)));
    const isMuch = this.#portions >= FEW_PORTIONS || works.some(isLongest);
    // The thread looks for all of this as soon as it is ready.
    if (works.length > 0 && isMuch && this.#thread.start()) return false;
    return (await this.#work(works[0])) || joinIndex(this.#store, INDEX_STEP);
  }

  /** Answers when no long work changes this folder any more, and fails when that work does. */
  async whenFree(ask: FolderAsk): Promise<void> {
    if (!isAtWork(this.#store, ask)) return;
    this.soon(ask.accountId);
    await new Promise<void>((resolve, reject) => this.#waiting.push({ ask, resolve, reject }));
  }

  end(): void {
    for (const { reject } of this.#waiting.splice(0)) reject(new Error('The store was closed.'));
  }

  #shortenLog(): boolean {
    const [state] = this.#store.db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[];
    if (!state || state.log - state.checkpointed < LONG_LOG) return false;
    this.#store.db.pragma('wal_checkpoint(PASSIVE)');
    return true;
  }

  /** Does a portion of what is owed. Answers whether there was any to do. */
  async #work(next: Owed | undefined): Promise<boolean> {
    this.#portions = next ? this.#portions + 1 : 0;
    if (!next) return false;
    const accountId = accountOf(next.work);
    try {
      await doPortion(this.#store, next);
      this.heard(accountId, null);
    } catch (failure) {
      if (!this.#store.db.open) return false;
      if (endAtDamage(this.#store, next, failure)) return true;
      console.error(`[store] could not ${next.work.kind}:`, messageOf(failure));
      this.#failed.add(accountId);
      this.heard(accountId, failure instanceof Error ? failure : new Error(messageOf(failure)));
      setTimeout(() => {
        this.#failed.delete(accountId);
        this.soon();
      }, TRIED_AGAIN_MS).unref();
    }
    return true;
  }

  /** Here or in the thread. */
  heard(accountId: number | null, failure: Error | null): void {
    this.#onPortion?.(accountId, failure);
    if (failure) this.#release(({ ask }) => ask.accountId === accountId, failure);
    else this.#release(({ ask }) => !isAtWork(this.#store, ask));
    if (!this.#thread.ready) this.soon();
  }

  #release(which: (waiting: { ask: FolderAsk }) => boolean, failure: Error | null = null): void {
    // Each is judged once: the other thread may end its work between two looks.
    const { released = [], kept = [] } = Object.groupBy(this.#waiting, (one) => (which(one) ? 'released' : 'kept'));
    this.#waiting = kept;
    for (const { resolve, reject } of released) failure === null ? resolve() : reject(failure);
  }
}
