import type { Hash, MessageKey } from '../records.ts';
import { HERE } from './absent.ts';
import { accountRow } from './accounts.ts';
import type { Store } from './index.ts';

export interface RangeAsk {
  accountId: number;
  folder: string;
  uidvalidity: number;
  lo: number;
  hi: number;
}

/** Opens a transaction of its own. After a reset the folder may still be at work. */
export function applyUidValidity(
  store: Store,
  { accountId, folder, uidvalidity }: { accountId: number; folder: string; uidvalidity: number },
): { reset: boolean; previous: number | null } {
  const previous = numberingOf(store, { accountId, folder });
  if (previous === uidvalidity || !accountRow(store, accountId)) return { reset: false, previous };
  const note = store.sql('INSERT OR REPLACE INTO folders (account_id, name, uidvalidity) VALUES (?, ?, ?)');
  if (previous === null) {
    note.run(accountId, folder, uidvalidity);
    return { reset: false, previous };
  }
  store.transaction(() => {
    note.run(accountId, folder, uidvalidity);
    // The numbers of the old numbering name other messages now, or none.
    store.owe({ kind: 'set-aside', accountId, folder, uidvalidity });
  });
  return { reset: true, previous };
}

/** The numbering under which the folder was last fetched; null for one that never was. */
export function numberingOf(store: Store, a: { accountId: number; folder: string }): number | null {
  const held = store
    .sql('SELECT uidvalidity FROM folders WHERE account_id = ? AND name = ?')
    .pluck()
    .get(a.accountId, a.folder) as number | undefined;
  return held ?? null;
}

/** The part of a folder that is fetched. */
export interface FetchedWindow {
  /** Its lowest UID; null when the server has yet to be asked for it. */
  lowest: number | null;
  /** How many messages it was to hold when it was measured. */
  depth: number;
}

export function fetchedWindow(store: Store, a: { accountId: number; folder: string }): FetchedWindow {
  const held = store
    .sql('SELECT lowest, depth FROM folders WHERE account_id = ? AND name = ?')
    .get(a.accountId, a.folder) as FetchedWindow | undefined;
  return held ?? { lowest: null, depth: 0 };
}

export function keepWindow(store: Store, a: { accountId: number; folder: string } & FetchedWindow): void {
  store
    .sql('UPDATE folders SET lowest = ?, depth = ? WHERE account_id = ? AND name = ?')
    .run(a.lowest, a.depth, a.accountId, a.folder);
}

/** How the server described the folder when all that is held of it was last compared with what is there. */
export interface CheckedState {
  uidnext: number;
  exists: number;
  modseq: string | null;
}

export function checkedState(store: Store, a: { accountId: number; folder: string }): CheckedState | null {
  const checked = store
    .sql('SELECT checked FROM folders WHERE account_id = ? AND name = ?')
    .pluck()
    .get(a.accountId, a.folder) as string | null | undefined;
  return checked ? JSON.parse(checked) : null;
}

export function noteChecked(store: Store, a: { accountId: number; folder: string }, state: CheckedState): void {
  store
    .sql('UPDATE folders SET checked = ? WHERE account_id = ? AND name = ?')
    .run(JSON.stringify(state), a.accountId, a.folder);
}

/**
 * Null when the folder was never fetched. The ranges tell, not the messages: in an inbox whose mail has all been filed the
 * lowest message is a new one, and what arrived with it and failed to come would look old.
 */
export function lowestFetched(
  store: Store,
  a: { accountId: number; folder: string; uidvalidity: number },
): number | null {
  return store
    .sql('SELECT MIN(lo) FROM synced_ranges WHERE account_id = ? AND folder = ? AND uidvalidity = ?')
    .pluck()
    .get(a.accountId, a.folder, a.uidvalidity) as number | null;
}

export function uidsWithin(store: Store, a: RangeAsk): number[] {
  return store
    .sql(`
      SELECT uid FROM messages
      WHERE account_id = @accountId AND folder = @folder AND uidvalidity = @uidvalidity AND uid BETWEEN @lo AND @hi
        AND absent = ${HERE}`)
    .pluck()
    .all(a) as number[];
}

