import { settle } from './conversations.ts';
import { isSeen, withFlag } from './flags.ts';
import type { Store } from './index.ts';

/** Messages looked at in one go. Marking one also works out its conversation anew. */
const PORTION = 50;

/** The numbering and number of the last message that was looked at. */
export type Reached = [uidvalidity: number, uid: number];

export interface ReadPortion {
  accountId: number;
  folder: string;
  /** Null: from the beginning. */
  after: Reached | null;
  /** The server has accepted it too. */
  accepted?: true;
}

interface Row {
  rowid: number;
  uidvalidity: number;
  uid: number;
  flags: string;
  server_flags: string | null;
}

/**
 * Marks some messages of a folder read. A large folder takes many calls, between which windows are served. `reached` is
 * null at the end.
 */
export function markSomeRead(
  store: Store,
  { accountId, folder, after, accepted }: ReadPortion,
): { changed: number; reached: Reached | null } {
  return store.atomic(() => {
    const rows = store
      .sql(`
        SELECT rowid, uidvalidity, uid, flags, server_flags FROM messages
        WHERE account_id = ? AND folder = ? AND (uidvalidity, uid) > (?, ?) ORDER BY uidvalidity, uid LIMIT ${PORTION}`)
      .all(accountId, folder, ...(after ?? [Number.MIN_SAFE_INTEGER, 0])) as Row[];
    const mark = store.sql(
      accepted
        ? 'UPDATE messages SET server_flags = @read, told_at = @now WHERE rowid = @rowid'
        : 'UPDATE messages SET server_flags = COALESCE(server_flags, flags), flags = @read WHERE rowid = @rowid',
    );
    let changed = 0;
    for (const { rowid, flags, server_flags } of rows) {
      // Null: the server has the same flags as this computer.
      const before = accepted ? server_flags : flags;
      if (before === null || isSeen(before)) continue;
      mark.run({ rowid, read: withFlag(before, '\\Seen', true), now: Date.now() });
      changed += 1;
    }
    settle(store);
    const last = rows.at(-1);
    return { changed, reached: last && rows.length === PORTION ? [last.uidvalidity, last.uid] : null };
  });
}
