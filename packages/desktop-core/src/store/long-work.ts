import { faultKind } from '../file-faults.ts';
import type { Hash } from '../records.ts';
import { messageOf } from '../refusal.ts';
import { settle } from './conversations.ts';
import type { Store } from './index.ts';
import { deeds } from './long-deeds.ts';

/*
 * Work that would hold up every window, as with a whole folder's mail. Whoever causes it says so with `store.owe` in the
 * same transaction; it is then done in portions of some hundred rows, each with a transaction of its own, and taken up
 * again by the next start when the program ends in between.
 */

/** Each kind with what it needs to know, the place it has reached included. `long-deeds.ts` does them. */
export interface LongWorks {
  /** The folder's mail goes over to a new path. What is held there already gives way first. */
  'rename-folder': { accountId: number; from: string; to: string; cleared?: true };
  /** These were deleted for good, and with them what only this computer still had of the folder. */
  'drop-messages': { accountId: number; folder: string; uids: number[] };
  /** What is held of the folder under any other numbering is no longer where its numbers say. */
  'set-aside': { accountId: number; folder: string; uidvalidity: number; after?: [uidvalidity: number, uid: number] };
  /** The folder was looked through, or has gone: what is still set aside goes when it is held elsewhere too. */
  'judge-set-aside': { accountId: number; folder: string };
  /** Works out anew how conversations of several messages are listed. */
  'count-copies-once': { after?: [accountId: number, threadId: string] };
  /** All that is left of a mailbox whose own row has gone. */
  'forget-mailbox': { accountId: number; dropped?: number; indexed?: number };
  /** Mail that an earlier version read in a wrong charset, or not to its end, is marked to be read anew. */
  'find-misread': { after: number };
  /** Makes what was deleted unreadable in the file: bytes that no message names, words in the index, then the log. */
  'clear-up': { after?: Hash };
  'clear-index': { begun: boolean; next?: LongWork<'forget-mailbox'> };
  'clear-log': object;
  /** Lists and sums, or the search index, were damaged and emptied: mail stored below this row is still to be put in. */
  'refill-lists': Refill;
  'refill-index': Refill;
}

interface Refill {
  below: number;
  /** Messages still to be looked at. */
  left: number;
}

export type WorkKind = keyof LongWorks;
export type LongWork<Kind extends WorkKind = WorkKind> = { [K in Kind]: { kind: K } & LongWorks[K] }[Kind];

/** What is left after a step: the work itself, with the place it has reached, or one that follows from it. */
export type Rest = LongWork | null;

/**
 * One step. Either it runs in the transaction that also notes the rest, where several may follow each other, or it first
 * reads `ahead`, where it may wait, and answers what then runs in that transaction.
 */
export type Deed<Work> =
  ((store: Store, work: Work) => Rest) | { ahead: (store: Store, work: Work) => Write | Promise<Write> };
type Write = () => Rest;

/** Steps in one portion. */
const MOST_STEPS = 8;
/** Those after the first few only while this has not passed: without the store's own thread, every window waits. */
const FEW_STEPS = 3;
const PORTION_MS = 15;

export interface Owed {
  id: number;
  work: LongWork;
}

export interface FolderAsk {
  accountId: number;
  folder: string;
}

/**
 * Says that this is to be done. Its first portion is done at once, so a small folder is never seen half-way, unless other
 * work of the same mailbox waits already.
 */
export function owe(store: Store, work: LongWork): void {
  store.atomic(() => {
    const before = owed(store).map((other) => other.work);
    if (before.some((other) => JSON.stringify(other) === JSON.stringify(work))) return;
    const waits = before.some((other) => accountOf(other) === accountOf(work));
    note(store, null, waits ? work : doSteps(store, work));
  });
}

/** Whether what is held of this folder is being changed: nothing may be fetched into it meanwhile. */
export function isAtWork(store: Store, ask: FolderAsk): boolean {
  return owed(store).some(({ work }) => accountOf(work) === ask.accountId && foldersOf(work).includes(ask.folder));
}

/** Messages still to be looked at. 0: nothing is missing. */
export interface Refilling {
  lists: number;
  search: number;
}

