import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileNames } from '../content/attached-files.ts';
import { parseMessage } from '../content/message-text.ts';
import { seemsMisread } from '../content/misread.ts';
import type { Hash, MessageKey, Ms } from '../records.ts';
import { HERE, judgeMissing, makeRoom, NO_NUMBERING, SET_ASIDE } from './absent.ts';
import type { Store } from './index.ts';
import type { Deed, LongWork, WorkKind } from './long-work.ts';
import { getMessage } from './messages.ts';
import { MAILBOX_TABLES, THREAD_KEY } from './schema.ts';
import { type IndexedText, indexMessage, isIndexedSo, unindexWhere } from './search-index.ts';

// What is done in one step: a few milliseconds, since whoever else wants to write waits for it.
const MESSAGES = 25;
/** Small rows: all that is done with them is to look, or to delete them. */
const SMALL_ROWS = 1_000;
/** Message bytes that are deleted: each is written over. */
const BYTES = 128 * 1024;
/** Of text that is put into the search index. */
const CHARACTERS = 50_000;
/** Pages of the search index that are written anew. */
const INDEX_PAGES = 40;

/** How each kind of long work is done, a step at a time. */
export const deeds: { [Kind in WorkKind]: Deed<LongWork<Kind>> } = {
  'rename-folder'(store, work) {
    const { accountId, from, to } = work;
    const numbered = store
      .sql(`
        SELECT rowid FROM messages
        WHERE account_id = ? AND folder = ? AND uidvalidity <> ${NO_NUMBERING} LIMIT ${MESSAGES}`)
      .pluck();
    if (!work.cleared) {
      // The server had nothing there, so what is held there came from an earlier folder of that name.
      const earlier = numbered.all(accountId, to) as number[];
      for (const rowid of earlier) makeRoom(store, rowid);
      if (earlier.length === MESSAGES) return work;
      forgetFetched(store, accountId, to);
    }
    const renamed = numbered.all(accountId, from) as number[];
    const rename = store.sql('UPDATE messages SET folder = ? WHERE rowid = ?');
    for (const rowid of renamed) rename.run(to, rowid);
    if (renamed.length === MESSAGES) return { ...work, cleared: true };
    const others = store
      .sql(`SELECT rowid FROM messages WHERE account_id = ? AND folder = ? LIMIT ${MESSAGES}`)
      .pluck()
      .all(accountId, from) as number[];
    for (const rowid of others) makeRoom(store, rowid, to);
    if (others.length === MESSAGES) return { ...work, cleared: true };
    store.sql('UPDATE synced_ranges SET folder = ? WHERE account_id = ? AND folder = ?').run(to, accountId, from);
    store.sql('UPDATE OR REPLACE folders SET name = ? WHERE account_id = ? AND name = ?').run(to, accountId, from);
    return { kind: 'judge-set-aside', accountId, folder: to };
  },

  'set-aside'(store, { after = [0, 0], ...work }) {
    const [numbering, uid] = after;
    const rows = store
      .sql(`
        SELECT rowid, uidvalidity, uid FROM messages
        WHERE account_id = @accountId AND folder = @folder AND (uidvalidity, uid) > (@numbering, @uid)
        ORDER BY uidvalidity, uid LIMIT ${MESSAGES}`)
      .all({ ...work, numbering, uid }) as { rowid: number; uidvalidity: number; uid: number }[];
    const aside = store.sql(`UPDATE messages SET absent = ${SET_ASIDE} WHERE rowid = ? AND absent = ${HERE}`);
    for (const row of rows) if (row.uidvalidity !== work.uidvalidity) aside.run(row.rowid);
    const last = rows.at(-1);
    if (last && rows.length === MESSAGES) return { ...work, after: [last.uidvalidity, last.uid] };
    store
      .sql(
        'DELETE FROM synced_ranges WHERE account_id = @accountId AND folder = @folder AND uidvalidity <> @uidvalidity',
      )
      .run(work);
    return null;
  },

  'judge-set-aside'(store, work) {
    const rows = store
      .sql(`
        SELECT rowid FROM messages INDEXED BY messages_absent
        WHERE account_id = @accountId AND absent > ${HERE} AND absent = ${SET_ASIDE} AND folder = @folder LIMIT ${MESSAGES}`)
      .pluck()
      .all(work) as number[];
    for (const rowid of rows) judgeMissing(store, rowid);
    return rows.length === MESSAGES ? work : null;
  },

  'count-copies-once'(store, { after = [0, ''] }) {
    const rows = store
      .sql(`
        SELECT account_id, thread_id, messages FROM conversations INDEXED BY conversations_thread
        WHERE (account_id, thread_id) > (?, ?) ORDER BY account_id, thread_id LIMIT ${MESSAGES}`)
      .all(after) as { account_id: number; thread_id: string; messages: number }[];
    const unsettle = store.sql('INSERT INTO unsettled (account_id, thread_id) VALUES (?, ?)');
    for (const each of rows) if (each.messages > 1) unsettle.run(each.account_id, each.thread_id);
    const last = rows.at(-1);
    return last ? { kind: 'count-copies-once', after: [last.account_id, last.thread_id] } : null;
  },

  'drop-messages'(store, work) {
    const these = `account_id = ? AND folder = ? AND (absent > ${HERE} OR uid IN (SELECT value FROM json_each(?)))`;
    const more = dropSome(store, these, [work.accountId, work.folder, JSON.stringify(work.uids)]);
    return more ? work : { kind: 'clear-up' };
  },

  'forget-mailbox'(store, { kind, accountId, dropped = 0, indexed = entriesOfIndex(store) }) {
    const own = 'account_id = ?';
    const work = { kind, accountId, dropped: dropped + MESSAGES, indexed };
    if (dropSome(store, own, [accountId])) {
      // Deleted words are passed over for nothing when the index is joined: a step of that would take seconds.
      const many = work.dropped > Math.max(indexed / 4, SMALL_ROWS);
      return many ? { kind: 'clear-index', begun: false, next: { kind, accountId } } : work;
    }
    unindexWhere(store, own, [work.accountId]);
    for (const table of MAILBOX_TABLES) {
      const gone = store.sql(`DELETE FROM ${table} WHERE ${own} LIMIT ${SMALL_ROWS}`).run(work.accountId);
      if (gone.changes === SMALL_ROWS) return work;
    }
    return { kind: 'clear-up' };
  },

  'find-misread'(store, { after }) {
    const rows = store
      .sql(`
        SELECT rowid, concat_ws(' ', subject, from_addr, to_addrs, cc_addrs, preview, html) AS words
        FROM messages WHERE rowid > ? ORDER BY rowid LIMIT ${MESSAGES}`)
      .all(after) as { rowid: number; words: string }[];
    const mark = store.sql('UPDATE messages SET has_attachment = NULL WHERE rowid = ? AND blob_hash IS NOT NULL');
    for (const { rowid, words } of rows) if (seemsMisread(words)) mark.run(rowid);
    const last = rows.at(-1);
    return last ? { kind: 'find-misread', after: last.rowid } : null;
  },

  'clear-up'(store, { after = '' }) {
    const looked = store
      .sql(`SELECT hash FROM blobs WHERE hash > ? ORDER BY hash LIMIT ${SMALL_ROWS}`)
      .pluck()
      .all(after) as Hash[];
    const last = looked.at(-1);
    if (last === undefined) return { kind: 'clear-index', begun: false };
    const unnamed = store
      .sql(`
        SELECT hash, size FROM blobs WHERE hash > ? AND hash <= ?
        AND NOT EXISTS (SELECT 1 FROM messages WHERE blob_hash = blobs.hash) ORDER BY hash LIMIT ${MESSAGES}`)
      .all(after, last) as { hash: Hash; size: number }[];
    const forget = store.sql('DELETE FROM blobs WHERE hash = ?');
    let bytes = 0;
    for (const [index, { hash, size }] of unnamed.entries()) {
      forget.run(hash);
      bytes += size;
      if (bytes > BYTES || index === MESSAGES - 1) return { kind: 'clear-up', after: hash };
    }
    return { kind: 'clear-up', after: last };
  },

  'clear-index'(store, { kind, begun, next }) {
    // Less than nothing asks for one whole piece, at the end of which no deleted word is left; then it goes on so.
    if (joinIndex(store, begun ? INDEX_PAGES : -INDEX_PAGES)) return { kind, begun: true, ...(next && { next }) };
    if (next) return next;
    if (store.sql('SELECT 1 FROM search_map LIMIT 1').get() === undefined) {
      store.sql("INSERT INTO message_search (message_search) VALUES ('delete-all')").run();
    }
    return { kind: 'clear-log' };
  },

  'refill-lists'(store, { below, left }) {
    const rows = store
      .sql(`
        SELECT rowid, account_id AS accountId, ${THREAD_KEY} AS threadId FROM messages NOT INDEXED
        WHERE rowid < ? ORDER BY rowid DESC LIMIT ${MESSAGES}`)
      .all(below) as { rowid: number; accountId: number; threadId: string }[];
    const note = store.sql('INSERT INTO unsettled (account_id, thread_id) VALUES (?, ?)');
    for (const { accountId, threadId } of rows) note.run(accountId, threadId);
    const last = rows.at(-1);
    return last ? { kind: 'refill-lists', below: last.rowid, left: Math.max(0, left - rows.length) } : null;
  },

  'refill-index': {
    async ahead(store, { below, left }) {
      const rows = store
        .sql(`
          SELECT rowid, account_id AS accountId, folder, uidvalidity, uid, date_utc AS date, subject, from_addr AS sender,
            blob_hash AS hash
          FROM messages NOT INDEXED WHERE rowid < ? ORDER BY rowid DESC LIMIT ${MESSAGES}`)
        .all(below) as Unread[];
      const read: (Unread & IndexedText)[] = [];
      let characters = 0;
      for (const row of rows) {
        const text = await textOf(store, row.hash);
        read.push({ ...row, subject: row.subject ?? '', sender: row.sender ?? '', ...text });
        characters += text.body.length;
        if (characters > CHARACTERS) break;
        await nextTurn();
      }
      const last = read.at(-1);
      // In the order of the index: in any other, each message becomes a piece of its own, and joining them takes seconds.
      read.sort((one, other) => one.accountId - other.accountId || (one.date ?? 0) - (other.date ?? 0));
      return () => {
        for (const message of read) {
          const { hash } = message;
          if (hash === null || getMessage(store, message)?.blob_hash !== hash || isIndexedSo(store, message)) continue;
          indexMessage(store, message);
        }
        // Left until all is done, the pieces would be joined at once within some write, which takes seconds.
        joinIndex(store, INDEX_PAGES);
        return last ? { kind: 'refill-index', below: last.rowid, left: Math.max(0, left - read.length) } : null;
      };
    },
  },

  'clear-log': {
    ahead(store) {
      // Most of it needs no turn.
      store.db.pragma('wal_checkpoint(PASSIVE)');
      store.truncateLog();
      return () => null;
    },
  },
};

