import type { Ms } from '../records.ts';
import { DAY_MS } from '../zones.ts';
import type { Store } from './index.ts';

const MINUTE_MS = 60_000;
/** Emptied in one go, and after how many bytes no more: deleted ones are written over, which takes 8 ms a megabyte. */
const MOST_EMPTIED = 20;
const ENOUGH_BYTES = 2_000_000;

/** A message that went to a server, or may have, and is to be looked for in Sent. */
export interface SentCopy {
  id: number;
  message_id: string;
  handed_at: Ms | null;
  /** How often the server could not be asked. */
  tries: number;
}

/** From now on, and from the beginning: whoever looked for it before knew less. */
export function lookInSent(store: Store, id: number): void {
  store
    .sql(
      `INSERT OR REPLACE INTO sent_copies (outbox_id, account_id, due)
       SELECT id, account_id, 0 FROM outbox WHERE id = ?`,
    )
    .run(id);
}

/**
 * "sending": nobody knows whether it went. "sent": it did, and a copy has to lie in Sent. None waits longer than a day, but
 * for a clock that was ahead.
 */
export function sentCopiesDue(
  store: Store,
  a: { accountId: number; state: 'sending' | 'sent'; now?: Ms | null },
): SentCopy[] {
  return store
    .sql(
      `SELECT id, message_id, handed_at, tries
       FROM sent_copies JOIN outbox ON id = outbox_id
       WHERE sent_copies.account_id = @accountId AND state = @state AND (due <= @now OR due > @clock + ${DAY_MS})
       ORDER BY id`,
    )
    .all({ ...a, now: a.now ?? Date.now(), clock: Date.now() }) as SentCopy[];
}

/** The server could not be asked, or took no copy: ever more rarely, down to once a day. */
export function postponeSentCopy(store: Store, a: { id: number; now?: Ms | null }): void {
  store
    .sql(
      `UPDATE sent_copies SET due = ? + MIN(${MINUTE_MS} << MIN(tries, 11), ${DAY_MS}), tries = tries + 1
       WHERE outbox_id = ?`,
    )
    .run(a.now ?? Date.now(), a.id);
}

export function noteFiled(store: Store, a: { id: number; folder: string }): void {
  store.sql('UPDATE sent_copies SET due = NULL, folder = ? WHERE outbox_id = ?').run(a.folder, a.id);
}

interface Emptied {
  id: number;
  bytes: number;
}

/** By then nobody asks what became of a message: it is among the mail. */
const SENT_LISTED_MS = 30 * DAY_MS;

/**
 * Empties entries of their bytes and their envelope, with the blind recipients in it, once the copy in Sent is held here
 * whole. Until then the outbox has the only one. Emptied ones go after a month: every look at the outbox reads them all.
 */
export function emptySent(store: Store, a: { accountId: number }): void {
  store.atomic(() => {
    let emptied = 0;
    for (const { id, bytes } of store.sql(HELD_WHOLE).all(a.accountId, MOST_EMPTIED) as Emptied[]) {
      if (emptied > ENOUGH_BYTES) return;
      emptied += bytes;
      store.sql("UPDATE outbox SET raw = x'', envelope = '[]' WHERE id = ? AND state = 'sent'").run(id);
      store.sql('DELETE FROM sent_copies WHERE outbox_id = ?').run(id);
    }
    store
      .sql(`
        DELETE FROM outbox
        WHERE account_id = ? AND state = 'sent' AND send_after < ? AND last_error IS NULL
          AND NOT EXISTS (SELECT 1 FROM sent_copies WHERE outbox_id = outbox.id)
          AND NOT EXISTS (SELECT 1 FROM drafts WHERE outbox_id = outbox.id)`)
      .run(a.accountId, Date.now() - SENT_LISTED_MS);
  });
}

const HELD_WHOLE = `
  SELECT id, length(raw) AS bytes FROM sent_copies JOIN outbox ON id = outbox_id
  WHERE sent_copies.account_id = ? AND due IS NULL AND EXISTS (
    SELECT 1 FROM thread_map JOIN messages
      ON messages.account_id = thread_map.account_id AND messages.thread_id = thread_map.thread_id
    WHERE thread_map.account_id = outbox.account_id AND thread_map.message_id = outbox.message_id
      AND messages.message_id = outbox.message_id AND body_complete = 1
      AND messages.folder = COALESCE(sent_copies.folder, messages.folder)
  )
  LIMIT ?`;
