import { type MessageRow, THREAD_KEY } from '@veltrane/desktop-core';
import { isSetAside } from './folder-use.ts';
import type { Mailbox } from './index.ts';

type Column =
  | 'folder'
  | 'uidvalidity'
  | 'uid'
  | 'thread_id'
  | 'message_id'
  | 'refs'
  | 'subject'
  | 'from_addr'
  | 'to_addrs'
  | 'cc_addrs'
  | 'preview'
  | 'date_utc'
  | 'fetched_at'
  | 'done_at'
  | 'outbound'
  | 'mailing_list'
  | 'blob_hash'
  | 'calendar_method'
  | 'late';

export interface NewMessage extends Pick<MessageRow, Column> {
  /** The key of its conversation, also for a message that belongs to no other. */
  threadKey: string;
  /** It lies in Trash or Junk or belongs to others, or was here before at another place: nothing acts on it. */
  passedOver: boolean;
}

/**
 * Whole messages that arrived after `mark`, in the order of their arrival: at most `most`, and those that arrived in
 * the same moment as the last of them, so that the mark can move to that moment without passing any unread.
 */
export function newMail(mailbox: Mailbox, accountId: number, mark: number, most: number): NewMessage[] {
  const liesAside = isSetAside(mailbox, accountId);
  const rows = mailbox.store.sql(ARRIVED).all({ accountId, mark, most }) as (NewMessage & { heldIn: string })[];
  return rows.map(({ heldIn, ...row }) => {
    const earlier: string[] = JSON.parse(heldIn);
    // What lay in a bin does not count: mail rescued from Junk is new in the inbox.
    return { ...row, passedOver: liesAside(row.folder) || earlier.some((folder) => !liesAside(folder)) };
  });
}

/** Null when nothing arrived after `mark`. */
export function newestArrival(mailbox: Mailbox, accountId: number, mark: number): number | null {
  const newest = mailbox.store
    .sql('SELECT MAX(fetched_at) FROM messages WHERE account_id = ? AND fetched_at > ?')
    .pluck()
    .get(accountId, mark);
  return typeof newest === 'number' ? newest : null;
}

/** `heldIn`: a message that another program filed elsewhere comes as a new row with the bytes of an old one. */
const ARRIVED = `
  SELECT folder, uidvalidity, uid, thread_id, message_id, refs, subject, from_addr, to_addrs, cc_addrs, preview, date_utc,
    fetched_at, done_at, outbound, mailing_list, blob_hash, calendar_method, late, ${THREAD_KEY} AS threadKey,
    (
      SELECT json_group_array(DISTINCT earlier.folder) FROM messages AS earlier
      WHERE earlier.blob_hash = new.blob_hash AND earlier.account_id = new.account_id
        AND earlier.fetched_at < new.fetched_at
    ) AS heldIn
  FROM messages AS new
  WHERE account_id = @accountId AND body_complete = 1 AND absent = 0 AND fetched_at > @mark AND fetched_at <= (
    SELECT MAX(fetched_at) FROM (
      SELECT fetched_at FROM messages WHERE account_id = @accountId AND body_complete = 1 AND fetched_at > @mark
      ORDER BY fetched_at LIMIT @most
    )
  )
  ORDER BY fetched_at`;
