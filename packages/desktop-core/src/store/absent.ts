import type { MessageKey, Ms } from '../records.ts';
import { isDraft } from './flags.ts';
import type { Store } from './index.ts';
import { takeOverMarks } from './marks.ts';
import type { MessageRow } from './messages.ts';
import { unindexMessage } from './search-index.ts';

/*
 * Mail lives on this computer: a message that its server no longer has stays here, unless another whole copy of it does.
 * The column `absent` tells what is known of the place a message is stored under.
 */

/** The server has it there. */
export const HERE = 0;
/** Its folder was numbered afresh or has gone. Until that was looked through, the message counts as though it were there. */
export const SET_ASIDE = 1;
/** Gone from the server: it waits in no court, and what is done with it is done here alone. */
export const GONE = 2;
export type Absence = typeof HERE | typeof SET_ASIDE | typeof GONE;

/** No server numbers a folder so. Mail that has to make room for another message of its number is kept under it. */
export const NO_NUMBERING = -1;

type Columns = 'account_id' | 'folder' | 'uidvalidity' | 'uid' | 'thread_id' | 'message_id' | 'blob_hash' | 'flags';
type Stored = Pick<MessageRow, Columns> & { rowid: number };

const STORED = 'rowid, account_id, folder, uidvalidity, uid, thread_id, message_id, blob_hash, flags';

/** What is held of a folder under earlier numbers, or of one that has gone and may have been renamed to this. */
export interface SetAside {
  count: number;
  newest: Ms | null;
}

export function setAside(store: Store, a: { accountId: number; folder: string; uidvalidity: number }): SetAside {
  return store
    .sql(`
      SELECT COUNT(*) AS count, MAX(date_utc) AS newest FROM messages INDEXED BY messages_absent
      WHERE account_id = @accountId AND absent > ${HERE} AND absent = ${SET_ASIDE}
        AND (folder = @folder OR (uidvalidity = @uidvalidity AND ${FOLDER_HAS_GONE}))`)
    .get(a) as SetAside;
}

const FOLDER_HAS_GONE = `
  NOT EXISTS (SELECT 1 FROM folders WHERE folders.account_id = messages.account_id AND name = messages.folder)`;

/** The folder is no longer on the server. What is held of it waits to be judged, in case it comes under another name. */
export function setFolderAside(store: Store, { accountId, folder }: { accountId: number; folder: string }): void {
  store.atomic(() => {
    store.sql('DELETE FROM folders WHERE account_id = ? AND name = ?').run(accountId, folder);
    store.owe({ kind: 'set-aside', accountId, folder, uidvalidity: 0 });
  });
}

/**
 * A message has just been stored: what is held of it from a place that its server has given up hands over its marks and
 * goes. Not what a folder still to be looked through will ask for itself.
 */
export function replaceAbsent(store: Store, rowid: number): void {
  const message = storedRow(store, rowid);
  const given = `absent = ${GONE} OR (absent = ${SET_ASIDE} AND (folder = @folder OR ${FOLDER_HAS_GONE}))`;
  // Bytes that are held only there stay until this copy has them too.
  const earlier = [...sameBytes(store, message, given), ...sameId(store, message, `blob_hash IS NULL AND (${given})`)];
  for (const copy of earlier) {
    takeOverMarks(store, rowid, copy.rowid);
    forgetRow(store, copy);
  }
}

/**
 * The server no longer has this message at its place. It goes when another whole copy is held, which takes over its marks;
 * so does what another program drafted. Else it stays, as the only copy there is. Callers judge one after another, each
 * time by what is held then.
 */
export function judgeMissing(store: Store, rowid: number): void {
  const message = storedRow(store, rowid);
  const whole = 'body_complete = 1';
  const copies = message.blob_hash === null ? sameId(store, message, whole) : sameBytes(store, message, whole);
  for (const copy of copies) takeOverMarks(store, copy.rowid, rowid);
  if (copies.length > 0 || isDraft(message.flags)) forgetRow(store, message);
  else store.sql(`UPDATE messages SET absent = ${GONE} WHERE rowid = ?`).run(rowid);
}

/** The server was asked to do something with this message, and does not have it. */
export function noteMissing(store: Store, { accountId, folder, uidvalidity, uid }: MessageKey): void {
  const rowid = store
    .sql(`
      SELECT rowid FROM messages
      WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ? AND absent = ${HERE}`)
    .pluck()
    .get(accountId, folder, uidvalidity, uid) as number | undefined;
  if (rowid !== undefined) store.atomic(() => judgeMissing(store, rowid));
}

/** The message keeps all but its number, which now belongs to another. */
export function makeRoom(store: Store, rowid: number, folder: string | null = null): void {
  store
    .sql(`
      UPDATE messages SET absent = MAX(absent, ${SET_ASIDE}), uidvalidity = ${NO_NUMBERING},
        folder = COALESCE(@folder, folder), uid = 1 + COALESCE((
          SELECT MAX(other.uid) FROM messages AS other
          WHERE other.account_id = messages.account_id AND other.folder = COALESCE(@folder, messages.folder)
            AND other.uidvalidity = ${NO_NUMBERING}
        ), 0) WHERE rowid = @rowid`)
    .run({ rowid, folder });
}

const storedRow = (store: Store, rowid: number) =>
  store.sql(`SELECT ${STORED} FROM messages WHERE rowid = ?`).get(rowid) as Stored;

/** Other rows of the mailbox that hold the same bytes. */
const sameBytes = (store: Store, message: Stored, which: string) =>
  store
    .sql(`
      SELECT ${STORED} FROM messages
      WHERE blob_hash = @blob_hash AND account_id = @account_id AND rowid <> @rowid AND (${which})`)
    .all(message) as Stored[];

/** For messages without bytes. */
const sameId = (store: Store, message: Stored, which: string) =>
  store
    .sql(`
      SELECT ${STORED} FROM messages
      WHERE account_id = @account_id AND thread_id = @thread_id AND message_id = @message_id AND rowid <> @rowid
        AND (${which})`)
    .all(message) as Stored[];

function forgetRow(store: Store, { rowid, account_id: accountId, folder, uidvalidity, uid, blob_hash }: Stored): void {
  unindexMessage(store, { accountId, folder, uidvalidity, uid });
  store.sql('DELETE FROM messages WHERE rowid = ?').run(rowid);
  store
    .sql('DELETE FROM blobs WHERE hash = ? AND NOT EXISTS (SELECT 1 FROM messages WHERE blob_hash = hash)')
    .run(blob_hash);
}
