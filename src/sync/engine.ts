import {
  type Completed,
  type DeliveredMessage,
  faultKind,
  messageOf,
  type RangeAsk,
  type Store,
} from '@veltrane/desktop-core';
import type { JudgedFolder } from './folder-names.ts';
import type { FetchOptions, ImapSession, UidRange } from './imap.ts';
import type { FetchedMessage } from './normalise.ts';
import { refused } from './refusals.ts';
import { batchesOf, distinctUids } from './uids.ts';
import { lowerEnd, planChunks } from './window.ts';

export { splitIntoChunks } from './window.ts';

/** Messages in a chunk: it bounds the memory of a fetch and what a crash can cost. */
export const DEFAULT_CHUNK = 50;
/** Workers in a folder: enough to fetch while the last answer is written, on one connection. */
export const DEFAULT_CONCURRENCY = 2;
/** Bodies asked for again in one run, all folders together: a deep run walks every folder of the mailbox. */
const MOST_REFILLS_PER_RUN = 50;
/** Answered requests for one missing body after which it is no longer asked for. */
const GIVE_UP_AFTER = 3;

export interface SyncProgress {
  folder: string;
  /** Chunks of this folder finished so far. */
  done: number;
  total: number;
  /** Messages of this folder stored so far. */
  fetched: number;
}

/** Messages whose body never arrived, and what became of asking again. */
export interface RefillCounts {
  tried: number;
  filled: number;
  /** Still without a body, those given up included. */
  left: number;
  givenUp: number;
  failed?: true;
}

export interface FolderSyncSummary {
  folder: string;
  uidvalidity: number;
  fetched: number;
  chunks: number;
  /** The server had numbered the folder afresh: the local copy was discarded. */
  reset: boolean;
  /** Nothing is missing in the window; older mail may be. */
  complete: boolean;
  /** Messages of the window that are held. */
  window: number;
  /** There is mail below the window. */
  older: boolean;
  remaining?: UidRange[];
  refilled?: RefillCounts;
}

export interface FailedFolder {
  folder: string;
  error: string;
  fetched: 0;
}

export interface SyncOptions {
  chunkSize?: number;
  concurrency?: number;
  /** How many of the newest messages to look at. Null or 0: the whole folder. */
  limit?: number | null;
}

export interface SyncEngineParts {
  store: Store;
  client: Pick<ImapSession, 'openFolder' | 'uidAt' | 'uidsWithin' | 'fetchRange' | 'fetchUids' | 'listFolders'>;
  accountId: number;
  /** Must not throw. */
  onProgress?: (progress: SyncProgress) => void;
  log?: (line: string) => void;
}

/** A folder as this run sees it. */
interface Numbered {
  folder: string;
  uidvalidity: number;
}

/**
 * Brings one mailbox's mail into the store, for one run over one connection. It only ever reads the server.
 *
 * It keeps no position of its own: each pass asks the store which UIDs are missing. Messages are always written before
 * their range is marked complete, in one transaction with the mark, so an interrupted run costs a chunk and never a
 * message.
 */
export class SyncEngine {
  readonly #store: Store;
  readonly #client: SyncEngineParts['client'];
  readonly #accountId: number;
  readonly #onProgress: (progress: SyncProgress) => void;
  readonly #log: (line: string) => void;
  readonly #askedThisRun = new Set<string>();
  #refillBudget = MOST_REFILLS_PER_RUN;
  #stopped = false;

  constructor({ store, client, accountId, onProgress, log }: SyncEngineParts) {
    this.#store = store;
    this.#client = client;
    this.#accountId = accountId;
    this.#onProgress = onProgress ?? (() => {});
    this.#log = log ?? (() => {});
  }

  /** Takes effect between two chunks, never inside one. */
  stop(): void {
    this.#stopped = true;
  }

