import { senderSortKey } from '../addresses.ts';
import { LONGEST_SHOWN } from '../cut.ts';
import type { Hash, Ms } from '../records.ts';
import { GONE } from './absent.ts';
import { accountRow } from './accounts.ts';
import { oneOfEach } from './copies.ts';
import { isDeleted, isDraft, isSeen } from './flags.ts';
import type { Store } from './index.ts';
import { THREAD_KEY } from './schema.ts';

/*
 * Lists and counts read `conversations`: one row for each conversation and each place it is listed in. It is worked out
 * from `messages` and is never behind: triggers note in `unsettled` every conversation whose messages changed, by
 * whomever, and no list is read before those are worked out again. Whatever depends on the clock is decided in the
 * query. `tallies` sums the rows up, so that a count costs the same in any mailbox.
 */

/** Every conversation of the mailbox. */
export const EVERYWHERE = '*';
/** Every conversation, as though the mail in the mailbox's `left_out` folders were not stored. */
export const EVERYWHERE_KEPT = '-';
/** The conversations with mail in this folder; what is said of them is true of the whole conversation. */
export const inFolder = (folder: string) => `/${folder}`;

export type Court = 'yours' | 'theirs' | 'none';

interface ListedMessage {
  folder: string;
  uidvalidity: number;
  uid: number;
  date_utc: Ms | null;
  fetched_at: Ms | null;
  flags: string;
  done_at: Ms | null;
  outbound: 0 | 1;
  mailing_list: 0 | 1;
  automatic: 0 | 1;
  calendar_method: string | null;
  starred: 0 | 1;
  snoozed_until: Ms | null;
  from_addr: string | null;
  subject: string | null;
  blob_hash: Hash | null;
}

interface Standing {
  court: Court;
  /** Of the newest message; 0 when it has none. */
  date: Ms;
  /** Null unless the whole conversation is Done. */
  done_at: Ms | null;
  snoozed_until: Ms | null;
  starred: 0 | 1;
  unread: number;
  messages: number;
  /** What the newest message is sorted by. */
  sender: string;
  subject: string;
  /** The key of the newest message. */
  folder: string;
  uidvalidity: number;
  uid: number;
}

/** How one conversation stands; undefined when it has no message. */
function standingOf(copies: ListedMessage[]): Standing | undefined {
  const messages = oneOfEach(copies);
  // What a program answers in the person's name is no answer of theirs, and brings back nothing that they have done with.
  const written = messages.filter((message) => !(message.outbound && message.automatic));
  const sent = written.filter((message) => !isDraft(message.flags));
  const [first, ...others] = sent.length > 0 ? sent : messages;
  if (!first) return undefined;
  const newest = others.reduce((best, message) => (isNewer(message, best) ? message : best), first);
  return {
    court: sent.length === 0 ? 'none' : courtOf(newest),
    date: newest.date_utc ?? 0,
    done_at: doneAt(written.length > 0 ? written : messages),
    snoozed_until: latest(messages.map((message) => message.snoozed_until)),
    starred: messages.some((message) => message.starred) ? 1 : 0,
    unread: messages.filter((message) => !isSeen(message.flags)).length,
    messages: messages.length,
    sender: senderSortKey(newest.from_addr),
    subject: (newest.subject ?? '').trim(),
    folder: newest.folder,
    uidvalidity: newest.uidvalidity,
    uid: newest.uid,
  };
}

function isNewer(message: ListedMessage, other: ListedMessage): boolean {
  const later = (message.date_utc ?? 0) - (other.date_utc ?? 0);
  return later > 0 || (later === 0 && (message.fetched_at ?? 0) > (other.fetched_at ?? 0));
}

function courtOf(newest: ListedMessage): Court {
  // Whoever was invited has answered, and nobody writes back to that.
  if (newest.outbound) return newest.calendar_method === 'REPLY' ? 'none' : 'theirs';
  return newest.mailing_list ? 'none' : 'yours';
}

