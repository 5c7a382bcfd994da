import { messageOf } from '../refusal.ts';
import type { Store } from './index.ts';
import { joinIndex } from './long-deeds.ts';
import { accountOf, doPortion, type FolderAsk, isAtWork, owed } from './long-work.ts';

/** Pages in the log that are worth a turn: carrying them into the file takes about 15 ms. */
const LONG_LOG = 1_000;
/** Pages of the search index that are written anew in one turn: also about 15 ms. */
const INDEX_STEP = 200;
/** Until what failed, as on a full disk, is tried again by itself. */
const TRIED_AGAIN_MS = 60_000;

/**
 * What writes leave to be done, in turns of its own: done within the writes, it would make every second one twice as
 * long, and the removal of many messages several times.
 */
export class Upkeep {
  readonly #store: Store;
  #planned = false;
  /** Whose long work failed. The rest of it waits, so that it is done in its order; that of other mailboxes goes on. */
  readonly #failed = new Set<number | null>();
  #waiting: { ask: FolderAsk; resolve(): void; reject(failure: unknown): void }[] = [];

  constructor(store: Store) {
    this.#store = store;
    if (owed(store).length > 0) this.soon();
  }

  soon(): void {
    if (this.#planned) return;
    this.#planned = true;
    setImmediate(async () => {
      let more = false;
      try {
        more =
          this.#store.db.open && (this.#shortenLog() || (await this.#work()) || joinIndex(this.#store, INDEX_STEP));
      } catch (failure) {
        // Nothing is lost by it, and the next write tries again.
        if (this.#store.mend(failure)) more = true;
        else console.error('[store] upkeep failed:', messageOf(failure));
      }
      this.#planned = false;
      if (more) this.soon();
    });
  }

  /** Answers when no long work changes this folder any more, and fails when that work does. */
  async whenFree(ask: FolderAsk): Promise<void> {
    if (!isAtWork(this.#store, ask)) return;
    this.#failed.delete(ask.accountId);
    this.soon();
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

  /** A portion of the long work that is owed. Answers whether there was any to do. */
  async #work(): Promise<boolean> {
    const next = owed(this.#store).find(({ work }) => !this.#failed.has(accountOf(work)));
    if (!next) return false;
    const accountId = accountOf(next.work);
    try {
      await doPortion(this.#store, next);
      this.#release(({ ask }) => !isAtWork(this.#store, ask));
    } catch (failure) {
      if (!this.#store.db.open) return false;
      if (this.#store.mend(failure)) return true;
      console.error(`[store] could not ${next.work.kind}:`, messageOf(failure));
      this.#failed.add(accountId);
      this.#release(({ ask }) => ask.accountId === accountId, failure);
      setTimeout(() => {
        this.#failed.delete(accountId);
        this.soon();
      }, TRIED_AGAIN_MS).unref();
    }
    return true;
  }

  #release(which: (waiting: { ask: FolderAsk }) => boolean, failure?: unknown): void {
    const [released, waiting] = [this.#waiting.filter(which), this.#waiting.filter((one) => !which(one))];
    this.#waiting = waiting;
    for (const { resolve, reject } of released) failure === undefined ? resolve() : reject(failure);
  }
}
