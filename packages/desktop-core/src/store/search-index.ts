import type { MessageKey, Ms } from '../records.ts';
import { accountRow } from './accounts.ts';
import type { Store } from './index.ts';

/*
 * An entry's number in the index tells its mailbox and its date: the mailbox in the upper bits, then the second, then
 * a place within that second. The index answers in the order of its numbers, so the newest hits of a mailbox come
 * first and the rest of a common word is never read.
 */
const PER_SECOND = 1024;
const LAST_SECOND = 2 ** 32 - 1;
const PER_MAILBOX = 2 ** 42;
/** Numbers stay exact below 2^53, so two mailboxes this far apart share a range; a search checks the mailbox too. */
const MAILBOX_RANGES = 2048;

/** Reading a text into the index takes about 50 ms a million characters, and nothing else happens meanwhile. */
const LONGEST = 500_000;

/** The mailbox's entries, as a range without its end. The index passes over limits that are not bound as integers. */
export function entriesOf(accountId: number): [bigint, bigint] {
  const start = firstEntry(accountId, 0);
  return [BigInt(start), BigInt(start + PER_MAILBOX)];
}

function firstEntry(accountId: number, date: Ms): number {
  const second = Math.min(Math.max(Math.floor(date / 1000), 0), LAST_SECOND);
  return (accountId % MAILBOX_RANGES) * PER_MAILBOX + second * PER_SECOND;
}

export interface IndexedText {
  subject: string;
  sender: string;
  body: string;
  fileNames?: string[];
}

export function indexMessage(store: Store, m: MessageKey & IndexedText): void {
  if (!accountRow(store, m.accountId)) return;
  store.atomic(() => {
    unindexMessage(store, m);
    const date = store
      .sql('SELECT date_utc FROM messages WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?')
      .pluck()
      .get(m.accountId, m.folder, m.uidvalidity, m.uid) as Ms | null | undefined;
    const id = freeEntry(store, firstEntry(m.accountId, date ?? 0));
    store
      .sql('INSERT INTO search_map (id, account_id, folder, uidvalidity, uid) VALUES (?, ?, ?, ?, ?)')
      .run(id, m.accountId, m.folder, m.uidvalidity, m.uid);
    // Not with the body, in which `body:` looks.
    const titles = [m.subject, ...(m.fileNames ?? [])].join('\n');
    store
      .sql('INSERT INTO message_search (rowid, subject, sender, body) VALUES (?, ?, ?, ?)')
      .run(id, ...[titles, m.sender, m.body].map(beginning));
  });
}

/** Whether it has an entry that would become the same again: most texts are read into the index as they stand. */
export function isIndexedSo(
  store: Store,
  { subject, sender, body, fileNames = [], ...m }: MessageKey & IndexedText,
): boolean {
  const entry = store.sql(
    'SELECT 1 FROM search_map WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?',
  );
  return (
    fileNames.length === 0 &&
    entry.get(m.accountId, m.folder, m.uidvalidity, m.uid) !== undefined &&
    [subject, sender, body].every(isSearchable)
  );
}

function beginning(text: string): string {
  return searchable(text.slice(0, LONGEST)).slice(0, LONGEST);
}

function freeEntry(store: Store, from: number): bigint {
  const last = store.sql('SELECT MAX(id) FROM search_map WHERE id >= ? AND id < ?').pluck();
  let start = from;
  for (;;) {
    const taken = last.get(start, start + PER_SECOND) as number | null;
    if (taken === null) return BigInt(start);
    if (taken + 1 < start + PER_SECOND) return BigInt(taken + 1);
    start += PER_SECOND;
  }
}

/** Takes the text out of the index together with its entry, whether or not the message is still there. */
export function unindexMessage(store: Store, key: MessageKey): void {
  store.atomic(() => {
    const id = store
      .sql('DELETE FROM search_map WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ? RETURNING id')
      .pluck()
      .get(key.accountId, key.folder, key.uidvalidity, key.uid);
    if (id !== undefined) store.sql('DELETE FROM message_search WHERE rowid = ?').run(id);
  });
}

/** Takes out many at once, in the order of the index: in any other it costs thirty times as much. */
export function unindexWhere(store: Store, where: string, values: (string | number)[]): void {
  const ids = store
    .sql(`DELETE FROM search_map WHERE ${where} RETURNING id`)
    .pluck()
    .all(...values) as number[];
  const forget = store.sql('DELETE FROM message_search WHERE rowid = ?');
  for (const id of ids.sort((one, other) => one - other)) forget.run(id);
}

const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script_Extensions=Katakana}]|[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]\p{M}*/gu;
const MARK = /[[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]&&\p{M}]/gv;

/**
 * These scripts put no space between words: each character is a word of its own, a word of theirs a phrase. The index
 * passes over the vowels and tones round a letter, but takes letters for private use as they are.
 */
export function searchable(text: string): string {
  return text.normalize('NFC').replace(UNSPACED, ' $& ').replace(MARK, privateLetter);
}

/** The marks of these scripts all differ in their last three digits. */
const privateLetter = (mark: string): string => String.fromCharCode(0xe000 + (mark.charCodeAt(0) & 0xfff));

const isSearchable = (text: string): boolean => text.search(UNSPACED) < 0 && text.normalize('NFC') === text;