/** New mail brings a Done conversation back; mail taken in as old mail (arrival 0) does not. */
function doneAt(messages: ListedMessage[]): Ms | null {
  const settled = messages.every((message) => message.done_at !== null || message.fetched_at === 0);
  return settled ? latest(messages.map((message) => message.done_at)) : null;
}

function latest(times: (Ms | null)[]): Ms | null {
  return times.reduce((best, time) => (time !== null && (best === null || time > best) ? time : best), null);
}

interface Listing extends Standing {
  place: string;
  /** Messages, and unread ones, that lie in this very folder. */
  here: number;
  here_unread: number;
}

const LISTED = `
  SELECT folder, uidvalidity, uid, date_utc, fetched_at, flags, done_at, outbound, mailing_list, starred, snoozed_until,
    automatic, calendar_method, substr(from_addr, 1, ${LONGEST_SHOWN}) AS from_addr, substr(subject, 1, ${LONGEST_SHOWN}) AS subject, blob_hash
  FROM messages WHERE account_id = ? AND ${THREAD_KEY} = ? AND absent < ${GONE}`;

const COLUMNS = [
  'place',
  'court',
  'date',
  'done_at',
  'snoozed_until',
  'starred',
  'unread',
  'messages',
  'sender',
  'subject',
  'folder',
  'uidvalidity',
  'uid',
  'here',
  'here_unread',
] as const satisfies (keyof Listing)[];

const ADD = `
  INSERT INTO conversations (account_id, thread_id, done, ${COLUMNS.join(', ')})
  VALUES (@accountId, @threadId, @done_at IS NOT NULL, ${COLUMNS.map((column) => `@${column}`).join(', ')})`;

/** What a read may find waiting: enough that a chunk of new mail is worked out once, few enough not to be felt. */
const MOST_UNSETTLED = 50;

/** For writers of many messages: keeps what waits for the next read short. */
export function settleIfMany(store: Store): void {
  // The table is emptied each time, so its row numbers count from 1.
  const waiting = store.sql('SELECT MAX(rowid) FROM unsettled').pluck().get() as number | null;
  if (waiting !== null && waiting >= MOST_UNSETTLED) settle(store);
}

/** Works out again every conversation whose messages changed. */
export function settle(store: Store): void {
  if (store.sql('SELECT 1 FROM unsettled LIMIT 1').get() === undefined) return;
  store.atomic(() => {
    const changed = store.sql('DELETE FROM unsettled RETURNING account_id, thread_id').all() as {
      account_id: number;
      thread_id: string;
    }[];
    const tallies = new Tallies();
    const leftOut = new Map<number, Set<string>>();
    for (const { account_id, thread_id } of changed) {
      const skipped = leftOut.get(account_id) ?? leftOutFolders(store, account_id);
      leftOut.set(account_id, skipped);
      settleOne(store, account_id, thread_id, skipped, tallies);
    }
    tallies.write(store);
  });
}

function settleOne(store: Store, accountId: number, threadId: string, leftOut: Set<string>, tallies: Tallies): void {
  const messages = store.sql(LISTED).all(accountId, threadId) as ListedMessage[];
  const held = store
    .sql(`
      SELECT ${COLUMNS.join(', ')} FROM conversations INDEXED BY conversations_thread
      WHERE account_id = ? AND thread_id = ?`)
    .all(accountId, threadId) as Listing[];
  const wanted = listingsOf(messages, leftOut);
  const remove = store.sql(`
    DELETE FROM conversations INDEXED BY conversations_thread WHERE account_id = ? AND thread_id = ? AND place = ?`);
  for (const listing of held.filter((one) => !wanted.some((other) => isSame(one, other)))) {
    remove.run(accountId, threadId, listing.place);
    tallies.add(accountId, listing, -1);
  }
  for (const listing of wanted.filter((one) => !held.some((other) => isSame(one, other)))) {
    store.sql(ADD).run({ accountId, threadId, ...listing });
    tallies.add(accountId, listing, 1);
  }
}

