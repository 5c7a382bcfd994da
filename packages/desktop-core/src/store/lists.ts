/*
 * Answers which conversations a mailbox shows and how many stand in each court, and marks
 * conversations as Done, starred or postponed. Lists and counts read the `conversations` and
 * `tallies` tables, which are derived from the messages, so pending changes are settled before the
 * select. Marks go the other way: they are written to the messages of a conversation and settled
 * in the same transaction. A list is built in two steps, first a narrow read of candidates that
 * are ordered and cut, then the full rows of those chosen.
 */
import { LONGEST_SHOWN } from '../cut.ts';
import { faultKind } from '../file-faults.ts';
import type { CourtCounts, DoneRow, Ms, ThreadRow } from '../records.ts';
import { type Court, EVERYWHERE, EVERYWHERE_KEPT, inFolder, leaveOut, settle } from './conversations.ts';
import type { Store } from './index.ts';
import { type Candidate, first, listOrder, WAITING_MS } from './list-order.ts';
import { BRIEF, type MessageBrief } from './messages.ts';
import { THREAD_KEY } from './schema.ts';
import { presentThread } from './threading.ts';

export type { CourtCounts, DoneRow, ThreadRow };

export interface FolderRow {
  name: string;
  total: number;
  unread: number;
}

export interface ListAsk {
  accountId: number;
  folder?: string | null;
  skipFolders?: string[];
  /** The moment at which postponed conversations are to be back. */
  now?: Ms;
}

/** What lies in a folder that is left out is in no place. */
const NOWHERE = '';

/** Where a question looks: a place, and with folders left out perhaps also a folder the conversation must be in. */
interface Scope {
  accountId: number;
  place: string;
  within: string | null;
  now: Ms;
}

const WITHIN = `(@within IS NULL OR EXISTS (
  SELECT 1 FROM conversations AS other INDEXED BY conversations_thread
  WHERE other.account_id = @accountId AND other.thread_id = conversations.thread_id AND other.place = @within))`;
const HIDDEN = 'done = 0 AND snoozed_until > @now';
const OPEN = 'done = 0 AND (snoozed_until IS NULL OR snoozed_until <= @now)';

const MOST_RECENTLY_DONE = 200;
const COURTS: readonly Court[] = ['yours', 'theirs', 'none'];

/** On a full disk lists can be read, only a little behind. */
function settleToRead(store: Store): void {
  try {
    settle(store);
  } catch (failure) {
    // Inside an open transaction even a full disk is passed on, so the caller does not go on as if
    // the settling had been done.
    if (store.db.inTransaction || faultKind(failure) !== 'full') throw failure;
  }
}

export function folders(store: Store, a: { accountId: number }): FolderRow[] {
  settleToRead(store);
  // A place holds the folder's name after one leading character, which substr drops. Folders
  // without messages are left out.
  const rows = store
    .sql(`
      SELECT substr(place, 2) AS name, here AS total, here_unread AS unread FROM tallies
      WHERE account_id = ? AND here > 0 ORDER BY place`)
    .all(a.accountId) as FolderRow[];
  // The sort is stable, so INBOX moves to the front and the others keep their order: Archive,
  // INBOX, Sent becomes INBOX, Archive, Sent.
  return rows.sort((one, other) => Number(other.name === 'INBOX') - Number(one.name === 'INBOX'));
}