  /** Every folder, or those named in `only`. One that fails is reported and costs the others nothing. */
  async syncAll(options: SyncOptions & { only?: string[] | null } = {}): Promise<(FolderSyncSummary | FailedFolder)[]> {
    const { only, ...rest } = options;
    const listed = orderFolders(await this.#client.listFolders());
    const chosen = only ? listed.filter(({ name }) => only.includes(name)) : listed;
    if (only && chosen.length === 0) this.#log('no folders are selected for fetching');
    const summaries: (FolderSyncSummary | FailedFolder)[] = [];
    for (const { name: folder } of chosen) {
      if (this.#stopped) break;
      try {
        summaries.push(await this.syncFolder(folder, rest));
      } catch (failure) {
        // No folder's fault: it would be the same with the next.
        if (faultKind(failure)) throw failure;
        const error = messageOf(failure);
        this.#log(`${folder}: skipped — ${error}`);
        summaries.push({ folder, error, fetched: 0 });
      }
    }
    return summaries;
  }

  async syncFolder(folder: string, options: SyncOptions = {}): Promise<FolderSyncSummary> {
    const opened = await this.#client.openFolder(folder);
    const { uidvalidity } = opened;
    const accountId = this.#accountId;
    await this.#store.whenFree({ accountId, folder });
    // Before anything local is read: under another numbering every UID held names a different message.
    const { reset, previous } = this.#store.applyUidValidity({ accountId, folder, uidvalidity });
    if (reset) {
      this.#log(
        `UIDVALIDITY changed on ${folder} (${previous} → ${uidvalidity}); local copy of this folder discarded and will resync`,
      );
      await this.#store.whenFree({ accountId, folder });
    }
    const place = { store: this.#store, client: this.#client, accountId, folder };
    const lo = await lowerEnd(place, opened, options.limit);
    const hi = opened.uidnext - 1;
    const summary = { folder, uidvalidity, fetched: 0, chunks: 0, reset, complete: true };
    if (hi < 1) return { ...summary, window: 0, older: false };

    const range = { accountId, folder, uidvalidity, lo, hi };
    const numbered = { folder, uidvalidity };
    const brought = await this.#fetchMissing(range, options);
    const refilled = await this.#refill(numbered);
    const window = this.#store.heldWithin(range);
    return { ...summary, ...brought, window, older: lo > 1, refilled };
  }

  /** Stores messages that a search on the server found, as old mail: nothing may act on them as though they had landed. */
  async fetchAndStore(folder: string, uids: Iterable<unknown>, uidvalidity: number): Promise<number> {
    let fetched = 0;
    for (const batch of batchesOf(distinctUids(uids))) {
      fetched += await this.#bring(
        { folder, uidvalidity },
        alone(batch),
        (options) => this.#client.fetchUids(folder, batch, options),
        Number.POSITIVE_INFINITY,
      );
    }
    return fetched;
  }

  async #fetchMissing(range: RangeAsk, options: SyncOptions): Promise<Partial<FolderSyncSummary>> {
    const { folder, uidvalidity, lo, hi } = range;
    const gaps = this.#store.missingRanges(range);
    if (gaps.length === 0) return {};
    const chunks = await planChunks(this.#client, folder, gaps, options.chunkSize ?? DEFAULT_CHUNK);
    this.#log(`${folder}: ${chunks.length} chunk(s) to fetch, UIDs ${lo}-${hi}`);
    const workers = options.concurrency ?? DEFAULT_CONCURRENCY;
    const { done, fetched } = await this.#fetchChunks({ folder, uidvalidity }, chunks, workers);
    const remaining = this.#store.missingRanges(range);
    return { fetched, chunks: done, complete: remaining.length === 0, remaining };
  }

  /** Workers pull from one queue, so a slow chunk holds up nobody. All have ended before a failure is passed on. */
  async #fetchChunks(
    numbered: Numbered,
    chunks: UidRange[],
    concurrency: number,
  ): Promise<{ done: number; fetched: number }> {
    const queue = [...chunks];
    const lowestFetched = this.#store.lowestFetched({ accountId: this.#accountId, ...numbered }) ?? 0;
    const failures: unknown[] = [];
    let done = 0;
    let fetched = 0;
    const work = async () => {
      while (!this.#stopped && failures.length === 0) {
        const chunk = queue.shift();
        if (!chunk) return;
        try {
          const count = await this.#fetchChunk(numbered, chunk, lowestFetched);
          fetched += count;
          done += 1;
          this.#onProgress({ folder: numbered.folder, done, total: chunks.length, fetched });
        } catch (failure) {
          failures.push(failure);
        }
      }
    };
    const workers = Math.max(1, Math.min(concurrency, chunks.length));
    await Promise.all(Array.from({ length: workers }, work));
    if (failures.length > 0) throw failures[0];
    return { done, fetched };
  }

