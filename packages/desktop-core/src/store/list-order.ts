import type { Ms } from '../records.ts';

/** A conversation as far as its order needs it. */
export interface Candidate {
  threadId: string;
  date: Ms;
  waitingMs?: Ms | null;
  text?: string;
}

export interface ListOrder {
  compare: (one: Candidate, other: Candidate) => number;
  /** What `compare` reads beside the date, as a column of the query. */
  reads: string;
  /** The tails of the queries that together surely hold the first rows of a court in this order. */
  readings: string[];
}

/** Now minus the newest message's date, for who waits at all. */
export const WAITING_MS = "CASE WHEN court <> 'none' AND date > 0 AND done = 0 THEN @now - date END AS waitingMs";

const newestFirst = (one: Candidate, other: Candidate) => other.date - one.date;
const NEWEST = 'ORDER BY date DESC LIMIT @limit';
const BY_NEWEST: ListOrder = { compare: newestFirst, reads: 'NULL', readings: [NEWEST] };

/** Pages sort what they got by the same rules again. Equal rows stand newest first. */
const ORDERS: ReadonlyMap<string, ListOrder> = new Map([
  ['new', BY_NEWEST],
  ['old', { compare: (one, other) => one.date - other.date, reads: 'NULL', readings: ['ORDER BY date LIMIT @limit'] }],
  [
    'waiting',
    {
      compare: (one, other) => (other.waitingMs ?? 0) - (one.waitingMs ?? 0) || newestFirst(one, other),
      reads: WAITING_MS,
      readings: ['AND date > 0 ORDER BY date LIMIT @limit', NEWEST],
    },
  ],
  ['sender', byText('sender', { numeric: true })],
  ['subject', byText('subject', { numeric: true, sensitivity: 'base' })],
] satisfies [string, ListOrder][]);

/** No index knows the order of the person's language, so every row is read. */
function byText(column: 'sender' | 'subject', options: Intl.CollatorOptions): ListOrder {
  const collator = new Intl.Collator(undefined, options);
  return {
    compare: (one, other) => collator.compare(one.text ?? '', other.text ?? '') || newestFirst(one, other),
    reads: `${column} AS text`,
    readings: [''],
  };
}

/** The order of that name; newest first for any other word. */
export function listOrder(name: string | undefined): ListOrder {
  return ORDERS.get(name ?? 'new') ?? BY_NEWEST;
}

/** The first rows of an order, without sorting all of them. */
export function first<T>(rows: Iterable<T>, limit: number, compare: (one: T, other: T) => number): T[] {
  let best: T[] = [];
  let last: T | undefined;
  for (const row of rows) {
    if (last !== undefined && compare(row, last) >= 0) continue;
    best.push(row);
    if (best.length < 2 * limit) continue;
    best = best.sort(compare).slice(0, limit);
    last = best.at(-1);
  }
  return best.sort(compare).slice(0, limit);
}