export function threadCounts(store: Store, a: ListAsk): CourtCounts {
  const scope = scopeOf(store, a);
  // The tallies know one place at a time, so a question about two places is counted row by row.
  // The zeros come first because a court without rows is missing from the result.
  if (scope.within !== null) return { yours: 0, theirs: 0, none: 0, ...countCourts(store, scope, OPEN) };
  const { yours, theirs, none } = (store
    .sql('SELECT yours, theirs, none FROM tallies WHERE account_id = ? AND place = ?')
    .get(scope.accountId, scope.place) as CourtCounts | undefined) ?? { yours: 0, theirs: 0, none: 0 };
  // The tallies do not depend on the time and include postponed conversations, so these are taken
  // off. With a tally of 1 and that one postponed until 2,000,000, the answer is 0 before that
  // moment and 1 from then on.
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

/**
 * `which` becomes part of the SQL text and is not bound; its type admits just the two constants.
 */
function countCourts(store: Store, scope: Scope, which: typeof HIDDEN | typeof OPEN): Partial<CourtCounts> {
  const rows = store
    .sql(`
      SELECT court, COUNT(*) FROM conversations
      WHERE account_id = @accountId AND place = @place AND ${which} AND ${WITHIN} GROUP BY court`)
    .raw()
    .all(scope) as [Court, number][];
  return Object.fromEntries(rows);
}

/**
 * Without folders left out, the folder asked for is itself the place. With Trash left out, a
 * question about INBOX looks at EVERYWHERE_KEPT and asks for INBOX through `within`, while one
 * about Trash gets NOWHERE. leaveOut comes before the settling, and both before the caller's
 * select.
 */
function scopeOf(store: Store, a: ListAsk): Scope {
  const skipped = a.skipFolders ?? [];
  const { accountId, now = Date.now() } = a;
  const place = a.folder ? inFolder(a.folder) : null;
  if (skipped.length > 0) leaveOut(store, accountId, skipped);
  settleToRead(store);
  if (skipped.length > 0)
    return {
      accountId,
      place: EVERYWHERE_KEPT,
      within: a.folder && skipped.includes(a.folder) ? NOWHERE : place,
      now,
    };
  return { accountId, place: place ?? EVERYWHERE, within: null, now };
}

export interface ThreadsAsk extends ListAsk {
  state?: Court | null;
  limit: number;
  snoozed?: boolean;
  starred?: boolean;
  sort?: string;
}

export function threads(store: Store, a: ThreadsAsk): ThreadRow[] {
  const order = listOrder(a.sort);
  // Postponed wins over starred when both are asked for. Starred alone sets no condition on Done
  // or time, so it also shows conversations that the open list hides.
  const which = [a.snoozed ? HIDDEN : a.starred ? 'TRUE' : OPEN, a.starred ? 'starred = 1' : 'TRUE'].join(' AND ');
  const scope = scopeOf(store, a);
  const asked = { ...scope, limit: a.limit };
  // A row among the first `limit` of the whole list is also among the first of its own court, so
  // reading the courts one by one loses nothing. For "waiting" with limit 50 that is at most 3
  // courts × 2 readings × 50 = 300 candidates.
  const candidates = (a.state ? [a.state] : COURTS).flatMap((court) =>
    order.readings.flatMap(
      (reading) =>
        store
          .sql(`
            SELECT thread_id AS threadId, date, ${order.reads} FROM conversations
            WHERE account_id = @accountId AND place = @place AND court = @court AND ${which} AND ${WITHIN} ${reading}`)
          .all({ ...asked, court }) as Candidate[],
    ),
  );
  // Two readings may hold the same conversation.
  const found = order.readings.length > 1 ? new Map(candidates.map((one) => [one.threadId, one])).values() : candidates;
  return threadRows(store, asked, first(found, a.limit, order.compare));
}

/** Several hundred people: a row tells how many there are. */
const LONGEST_RECIPIENTS = 20_000;
/**
 * Cuts within the query, so a header of a million characters is not carried into the row. A
 * missing value becomes empty text.
 */
const beginning = (column: string, length = LONGEST_SHOWN) => `substr(COALESCE(m.${column}, ''), 1, ${length})`;

/** A conversation `c` beside its newest message. */
const SHOWN = `
  c.thread_id AS threadId, ${beginning('from_addr')} AS "from", ${beginning('to_addrs', LONGEST_RECIPIENTS)} AS "to",
  ${beginning('subject')} AS subject, m.preview, m.date_utc AS date, c.unread > 0 AS unread, m.outbound, c.starred,
  c.snoozed_until AS snoozedUntil, c.messages, c.folder, c.uidvalidity, c.uid`;
const NEWEST_MESSAGE = `messages AS m ON m.account_id = c.account_id AND m.folder = c.folder
  AND m.uidvalidity = c.uidvalidity AND m.uid = c.uid`;

/** SQL has no booleans. */
type Shown = { [Column in keyof ThreadRow]: ThreadRow[Column] extends boolean ? 0 | 1 : ThreadRow[Column] };

/**
 * The chosen ids go in as a JSON array whose index is `chosen.key`, which keeps the order worked
 * out before. In SQLite, CROSS JOIN fixes the order of the tables, so the few ids lead and the
 * rest is looked up for them.
 */
function threadRows(store: Store, asked: Scope, chosen: Candidate[]): ThreadRow[] {
  const rows = store
    .sql(`
      SELECT ${SHOWN}, ${WAITING_MS} FROM json_each(@chosen) AS chosen
      CROSS JOIN conversations AS c INDEXED BY conversations_thread
        ON c.account_id = @accountId AND c.thread_id = chosen.value AND c.place = @place
      CROSS JOIN ${NEWEST_MESSAGE} ORDER BY chosen.key`)
    .all({ ...asked, chosen: JSON.stringify(chosen.map((one) => one.threadId)) }) as Shown[];
  return rows.map((row) => ({
    ...row,
    unread: row.unread === 1,
    outbound: row.outbound === 1,
    starred: row.starred === 1,
  }));
}

export function threadMessages(store: Store, a: { accountId: number; threadId: string }): MessageBrief[] {
  return (
    store
      // Named, or SQLite reads the whole mailbox by date to be spared the sorting.
      .sql(`
      SELECT ${BRIEF} FROM messages INDEXED BY messages_conversation
      WHERE account_id = ? AND ${THREAD_KEY} = ? ORDER BY date_utc, fetched_at, uid`)
      .all(a.accountId, presentThread(store, a)) as MessageBrief[]
  );
}

export function recentlyDone(store: Store, a: { accountId: number }): DoneRow[] {
  settleToRead(store);
  // Reads EVERYWHERE, so folders that a list leaves out play no part here. The latest marked comes
  // first.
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

/**
 * Without `at` the current time is noted; `done: false` clears the mark. True means that at least
 * one message changed.
 */
export function setDone(store: Store, a: { accountId: number; threadId: string; done: boolean; at?: Ms }): boolean {
  return mark(store, a, 'done_at', a.done ? (a.at ?? Date.now()) : null);
}

export function setStarred(store: Store, a: { accountId: number; threadId: string; starred?: boolean }): boolean {
  return mark(store, a, 'starred', a.starred === false ? 0 : 1);
}

export function snooze(store: Store, a: { accountId: number; threadId: string; until: Ms | null }): boolean {
  return store.atomic(() => {
    // The second mark stands on the left of the ||, so it runs even when the first one already
    // changed something. A null `until` ends the postponement and leaves Done as it is.
    const changed = mark(store, a, 'snoozed_until', a.until);
    // No list shows a conversation that is both Done and postponed.
    return (a.until !== null && mark(store, a, 'done_at', null)) || changed;
  });
}

/** When the next postponed conversation comes back, in whichever mailbox. */
export function nextDue(store: Store, a: { after: Ms }): Ms | null {
  // Strictly later than `after`, so a moment already dealt with is not returned again. With
  // nothing postponed, min() gives null.
  return store
    .sql('SELECT min(snoozed_until) FROM conversations WHERE snoozed_until > ? AND done = 0')
    .pluck()
    .get(a.after) as Ms | null;
}

function mark(
  store: Store,
  a: { accountId: number; threadId: string },
  column: 'done_at' | 'starred' | 'snoozed_until',
  value: number | null,
): boolean {
  return store.atomic(() => {
    // Marks all messages of the conversation. IS NOT also compares NULL, so unmarked rows are
    // found and rows that already hold the value are not counted: starring a starred conversation
    // gives false.
    const marked = store
      .sql(`
        UPDATE messages SET ${column} = @value
        WHERE account_id = @accountId AND ${THREAD_KEY} = @threadId AND ${column} IS NOT @value`)
      .run({ accountId: a.accountId, threadId: presentThread(store, a), value });
    // Not settleToRead: here a full disk has to fail the whole mark.
    settle(store);
    return marked.changes > 0;
  });
}