export function refilling(store: Store): Refilling {
  const left = (kind: WorkKind) =>
    owed(store).reduce(
      (most, { work }) => (work.kind === kind && 'left' in work ? Math.max(most, work.left, 1) : most),
      0,
    );
  return { lists: left('refill-lists'), search: left('refill-index') };
}

/** In the order in which it came to be owed, but for the longest of all, which nobody waits for. */
export function owed(store: Store): Owed[] {
  const rows = store.sql('SELECT id, work FROM long_work ORDER BY id').all() as { id: number; work: string }[];
  const works = rows.map(({ id, work }): Owed => ({ id, work: JSON.parse(work) }));
  return works.length > 1 ? works.sort((one, other) => Number(isLongest(one)) - Number(isLongest(other))) : works;
}

/** Every message is read anew for it. */
export const isLongest = ({ work }: Owed): boolean => work.kind === 'refill-index';

export const accountOf = (work: LongWork): number | null => ('accountId' in work ? work.accountId : null);

function foldersOf(work: LongWork): string[] {
  if ('from' in work) return [work.from, work.to];
  return 'folder' in work ? [work.folder] : [];
}

/** Does one portion. Waits only for what reads ahead. */
export function doPortion(store: Store, { id, work }: Owed): void | Promise<void> {
  const finish = (write: Write) =>
    store.transaction(() => {
      // The mailbox may have gone while this was being read, and a second thread may have done this portion.
      const now = store.sql('SELECT work FROM long_work WHERE id = ?').pluck().get(id);
      if (now !== JSON.stringify(work)) return;
      note(store, id, write());
    });
  const deed = deedOf(work);
  if (typeof deed === 'function') return finish(() => doSteps(store, work));
  const ready = deed.ahead(store, work);
  return ready instanceof Promise ? ready.then(finish) : finish(ready);
}

/**
 * Looking for misread mail would fail at a damaged page for ever, and hold up the clearing up behind it: it then ends there.
 * Answers whether it did.
 */
export function endAtDamage(store: Store, { id, work }: Owed, failure: unknown): boolean {
  if (work.kind !== 'find-misread' || faultKind(failure) !== 'damaged') return false;
  note(store, id, null);
  return true;
}

/** As much as fits into one transaction, and less when another thread waits for its turn. */
function doSteps(store: Store, work: LongWork): Rest {
  let rest: Rest = work;
  const started = performance.now();
  for (let step = 0; rest !== null && step < MOST_STEPS; step += 1) {
    const deed: Deed<LongWork> = deedOf(rest);
    if (typeof deed !== 'function' || (step > 0 && store.isAsked())) break;
    if (step >= FEW_STEPS && performance.now() - started > PORTION_MS) break;
    rest = deed(store, rest);
    settle(store);
  }
  return rest;
}

function deedOf<Kind extends WorkKind>(work: LongWork<Kind>): Deed<LongWork<Kind>> {
  return deeds[work.kind];
}

function note(store: Store, id: number | null, rest: Rest): void {
  if (id !== null) store.sql('DELETE FROM long_work WHERE id = ?').run(id);
  if (rest === null) return;
  store
    .sql('INSERT INTO long_work (id, account_id, work) VALUES (?, ?, ?)')
    .run(id, accountOf(rest), JSON.stringify(rest));
}

/** Entries in the search index, or stored messages, from which on a look at all of them is felt. */
const MANY = 1_000;

export const isLarge = (store: Store): boolean =>
  store.sql(`SELECT COUNT(*) FROM (SELECT 1 FROM search_map LIMIT ${MANY})`).pluck().get() === MANY;

/**
 * Clears up after a deletion. With little mail it is done when this answers, unless the store's own thread is at work: it
 * has the log in use, and takes this on. Never throws.
 */
export function clearUp(store: Store, hasThread: boolean): void {
  try {
    owe(store, { kind: 'clear-up' });
    if (hasThread || isLarge(store)) return;
    for (let next = owed(store)[0]; next?.work.kind.startsWith('clear-'); next = owed(store)[0]) {
      if (doPortion(store, next)) return;
    }
  } catch (failure) {
    console.error('[store] could not clear up deleted text:', messageOf(failure));
  }
}
