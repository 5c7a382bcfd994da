import type { Ms } from '../records.ts';
import { isFlagged, isSeen, sameFlags, withChanges, withFlag } from './flags.ts';
import type { Store } from './index.ts';

/** What has been done with a stored message, and what its server knows of it. */
interface Marked {
  account_id: number;
  folder: string;
  flags: string;
  server_flags: string | null;
  fetched_at: Ms | null;
  done_at: Ms | null;
  starred: 0 | 1;
  snoozed_until: Ms | null;
}

type Flags = Pick<Marked, 'flags' | 'server_flags' | 'starred'>;

/**
 * What the server says now changes a flag here only when it said something else before: a mark made here that it was never
 * told of stays.
 */
export function withServerFlags(held: Flags, now: string): Flags {
  const before = held.server_flags ?? held.flags;
  if (sameFlags(before, now)) return held;
  const flags = withChanges(held.flags, before, now);
  return {
    flags,
    server_flags: sameFlags(flags, now) ? null : now,
    starred: isFlagged(before) === isFlagged(now) ? held.starred : isFlagged(now) ? 1 : 0,
  };
}

const markedRow = (store: Store, rowid: number) =>
  store
    .sql(`
      SELECT account_id, folder, flags, server_flags, fetched_at, done_at, starred, snoozed_until
      FROM messages WHERE rowid = ?`)
    .get(rowid) as Marked;

/** One stored copy of a message takes over the marks of another that goes: when it came, Done, read, star and Later. */
export function takeOverMarks(store: Store, to: number, from: number): void {
  const [going, staying] = [markedRow(store, from), markedRow(store, to)];
  const known = going.server_flags ?? going.flags;
  // What the person changed here stays. Of the rest the server tells best, by the copy that it has.
  const stays = (here: boolean, onServer: boolean, other: boolean) => (here === onServer ? other : here);
  const seen = stays(isSeen(going.flags), isSeen(known), isSeen(staying.flags));
  const starred = stays(going.starred === 1, isFlagged(known), staying.starred === 1);
  store
    .sql(`
      UPDATE messages SET fetched_at = @fetched_at, done_at = @done_at, snoozed_until = @snoozed_until, starred = @starred,
        server_flags = COALESCE(server_flags, flags), flags = @flags
      WHERE rowid = @to`)
    .run({
      to,
      fetched_at: arrivalOf(store, going, staying),
      done_at: going.done_at ?? staying.done_at,
      snoozed_until: going.snoozed_until ?? staying.snoozed_until,
      starred: starred ? 1 : 0,
      flags: withFlag(staying.flags, '\\Seen', seen),
    });
}

/** Mail that another program moved is not new, unless it was rescued from Junk. */
function arrivalOf(store: Store, going: Marked, staying: Marked): Ms | null {
  const leftOut = store.sql('SELECT 1 FROM left_out WHERE account_id = ? AND folder = ?');
  const isLeftOut = ({ account_id, folder }: Marked) => leftOut.get(account_id, folder) !== undefined;
  return isLeftOut(going) && !isLeftOut(staying) ? staying.fetched_at : going.fetched_at;
}