/** Messages of a range that are held, and on the server. */
export function heldWithin(store: Store, a: RangeAsk): number {
  const inRange =
    'account_id = @accountId AND folder = @folder AND uidvalidity = @uidvalidity AND uid BETWEEN @lo AND @hi';
  // Two indexes tell it. Looked at one by one, 100,000 messages would take half a second.
  return store
    .sql(`
      SELECT (SELECT COUNT(*) FROM messages WHERE ${inRange})
        - (SELECT COUNT(*) FROM messages INDEXED BY messages_absent WHERE ${inRange} AND absent > ${HERE})`)
    .pluck()
    .get(a) as number;
}

export function missingRanges(store: Store, a: RangeAsk): { lo: number; hi: number }[] {
  const missing: { lo: number; hi: number }[] = [];
  let next = a.lo;
  for (const done of rangesTouching(store, a)) {
    if (done.lo > next) missing.push({ lo: next, hi: done.lo - 1 });
    next = Math.max(next, done.hi + 1);
  }
  if (next <= a.hi) missing.push({ lo: next, hi: a.hi });
  return missing;
}

/** Neighbours grow together, so that a fully fetched folder is one range. */
export function markComplete(store: Store, a: RangeAsk): void {
  if (a.lo > a.hi || !accountRow(store, a.accountId)) return;
  store.atomic(() => {
    const joined = rangesTouching(store, { ...a, lo: a.lo - 1, hi: a.hi + 1 });
    const forget = store.sql('DELETE FROM synced_ranges WHERE rowid = ?');
    for (const range of joined) forget.run(range.rowid);
    store
      .sql('INSERT INTO synced_ranges (account_id, folder, uidvalidity, lo, hi) VALUES (?, ?, ?, ?, ?)')
      .run(
        a.accountId,
        a.folder,
        a.uidvalidity,
        Math.min(a.lo, ...joined.map((range) => range.lo)),
        Math.max(a.hi, ...joined.map((range) => range.hi)),
      );
  });
}

function rangesTouching(store: Store, a: RangeAsk): { rowid: number; lo: number; hi: number }[] {
  return store
    .sql(`
      SELECT rowid, lo, hi FROM synced_ranges
      WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND hi >= ? AND lo <= ? ORDER BY lo`)
    .all(a.accountId, a.folder, a.uidvalidity, a.lo, a.hi) as { rowid: number; lo: number; hi: number }[];
}

export function incompleteMessages(
  store: Store,
  a: { accountId: number; folder: string; giveUpAfter?: number },
): { uid: number; uidvalidity: number }[] {
  return store
    .sql(`
      SELECT uid, uidvalidity FROM messages
      WHERE account_id = ? AND folder = ? AND body_complete = 0 AND absent = ${HERE} AND refill_tries < ?
      ORDER BY refill_tries, uid DESC`)
    .all(a.accountId, a.folder, a.giveUpAfter ?? Number.MAX_SAFE_INTEGER) as { uid: number; uidvalidity: number }[];
}

export function noteRefillTried(
  store: Store,
  a: { accountId: number; folder: string; uidvalidity: number; uids: number[] },
): void {
  const tried = store.sql(`
    UPDATE messages SET refill_tries = refill_tries + 1
    WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ? AND body_complete = 0`);
  store.atomic(() => {
    for (const uid of a.uids) tried.run(a.accountId, a.folder, a.uidvalidity, uid);
  });
}

const NOT_JUDGED = 'has_attachment IS NULL AND blob_hash IS NOT NULL';

export function attachmentsUnknown(store: Store, a: { limit: number }): (MessageKey & { blobHash: Hash })[] {
  return store
    .sql(`
      SELECT account_id AS accountId, folder, uidvalidity, uid, blob_hash AS blobHash
      FROM messages INDEXED BY messages_not_judged WHERE ${NOT_JUDGED} LIMIT ?`)
    .all(a.limit) as (MessageKey & { blobHash: Hash })[];
}

export function attachmentsUnknownCount(store: Store, accountId: number): number {
  return store
    .sql(`SELECT COUNT(*) FROM messages WHERE account_id = ? AND ${NOT_JUDGED}`)
    .pluck()
    .get(accountId) as number;
}

export function setHasAttachment(store: Store, key: MessageKey, yes: boolean): void {
  store
    .sql('UPDATE messages SET has_attachment = ? WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?')
    .run(yes ? 1 : 0, key.accountId, key.folder, key.uidvalidity, key.uid);
}
