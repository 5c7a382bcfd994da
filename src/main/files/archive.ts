import { readFileSync, statSync } from 'node:fs';
import { type MessageKey, mboxEntry, parseMbox, type Store } from '@veltrane/desktop-core';
import type { FolderExport, MessageExport } from '../../bridge/operations/files.ts';
import { withoutTricks } from '../mailbox/file-kinds.ts';
import { writeWhole } from './write-whole.ts';

/** The whole file is held in memory while its messages are appended one by one. */
export const MAX_IMPORT_BYTES = 200 * 1024 * 1024;
const LONGEST_STEM = 80;
/** How far into a file its first header may stand. */
const HEADER_WINDOW = 4000;

export type { FolderExport, MessageExport };

export interface ImportedMessage {
  /** One character is one byte, whatever the message's charset. */
  raw: string;
  envelopeFrom: string;
}

/** Writes exactly the bytes that the server sent. */
export async function exportOne(store: Store, message: MessageKey, target: string): Promise<MessageExport> {
  const hash = store.getMessage(message)?.blob_hash;
  if (!hash) throw new Error('That message is not stored on this computer in full.');
  const raw = soundBlob(store, hash);
  if (!raw) throw new Error('That message failed its integrity check, so it was not exported.');
  return { written: target, bytes: await writeWhole(target, raw) };
}

const soundBlob = (store: Store, hash: string): Buffer | null =>
  store.verifyBlob(hash).ok ? store.getBlob(hash) : null;

interface FolderRow {
  blob_hash: string | null;
  from_addr: string | null;
  date_utc: number | null;
}

let lastExport: Promise<unknown> = Promise.resolve();

/** Writes a folder as one mbox file, oldest message first. Two exports run one after the other: they may share a file. */
export function exportFolder(
  store: Store,
  folder: { accountId: number; folder: string },
  target: string,
): Promise<FolderExport> {
  const exported = lastExport.then(() => writeFolder(store, folder, target));
  lastExport = exported.catch(() => {});
  return exported;
}

async function writeFolder(
  store: Store,
  { accountId, folder }: { accountId: number; folder: string },
  target: string,
): Promise<FolderExport> {
  const rows = store
    .sql('SELECT blob_hash, from_addr, date_utc FROM messages WHERE account_id = ? AND folder = ? ORDER BY date_utc')
    .all(accountId, folder) as FolderRow[];
  const counts = { exported: 0, total: rows.length, missing: 0, corrupt: 0 };
  // One message at a time: a folder can be larger than the memory.
  const bytes = await writeWhole(target, entries(store, rows, counts));
  return { written: target, ...counts, bytes };
}

function* entries(
  store: Store,
  rows: FolderRow[],
  counts: Pick<FolderExport, 'exported' | 'missing' | 'corrupt'>,
): Generator<Buffer> {
  for (const { blob_hash, from_addr, date_utc } of rows) {
    const raw = blob_hash && soundBlob(store, blob_hash);
    if (raw) {
      counts.exported++;
      yield mboxEntry({ raw, from: from_addr ?? '', date: date_utc ?? 0 });
    } else if (blob_hash) counts.corrupt++;
    else counts.missing++;
  }
}

/** Reads the messages of a picked file. What it holds decides, never its name. */
export function read(file: string): ImportedMessage[] {
  const { size } = statSync(file);
  if (size > MAX_IMPORT_BYTES) {
    const megabytes = Math.round(size / 1024 / 1024);
    throw new Error(
      `That file is ${megabytes} MB, which is more than this can take in one go. Split it, or import a folder at a time.`,
    );
  }
  const text = readFileSync(file, 'latin1');
  const messages = parseMbox(text);
  if (messages.length > 0) return messages;
  // Taken for one message, a mail archive in an unknown spelling would hide all but its first.
  const isArchive = /^(?:\r?\n)*From /.test(text);
  if (isArchive || !/^[A-Za-z-]+:[ \t\r\n]/m.test(text.slice(0, HEADER_WINDOW))) {
    throw new Error('That file does not look like saved mail.');
  }
  return [{ raw: text.replace(/\r?\n/g, '\r\n'), envelopeFrom: '' }];
}

/** A name that every file system takes. */
export function safeStem(text: string): string {
  const stem = text
    .slice(0, LONGEST_STEM)
    .replace(/[\\/:*?"<>|\x00-\x1f]/g, '-')
    .replace(/\s+/g, ' ');
  return withoutTricks(stem) || 'mail';
}

export function suggestName(text: string, kind: 'mbox' | 'eml'): string {
  if (kind === 'eml') return `${safeStem(text)}.eml`;
  return `${safeStem(text)} ${new Date().toISOString().slice(0, 10)}.mbox`;
}
