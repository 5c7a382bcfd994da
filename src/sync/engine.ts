import {
  type Completed,
  type DeliveredMessage,
  type Delivery,
  faultKind,
  messageOf,
  type RangeAsk,
  type Store,
} from '@veltrane/desktop-core';
import { followServer } from './compare.ts';
import type { JudgedFolder } from './folder-names.ts';
import { type Expected, findGone } from './gone-folders.ts';
import type { FetchOptions, FolderListing, ImapSession, OpenedFolder, UidRange } from './imap.ts';
import type { FetchedMessage } from './normalise.ts';
import { refused } from './refusals.ts';
import { batchesOf, distinctUids } from './uids.ts';
import { lowerEnd, planChunks } from './window.ts';

export { splitIntoChunks } from './window.ts';

/** Messages in a chunk: it bounds the memory of a fetch and what a crash can cost. */
export const DEFAULT_CHUNK = 50;
/** Workers in a folder: enough to fetch while the last answer is written, on one connection. */
export const DEFAULT_CONCURRENCY = 2;
/** A run of so many chunks is over before the store's own thread would have begun to help. */
const FEW_CHUNKS = 8;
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
  /** Also do here what other programs did there. */
  follow?: boolean;
}

export interface SyncEngineParts {
  store: Store;
  client: Pick<
    ImapSession,
    'listing' | 'openFolder' | 'searchByMessageId' | 'uidAt' | 'uidsWithin' | 'flagsFrom' | 'fetchRange' | 'fetchUids'
  >;
  accountId: number;
  /** Must not throw. */
  onProgress?: (progress: SyncProgress) => void;
  /** Told which folders there are and what for, before `syncAll` fetches any. */
  onListed?: (listing: FolderListing) => void;
  /** Another program renamed a folder of which mail is held. */
  onRenamed?: (from: string, to: string) => void;
  /** A folder that the person chose to fetch is on the server no more, under no name. */
  onLost?: (folder: string) => void;
  log?: (line: string) => void;
}

/**
 * What lies below everything fetched is older than anything here, and so is what was there when a folder had other numbers:
 * rules and replies must not take it for new mail.
 */
type OldMail = Pick<Delivery, 'oldBelow' | 'oldUntil'>;
const ALL_NEW: OldMail = { oldBelow: 0, oldUntil: null };
const ALL_OLD: OldMail = { oldBelow: Number.POSITIVE_INFINITY, oldUntil: null };

interface Brought {
  fetched: number;
  chunks: number;
  /** Still missing. */
  remaining: UidRange[];
}

interface FetchedWindow {
  range: UidRange;
  summary: Pick<FolderSyncSummary, 'fetched' | 'chunks' | 'complete' | 'remaining'>;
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
  readonly #onListed: (listing: FolderListing) => void;
  readonly #onRenamed: (from: string, to: string) => void;
  readonly #onLost: (folder: string) => void;
  readonly #log: (line: string) => void;
  readonly #askedThisRun = new Set<string>();
  /** How much other programs are found to have changed: messages, and folders that went. */
  followed = 0;
  /** The first failure that came from a damaged page of the store. */
  damage: unknown = null;
  #refillBudget = MOST_REFILLS_PER_RUN;
  #chunks = 0;
  #stopped = false;

  constructor({ store, client, accountId, onProgress, onListed, onRenamed, onLost, log }: SyncEngineParts) {
    this.#store = store;
    this.#client = client;
    this.#accountId = accountId;
    this.#onProgress = onProgress ?? (() => {});
    this.#onListed = onListed ?? (() => {});
    this.#onRenamed = onRenamed ?? (() => {});
    this.#onLost = onLost ?? (() => {});
    this.#log = log ?? (() => {});
  }

  /** Takes effect between two chunks, never inside one. */
  stop(): void {
    this.#stopped = true;
  }

