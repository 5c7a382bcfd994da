import type { Ms } from '../records.ts';
import { type Court, EVERYWHERE, EVERYWHERE_KEPT, inFolder, leaveOut, settle } from './conversations.ts';
import type { Store } from './index.ts';
import type { MessageRow } from './messages.ts';
import { THREAD_KEY } from './threading.ts';

export interface CourtCounts {
  yours: number;
  theirs: number;
  none: number;
}

export interface FolderRow {
  name: string;
  total: number;
  unread: number;
}

export interface ThreadRow {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  preview: string;
  date: Ms | null;
  unread: boolean;
  outbound: boolean;
  starred: boolean;
  snoozedUntil: Ms | null;
  waitingMs: number | null;
  messages: number; // how many messages it has (name ours)
  folder: string;
  uidvalidity: number;
  uid: number; // key of the newest message
}

export interface DoneRow {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  date: Ms | null;
  outbound: boolean;
  doneAt: Ms;
}

export interface ListAsk {
  accountId: number;
  folder?: string | null;
  skipFolders?: string[];
}

/** A conversation as lists pick and order it. */
interface Candidate {
  threadId: string;
  court: Court;
  date: Ms;
  waitingMs: Ms | null;
  text: string;
}

/** Where a question looks: a place, and with folders left out perhaps also a folder the conversation must be in. */
interface Scope {
  accountId: number;
  place: string;
  within: string | null;
}

const WITHIN = `(@within IS NULL OR EXISTS (
  SELECT 1 FROM conversations AS other INDEXED BY conversations_thread
  WHERE other.account_id = @accountId AND other.thread_id = conversations.thread_id AND other.place = @within))`;
const HIDDEN = 'done = 0 AND snoozed_until > @now';
const OPEN = 'done = 0 AND (snoozed_until IS NULL OR snoozed_until <= @now)';

const MOST_RECENTLY_DONE = 200;
const COURTS: readonly Court[] = ['yours', 'theirs', 'none'];

interface Order {
  compare: (one: Candidate, other: Candidate) => number;
  /** What `compare` reads as the candidate's text. */
  text: 'sender' | 'subject' | "''";
  /** How a court is read so that its first rows are surely among the candidates. */
  readings: string[];
}

const NEWEST = 'ORDER BY date DESC LIMIT @limit';
const byName = new Intl.Collator(undefined, { numeric: true });
const bySubject = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

const NEWEST_FIRST: Order = {
  compare: (one, other) => other.date - one.date,
  text: "''",
  readings: [NEWEST],
};

/** The page sorts by the same rules again; equal rows stand newest first. */
const ORDERS: ReadonlyMap<string, Order> = new Map([
  ['new', NEWEST_FIRST],
  ['old', { compare: (one, other) => one.date - other.date, text: "''", readings: ['ORDER BY date LIMIT @limit'] }],
  [
    'waiting',
    {
      compare: (one, other) => (other.waitingMs ?? 0) - (one.waitingMs ?? 0) || other.date - one.date,
      text: "''",
      readings: ['AND date > 0 ORDER BY date LIMIT @limit', NEWEST],
    },
  ],
  [
    'sender',
    {
      compare: (one, other) => byName.compare(one.text, other.text) || other.date - one.date,
      text: 'sender',
      readings: [''],
    },
  ],
  [
    'subject',
    {
      compare: (one, other) => bySubject.compare(one.text, other.text) || other.date - one.date,
      text: 'subject',
      readings: [''],
    },
  ],
] satisfies [string, Order][]);

export function folders(store: Store, a: { accountId: number }): FolderRow[] {
  settle(store);
  const rows = store
    .sql(`
      SELECT substr(place, 2) AS name, here AS total, here_unread AS unread FROM tallies
      WHERE account_id = ? AND here > 0 ORDER BY place`)
    .all(a.accountId) as FolderRow[];
  return rows.sort((one, other) => Number(other.name === 'INBOX') - Number(one.name === 'INBOX'));
}

export function threadCounts(store: Store, a: ListAsk): CourtCounts {
  const scope = scopeOf(store, a);
  if (scope.within !== null) return { yours: 0, theirs: 0, none: 0, ...countCourts(store, scope, OPEN) };
  const { yours, theirs, none } = (store
    .sql('SELECT yours, theirs, none FROM tallies WHERE account_id = ? AND place = ?')
    .get(scope.accountId, scope.place) as CourtCounts | undefined) ?? { yours: 0, theirs: 0, none: 0 };
  const hidden = countCourts(store, scope, HIDDEN);
  return {
    yours: yours - (hidden.yours ?? 0),
    theirs: theirs - (hidden.theirs ?? 0),
    none: none - (hidden.none ?? 0),
  };
}

export function snoozedCount(store: Store, a: ListAsk): number {
  const hidden = countCourts(store, scopeOf(store, a), HIDDEN);
  return (hidden.yours ?? 0) + (hidden.theirs ?? 0) + (hidden.none ?? 0);
}

function countCourts(store: Store, scope: Scope, which: typeof HIDDEN | typeof OPEN): Partial<CourtCounts> {
  const rows = store
    .sql(`
      SELECT court, COUNT(*) FROM conversations
      WHERE account_id = @accountId AND place = @place AND ${which} AND ${WITHIN} GROUP BY court`)
    .raw()
    .all({ ...scope, now: Date.now() }) as [Court, number][];
  return Object.fromEntries(rows);
}

function scopeOf(store: Store, a: ListAsk): Scope {
  const skipped = a.skipFolders ?? [];
  const folder = a.folder ? inFolder(a.folder) : null;
  if (skipped.length > 0) leaveOut(store, a.accountId, skipped);
  settle(store);
  if (skipped.length > 0) return { accountId: a.accountId, place: EVERYWHERE_KEPT, within: folder };
  return { accountId: a.accountId, place: folder ?? EVERYWHERE, within: null };
}