  /** The range asked for is marked, not what came back: a UID without a message would be asked for for ever. */
  #fetchChunk(numbered: Numbered, { lo, hi }: UidRange, lowestFetched: number): Promise<number> {
    return this.#bring(
      numbered,
      [{ lo, hi }],
      (options) => this.#client.fetchRange(numbered.folder, lo, hi, options),
      // What lies below everything fetched is older than anything here: rules and replies must not take it for new mail.
      lowestFetched,
      { kind: 'range', lo, hi },
    );
  }

  /**
   * Hands what a request brings to the store, and with the last of it what that completes. Answers how many messages
   * were stored. Those numbered below `oldBelow` are old mail.
   */
  async #bring(
    numbered: Numbered,
    asked: UidRange[],
    request: (options: FetchOptions) => Promise<FetchedMessage[]>,
    oldBelow: number,
    completes: Completed | null = null,
  ): Promise<number> {
    const heldBefore = this.#held(numbered, asked);
    let count = 0;
    const store = async (messages: FetchedMessage[], completed: Completed | null) => {
      for (const { uid } of messages) this.#askedThisRun.add(runKey({ ...numbered, uid }));
      const delivery = { accountId: this.#accountId, ...numbered, heldBefore, oldBelow, completes: completed };
      const outcome = await this.#store.deliver({ ...delivery, messages: messages.map(delivered) });
      if (outcome.kind === 'no-mailbox') this.stop();
      if (outcome.kind === 'folder-changed') {
        throw refused('FOLDER_CHANGED', `${numbered.folder} was changed while its mail came. The next fetch goes on.`);
      }
      if (outcome.kind === 'stored') count += outcome.messages;
    };
    const takeEarly = (messages: FetchedMessage[]) => store(messages, null);
    await store(await request({ uidvalidity: numbered.uidvalidity, takeEarly }), completes);
    return count;
  }

  #held({ folder, uidvalidity }: Numbered, asked: UidRange[]): number[] {
    const within = this.#store
      .sql('SELECT uid FROM messages WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid BETWEEN ? AND ?')
      .pluck();
    return asked.flatMap(({ lo, hi }) => within.all(this.#accountId, folder, uidvalidity, lo, hi) as number[]);
  }

  /** Asks again for bodies that the server withheld. Their ranges are complete, so nothing else leads back to them. */
  async #refill(numbered: Numbered): Promise<RefillCounts> {
    if (this.#stopped) return { tried: 0, filled: 0, ...this.#withoutBody(numbered) };
    try {
      return await this.#askAgain(numbered);
    } catch (failure) {
      this.#log(`${numbered.folder}: could not ask again for missing bodies — ${messageOf(failure)}`);
      return { tried: 0, filled: 0, ...this.#withoutBody(numbered), failed: true };
    }
  }

  async #askAgain(numbered: Numbered): Promise<RefillCounts> {
    const { folder, uidvalidity } = numbered;
    const before = this.#withoutBody(numbered);
    const waiting = this.#incomplete(numbered, GIVE_UP_AFTER).filter(
      // What was withheld a moment ago has not appeared since; asking would count as a failed try.
      (uid) => !this.#askedThisRun.has(runKey({ folder, uidvalidity, uid })),
    );
    const uids = waiting.slice(0, Math.max(0, this.#refillBudget));
    if (uids.length === 0) return { tried: 0, filled: 0, ...before };
    this.#refillBudget -= uids.length;
    await this.#bring(
      numbered,
      alone(uids),
      (options) => this.#client.fetchUids(folder, uids, options),
      0,
      // Only a request that came back says anything about a message, and then also about one that was left out.
      { kind: 'refill', uids },
    );
    // Counted from the store: a server can answer with a message and still send no body.
    const after = this.#withoutBody(numbered);
    return { tried: uids.length, filled: before.left - after.left, ...after };
  }

  #withoutBody(numbered: Numbered): Pick<RefillCounts, 'left' | 'givenUp'> {
    const left = this.#incomplete(numbered).length;
    return { left, givenUp: left - this.#incomplete(numbered, GIVE_UP_AFTER).length };
  }

  #incomplete({ folder, uidvalidity }: Numbered, giveUpAfter?: number): number[] {
    return this.#store
      .incompleteMessages({ accountId: this.#accountId, folder, giveUpAfter })
      .filter((row) => row.uidvalidity === uidvalidity)
      .map((row) => row.uid);
  }
}

export const delivered = ({ from, date, flags, ...message }: FetchedMessage): DeliveredMessage => ({
  ...message,
  fromAddr: from,
  dateUtc: date,
  flags: JSON.stringify(flags),
});

export function orderFolders<Folder extends RankedFolder>(folders: Folder[]): Folder[] {
  return folders.toSorted((a, b) => rankOf(a) - rankOf(b));
}

type RankedFolder = Pick<JudgedFolder, 'name' | 'specialUse'>;

function rankOf(folder: RankedFolder): number {
  const name = folder.name.toLowerCase();
  const use = folder.specialUse?.toLowerCase();
  if (name === 'inbox') return 0;
  if (use === '\\sent' || name.includes('sent')) return 1;
  if (use === '\\drafts' || name.includes('draft')) return 2;
  // A folder with a copy of everything would download the whole mailbox before the inbox shows.
  if (use === '\\all' || name.includes('all mail')) return 98;
  return use === '\\trash' || use === '\\junk' ? 99 : 50;
}

const alone = (uids: number[]): UidRange[] => uids.map((uid) => ({ lo: uid, hi: uid }));

const runKey = ({ folder, uidvalidity, uid }: Numbered & { uid: number }): string => `${folder}:${uidvalidity}:${uid}`;