  /**
   * Every folder, or those named in `only`, with what other programs did there. One that fails is reported and costs the
   * others nothing.
   */
  async syncAll(options: SyncOptions & Partial<Expected> = {}): Promise<(FolderSyncSummary | FailedFolder)[]> {
    const { only = null, known = null, ...rest } = options;
    const listing = await this.#client.listing();
    const gone = await findGone(this.#store, this.#client, this.#accountId, listing, { only, known });
    this.#onListed(listing);
    for (const { from, to } of gone.renamed) this.#onRenamed(from, to);
    for (const folder of gone.lost) this.#onLost(folder);
    this.followed += gone.folders.length;
    for (const folder of gone.folders) this.#store.setFolderAside({ accountId: this.#accountId, folder });
    const wanted = only?.map((folder) => gone.renamed.find(({ from }) => from === folder)?.to ?? folder);
    const listed = orderFolders(listing.folders);
    const chosen = wanted ? listed.filter(({ name }) => wanted.includes(name)) : listed;
    if (wanted && chosen.length === 0) this.#log('no folders are selected for fetching');
    const summaries: (FolderSyncSummary | FailedFolder)[] = [];
    for (const { name: folder } of chosen) {
      if (this.#stopped) break;
      try {
        summaries.push(await this.syncFolder(folder, { ...rest, follow: true }));
      } catch (failure) {
        this.#goOnAfter(failure);
        const error = messageOf(failure);
        this.#log(`${folder}: skipped — ${error}`);
        summaries.push({ folder, error, fetched: 0 });
      }
    }
    // Last: what was held of them may have come under another name.
    for (const folder of gone.folders) await this.#judgeSetAside(folder);
    return summaries;
  }

  /** Passes on what is no folder's fault and would be the same with the next. A damaged page costs only what meets it. */
  #goOnAfter(failure: unknown): void {
    const kind = faultKind(failure);
    if (kind === 'damaged') this.damage ??= failure;
    else if (kind) throw failure;
  }

  async syncFolder(folder: string, options: SyncOptions = {}): Promise<FolderSyncSummary> {
    const opened = await this.#client.openFolder(folder);
    const { uidvalidity } = opened;
    const accountId = this.#accountId;
    await this.#store.whenFree({ accountId, folder });
    // Before anything local is read: under another numbering every UID held names a different message.
    const { reset, previous } = this.#store.applyUidValidity({ accountId, folder, uidvalidity });
    if (reset) {
      this.#log(`UIDVALIDITY changed on ${folder} (${previous} → ${uidvalidity}); its mail is fetched afresh`);
      await this.#store.whenFree({ accountId, folder });
    }
    const { range, summary } = await this.#fetchWindow(folder, opened, options);
    const numbered = { folder, uidvalidity };
    const window = { accountId, ...numbered, ...range };
    const refilled = opened.uidnext > 1 ? { refilled: await this.#refill(numbered) } : {};
    if (summary.complete && !this.#stopped) {
      await this.#judgeSetAside(folder);
      if (options.follow) await this.#follow(window, opened);
    }
    return {
      ...{ ...numbered, reset, ...summary, window: this.#store.heldWithin(window), older: range.lo > 1 },
      ...refilled,
    };
  }

  /** Fetches what is missing in the window, and goes deeper as long as mail that was held before comes to light by it. */
  async #fetchWindow(folder: string, opened: OpenedFolder, options: SyncOptions): Promise<FetchedWindow> {
    const numbered = { accountId: this.#accountId, folder, uidvalidity: opened.uidvalidity };
    const parts = { store: this.#store, client: this.#client, accountId: this.#accountId };
    const before = this.#store.setAside(numbered);
    const sum = { fetched: 0, chunks: 0 };
    for (let left = before.count, more = 0; ; more = left) {
      const lo = await lowerEnd(parts, folder, opened, { limit: options.limit, heldBefore: before.count, more });
      const range = { lo, hi: opened.uidnext - 1 };
      const brought = await this.#fetchMissing({ ...numbered, ...range }, before.newest, options);
      sum.fetched += brought?.fetched ?? 0;
      sum.chunks += brought?.chunks ?? 0;
      const remaining = brought?.remaining ?? [];
      const found = left - this.#store.setAside(numbered).count;
      left -= found;
      if (left === 0 || found === 0 || lo === 1 || remaining.length > 0) {
        return { range, summary: { ...sum, complete: remaining.length === 0, ...(brought && { remaining }) } };
      }
    }
  }

  async #judgeSetAside(folder: string): Promise<void> {
    const ask = { accountId: this.#accountId, folder };
    this.#store.owe({ kind: 'judge-set-aside', ...ask });
    await this.#store.whenFree(ask);
  }

  /** The mail is in, whatever becomes of this. */
  async #follow(window: RangeAsk, opened: OpenedFolder): Promise<void> {
    const { folder, uidvalidity } = window;
    try {
      // What it asks for is there, and no request for the window brought it.
      this.followed += await followServer(this.#store, this.#client, window, opened, (uids) =>
        this.#fetchNamed({ folder, uidvalidity }, uids, ALL_NEW),
      );
    } catch (failure) {
      this.#goOnAfter(failure);
      this.#log(`${folder}: could not look for changes — ${messageOf(failure)}`);
    }
  }

  /** Stores messages that a search on the server found, as old mail: nothing may act on them as though they had landed. */
  async fetchAndStore(folder: string, uids: Iterable<unknown>, uidvalidity: number): Promise<number> {
    return this.#fetchNamed({ folder, uidvalidity }, distinctUids(uids), ALL_OLD);
  }

  /** Messages dated until `oldUntil` are as old as those that were held before. Null when nothing was missing. */
  async #fetchMissing(range: RangeAsk, oldUntil: number | null, options: SyncOptions): Promise<Brought | null> {
    const { folder, uidvalidity, lo, hi } = range;
    const gaps = this.#store.missingRanges(range);
    if (gaps.length === 0) return null;
    const chunks = await planChunks(this.#client, folder, gaps, options.chunkSize ?? DEFAULT_CHUNK);
    this.#log(`${folder}: ${chunks.length} chunk(s) to fetch, UIDs ${lo}-${hi}`);
    this.#chunks += chunks.length;
    if (this.#chunks > FEW_CHUNKS) this.#store.expectMuch();
    const oldBelow = this.#store.lowestFetched(range) ?? 0;
    const old = { oldBelow, oldUntil: oldBelow === 0 ? oldUntil : null };
    const workers = options.concurrency ?? DEFAULT_CONCURRENCY;
    const { done, fetched } = await this.#fetchChunks({ folder, uidvalidity }, chunks, workers, old);
    return { fetched, chunks: done, remaining: this.#store.missingRanges(range) };
  }

  /** Workers pull from one queue, so a slow chunk holds up nobody. All have ended before a failure is passed on. */
  async #fetchChunks(
    numbered: Numbered,
    chunks: UidRange[],
    concurrency: number,
    old: OldMail,
  ): Promise<{ done: number; fetched: number }> {
    const queue = [...chunks];
    const failures: unknown[] = [];
    let done = 0;
    let fetched = 0;
    const work = async () => {
      while (!this.#stopped && failures.length === 0) {
        const chunk = queue.shift();
        if (!chunk) return;
        try {
          const count = await this.#fetchChunk(numbered, chunk, old);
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
  #fetchChunk(numbered: Numbered, { lo, hi }: UidRange, old: OldMail): Promise<number> {
    return this.#bring(
      numbered,
      [{ lo, hi }],
      (options) => this.#client.fetchRange(numbered.folder, lo, hi, options),
      old,
      { kind: 'range', lo, hi },
    );
  }

  /**
   * Hands what a request brings to the store, and with the last of it what that completes. Answers how many messages
   * were stored.
   */
  async #bring(
    numbered: Numbered,
    asked: UidRange[],
    request: (options: FetchOptions) => Promise<FetchedMessage[]>,
    old: OldMail,
    completes: Completed | null = null,
  ): Promise<number> {
    const place = { accountId: this.#accountId, ...numbered };
    const heldBefore = asked.flatMap((range) => this.#store.uidsWithin({ ...place, ...range }));
    let count = 0;
    const store = async (messages: FetchedMessage[], completed: Completed | null) => {
      for (const { uid } of messages) this.#askedThisRun.add(runKey({ ...numbered, uid }));
      const delivery = { ...place, heldBefore, ...old, completes: completed };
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

  async #fetchNamed(numbered: Numbered, uids: number[], old: OldMail): Promise<number> {
    let fetched = 0;
    for (const batch of batchesOf(uids)) {
      const request = (options: FetchOptions) => this.#client.fetchUids(numbered.folder, batch, options);
      fetched += await this.#bring(numbered, alone(batch), request, old);
    }
    return fetched;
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
      ALL_NEW,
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