export function threads(
  store: Store,
  a: ListAsk & {
    state?: Court | null;
    limit: number;
    snoozed?: boolean;
    starred?: boolean;
    sort?: string;
  },
): ThreadRow[] {
  const now = Date.now();
  const order = ORDERS.get(a.sort ?? 'new') ?? NEWEST_FIRST;
  const which = [a.snoozed ? HIDDEN : a.starred ? 'TRUE' : OPEN, a.starred ? 'starred = 1' : 'TRUE'].join(' AND ');
  const scope = scopeOf(store, a);
  const found = new Map<string, Candidate>();
  for (const court of a.state ? [a.state] : COURTS) {
    for (const reading of order.readings) {
      const candidates = store
        .sql(`
          SELECT thread_id AS threadId, court, date, ${order.text} AS text,
            CASE WHEN court <> 'none' AND date > 0 AND done = 0 THEN @now - date END AS waitingMs
          FROM conversations WHERE account_id = @accountId AND place = @place AND court = @court AND ${which} AND ${WITHIN}
          ${reading}`)
        .all({ ...scope, now, court, limit: a.limit }) as Candidate[];
      for (const candidate of candidates) found.set(candidate.threadId, candidate);
    }
  }
  return threadRows(store, scope, first(found.values(), a.limit, order.compare));
}

/** The first rows of an order, without sorting all of them. */
function first<T>(rows: Iterable<T>, limit: number, compare: (one: T, other: T) => number): T[] {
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

/** A conversation `c` beside its newest message. */
const SHOWN = `
  c.thread_id AS threadId, COALESCE(m.from_addr, '') AS "from", COALESCE(m.to_addrs, '') AS "to",
  COALESCE(m.subject, '') AS subject, m.preview, m.date_utc AS date, c.unread > 0 AS unread, m.outbound, c.starred,
  c.snoozed_until AS snoozedUntil, c.messages, c.folder, c.uidvalidity, c.uid`;
const NEWEST_MESSAGE = `messages AS m ON m.account_id = c.account_id AND m.folder = c.folder
  AND m.uidvalidity = c.uidvalidity AND m.uid = c.uid`;

/** SQL has no booleans. */
type Shown = { [Column in keyof ThreadRow]: ThreadRow[Column] extends boolean ? 0 | 1 : ThreadRow[Column] };

function threadRows(store: Store, scope: Scope, chosen: Candidate[]): ThreadRow[] {
  const rows = store
    .sql(`
      SELECT ${SHOWN}, chosen.value ->> 'waitingMs' AS waitingMs FROM json_each(@chosen) AS chosen
      CROSS JOIN conversations AS c INDEXED BY conversations_thread
        ON c.account_id = @accountId AND c.thread_id = chosen.value ->> 'threadId' AND c.place = @place
      CROSS JOIN ${NEWEST_MESSAGE} ORDER BY chosen.key`)
    .all({ ...scope, chosen: JSON.stringify(chosen) }) as Shown[];
  return rows.map((row) => ({
    ...row,
    unread: row.unread === 1,
    outbound: row.outbound === 1,
    starred: row.starred === 1,
  }));
}

export function threadMessages(store: Store, a: { accountId: number; threadId: string }): MessageRow[] {
  return store
    .sql(`SELECT * FROM messages WHERE account_id = ? AND ${THREAD_KEY} = ? ORDER BY date_utc, fetched_at, uid`)
    .all(a.accountId, a.threadId) as MessageRow[];
}

export function recentlyDone(store: Store, a: { accountId: number }): DoneRow[] {
  settle(store);
  const rows = store
    .sql(`
      SELECT ${SHOWN}, c.done_at AS doneAt FROM conversations AS c JOIN ${NEWEST_MESSAGE}
      WHERE c.account_id = ? AND c.place = ? AND c.done = 1 ORDER BY c.done_at DESC LIMIT ?`)
    .all(a.accountId, EVERYWHERE, MOST_RECENTLY_DONE) as (Shown & { doneAt: Ms })[];
  return rows.map(({ threadId, from, to, subject, date, outbound, doneAt }) => ({
    threadId,
    from,
    to,
    subject,
    date,
    outbound: outbound === 1,
    doneAt,
  }));
}

export function setDone(store: Store, a: { accountId: number; threadId: string; done: boolean; at?: Ms }): boolean {
  return mark(store, a, 'done_at', a.done ? (a.at ?? Date.now()) : null);
}

export function setStarred(store: Store, a: { accountId: number; threadId: string; starred?: boolean }): boolean {
  return mark(store, a, 'starred', a.starred === false ? 0 : 1);
}

export function snooze(store: Store, a: { accountId: number; threadId: string; until: Ms | null }): boolean {
  return store.atomic(() => {
    const changed = mark(store, a, 'snoozed_until', a.until);
    // No list shows a conversation that is both Done and postponed.
    return (a.until !== null && mark(store, a, 'done_at', null)) || changed;
  });
}

function mark(
  store: Store,
  a: { accountId: number; threadId: string },
  column: 'done_at' | 'starred' | 'snoozed_until',
  value: number | null,
): boolean {
  return store.atomic(() => {
    const marked = store
      .sql(`
        UPDATE messages SET ${column} = @value
        WHERE account_id = @accountId AND ${THREAD_KEY} = @threadId AND ${column} IS NOT @value`)
      .run({ accountId: a.accountId, threadId: a.threadId, value });
    settle(store);
    return marked.changes > 0;
  });
}