function isSame(one: Listing, other: Listing): boolean {
  return COLUMNS.every((column) => one[column] === other[column]);
}

function listingsOf(messages: ListedMessage[], leftOut: Set<string>): Listing[] {
  // What another program has marked as deleted still lies in its folder, and waits for nobody.
  const waiting = messages.filter((message) => !isDeleted(message.flags));
  const whole = standingOf(waiting);
  const inFolders = whole ?? standingOf(messages);
  if (!inFolders) return [];
  const listings = [...Map.groupBy(messages, (message) => message.folder)].map(([folder, copies]) => {
    const here = oneOfEach(copies);
    return {
      ...inFolders,
      court: whole ? whole.court : 'none',
      place: inFolder(folder),
      here: here.length,
      here_unread: here.filter((message) => !isSeen(message.flags)).length,
    };
  });
  if (!whole) return listings;
  listings.push({ ...whole, place: EVERYWHERE, here: 0, here_unread: 0 });
  const kept = waiting.filter((message) => !leftOut.has(message.folder));
  const keptStanding = kept.length === waiting.length ? whole : standingOf(kept);
  if (keptStanding) listings.push({ ...keptStanding, place: EVERYWHERE_KEPT, here: 0, here_unread: 0 });
  return listings;
}

function leftOutFolders(store: Store, accountId: number): Set<string> {
  return new Set(store.sql('SELECT folder FROM left_out WHERE account_id = ?').pluck().all(accountId) as string[]);
}

/** The folders that lists leave out are the same at nearly every call; only when they change is anything worked out. */
export function leaveOut(store: Store, accountId: number, folders: string[]): void {
  const wanted = new Set(folders);
  const held = leftOutFolders(store, accountId);
  const changed = [...wanted, ...held].filter((folder) => !wanted.has(folder) || !held.has(folder));
  if (changed.length === 0 || !accountRow(store, accountId)) return;
  store.atomic(() => {
    for (const folder of changed) {
      store
        .sql('INSERT INTO unsettled SELECT account_id, thread_id FROM conversations WHERE account_id = ? AND place = ?')
        .run(accountId, inFolder(folder));
      if (wanted.has(folder))
        store.sql('INSERT INTO left_out (account_id, folder) VALUES (?, ?)').run(accountId, folder);
      else store.sql('DELETE FROM left_out WHERE account_id = ? AND folder = ?').run(accountId, folder);
    }
  });
}

interface Tally {
  accountId: number;
  place: string;
  yours: number;
  theirs: number;
  none: number;
  here: number;
  here_unread: number;
}

/** Gathers what many conversations change in the sums, so that each sum is written once. */
class Tallies {
  readonly #changes = new Map<string, Tally>();

  add(accountId: number, listing: Listing, sign: 1 | -1): void {
    const key = `${accountId}${listing.place}`;
    const tally = this.#changes.get(key) ?? {
      accountId,
      place: listing.place,
      yours: 0,
      theirs: 0,
      none: 0,
      here: 0,
      here_unread: 0,
    };
    if (listing.done_at === null) tally[listing.court] += sign;
    tally.here += sign * listing.here;
    tally.here_unread += sign * listing.here_unread;
    this.#changes.set(key, tally);
  }

  write(store: Store): void {
    const change = store.sql(`
      INSERT INTO tallies (account_id, place, yours, theirs, none, here, here_unread)
      VALUES (@accountId, @place, @yours, @theirs, @none, @here, @here_unread)
      ON CONFLICT (account_id, place) DO UPDATE SET
        yours = yours + excluded.yours, theirs = theirs + excluded.theirs, none = none + excluded.none,
        here = here + excluded.here, here_unread = here_unread + excluded.here_unread`);
    for (const tally of this.#changes.values()) change.run(tally);
  }
}
