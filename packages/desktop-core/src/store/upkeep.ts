import type BetterSqlite3 from 'better-sqlite3';
import { messageOf } from '../refusal.ts';

/** Pages in the log that are worth a turn: carrying them into the file takes about 15 ms. */
const LONG_LOG = 1_000;
/** Pages of the search index that are written anew in one turn: also about 15 ms. */
const INDEX_STEP = 200;

/**
 * What writes leave to be done, in turns of its own: done within the writes, it would make every second one twice as
 * long, and the removal of many messages several times.
 */
export class Upkeep {
  readonly #db: BetterSqlite3.Database;
  #planned = false;

  constructor(db: BetterSqlite3.Database) {
    this.#db = db;
  }

  soon(): void {
    if (this.#planned) return;
    this.#planned = true;
    setImmediate(() => {
      this.#planned = false;
      if (!this.#db.open) return;
      try {
        if (this.#shortenLog() || this.#joinIndex()) this.soon();
      } catch (failure) {
        // Nothing is lost by it, and the next write tries again.
        console.error('[store] upkeep failed:', messageOf(failure));
      }
    });
  }

  #shortenLog(): boolean {
    const [state] = this.#db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[];
    if (!state || state.log - state.checkpointed < LONG_LOG) return false;
    this.#db.pragma('wal_checkpoint(PASSIVE)');
    return true;
  }

  /** Every write adds a piece to the index. Joined, they are searched faster and lose the words of deleted mail. */
  #joinIndex(): boolean {
    const before = this.#changes();
    this.#db.prepare("INSERT INTO message_search (message_search, rank) VALUES ('merge', ?)").run(INDEX_STEP);
    // The request itself counts as one change.
    return this.#changes() - before > 1;
  }

  #changes(): number {
    return this.#db.prepare('SELECT total_changes()').pluck().get() as number;
  }
}