interface Unread extends MessageKey {
  rowid: number;
  date: Ms | null;
  subject: string | null;
  sender: string | null;
  hash: Hash | null;
}

/** Empty for a message that cannot be read: its subject and sender are found all the same. */
async function textOf(store: Store, hash: Hash | null): Promise<Pick<IndexedText, 'body' | 'fileNames'>> {
  const raw = hash && store.getBlob(hash);
  const message = raw ? await parseMessage(raw).catch(() => null) : null;
  return message ? { body: message.text, fileNames: fileNames(message) } : { body: '' };
}

/** Joins pieces of the search index, writing about so many pages anew. Answers whether there was anything to join. */
export function joinIndex(store: Store, pages: number): boolean {
  const changes = store.sql('SELECT total_changes()').pluck();
  const before = changes.get() as number;
  store.sql("INSERT INTO message_search (message_search, rank) VALUES ('merge', ?)").run(pages);
  // The request itself counts as one change.
  return (store.sql('SELECT total_changes()').pluck().get() as number) - before > 1;
}

/** Deletes some of the messages that `where` names, with their words in the index. Answers whether there may be more. */
function dropSome(store: Store, where: string, values: Values): boolean {
  const rows = store.sql(`SELECT rowid FROM messages WHERE ${where} LIMIT ${MESSAGES}`).pluck().all(values);
  const these = 'rowid IN (SELECT value FROM json_each(?))';
  const named = [JSON.stringify(rows)];
  const keys = '(account_id, folder, uidvalidity, uid)';
  unindexWhere(store, `${keys} IN (SELECT ${keys.slice(1, -1)} FROM messages WHERE ${these})`, named);
  store.sql(`DELETE FROM messages WHERE ${these}`).run(named);
  return rows.length === MESSAGES;
}

const entriesOfIndex = (store: Store): number => Number(store.sql('SELECT COUNT(*) FROM search_map').pluck().get());

type Values = (string | number)[];

function forgetFetched(store: Store, accountId: number, folder: string): void {
  store.sql('DELETE FROM synced_ranges WHERE account_id = ? AND folder = ?').run(accountId, folder);
  store.sql('DELETE FROM folders WHERE account_id = ? AND name = ?').run(accountId, folder);
}
