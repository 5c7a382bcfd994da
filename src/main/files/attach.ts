import { randomUUID } from 'node:crypto';
import { readFileSync, type Stats, statSync } from 'node:fs';
import { type AttachmentChip, type AttachmentRoom, MAX_FILES } from '../../bridge/operations/drafts.ts';
import type { MailAttachment } from '../../send/compose.ts';

// Holds every file that a composer attaches. A file is read when the message is sent, so the version on disk at that
// moment is the one that goes.

/** What most servers accept, counted as the server receives it. */
export const MAX_ON_THE_WIRE = 25 * 1024 * 1024;
const LONGEST_NAME = 180;
const MEGABYTE = 1024 * 1024;

interface HeldFile {
  /** Null: it came as bytes, from a stored draft or the clipboard. Without these either, it is missing from its draft. */
  path: string | null;
  name: string;
  size: number;
  mime: string | null;
  /** Those of a file with a path are only the draft's copy. */
  bytes: Uint8Array | null;
  /** The file's own time as that copy was made. */
  copiedAt?: number;
}

/** One attachment as a draft stores it. */
export interface StoredCopy {
  filename: string;
  mime: string | null;
  /** Null: it is not kept, but named. */
  bytes: Uint8Array | null;
}

const held = new Map<string, HeldFile>();

function hold(file: HeldFile): AttachmentChip {
  const id = randomUUID();
  held.set(id, file);
  const isMissing = file.path === null && file.bytes === null;
  return { id, name: file.name, size: file.size, ...(isMissing && { isMissing }) };
}

/** What is no file, or has vanished since it was chosen, is left out. */
export function adopt(paths: string[]): AttachmentChip[] {
  return paths.slice(0, MAX_FILES).flatMap((path) => {
    const found = onDisk(path);
    return found ? hold({ path, name: safeName(path), size: found.size, mime: null, bytes: null }) : [];
  });
}

/** Null for what is no file. */
function onDisk(path: string): Stats | null {
  try {
    const found = statSync(path);
    return found.isFile() ? found : null;
  } catch {
    return null;
  }
}

/** Without bytes it holds the place of a file that its draft could not keep. */
export function adoptBytes(file: { filename: string; mime?: string | null; bytes: Uint8Array | null }): AttachmentChip {
  const { filename, mime = null, bytes } = file;
  return hold({ path: null, name: safeName(filename), size: bytes?.length ?? 0, mime, bytes });
}

export const drop = (id: string): boolean => held.delete(id);

/** Whether the files named fit into one message; all that are held when none are named. */
export function room(ids: string[] | null = null): AttachmentRoom {
  const counted = ids ? ids.flatMap((id) => held.get(id) ?? []) : [...held.values()];
  const bytes = counted.reduce((sum, { size }) => sum + size, 0);
  const wire = onTheWire(bytes);
  return { files: counted.length, bytes, wire, limit: MAX_ON_THE_WIRE, over: wire > MAX_ON_THE_WIRE };
}

/**
 * Copies for the draft, each read once, in their order: a file is kept when it still fits into a message beside those
 * before it. What is here only as bytes has no other place and stays.
 */
export function snapshots(ids: string[]): StoredCopy[] {
  let kept = 0;
  const fits = ({ path, size }: HeldFile): boolean => path === null || onTheWire(kept + size) <= MAX_ON_THE_WIRE;
  return ids.flatMap((id, index) => {
    const file = held.get(id);
    if (!file) return [];
    if (index >= MAX_FILES) return [{ filename: file.name, mime: file.mime, bytes: null }];
    if (!file.bytes && fits(file)) copy(file);
    // Read just now, it can have another size.
    const bytes = fits(file) ? file.bytes : null;
    kept += bytes?.length ?? 0;
    return [{ filename: file.name, mime: file.mime, bytes }];
  });
}

function copy(file: HeldFile): void {
  if (file.path === null) return;
  const copiedAt = onDisk(file.path)?.mtimeMs;
  const bytes = readFile(file.path);
  if (bytes) Object.assign(file, { bytes, size: bytes.length, copiedAt });
}

/**
 * Copies the files anew that were changed since their draft was written, or could not be read then. Answers whether there
 * were any. A message that is taken back and sent again would otherwise go with old files, or without them.
 */
export function renewCopies(ids: string[]): boolean {
  if (room(ids).over) return false;
  const changed = ids.flatMap((id) => held.get(id) ?? []).filter(isCopyOutdated);
  changed.forEach(copy);
  return changed.length > 0;
}

function isCopyOutdated({ path, bytes, copiedAt }: HeldFile): boolean {
  if (path === null) return false;
  const found = onDisk(path);
  return found?.mtimeMs !== copiedAt || found?.size !== bytes?.length;
}

/** Null also for a file that is too large to be sent: with it, the store would refuse the words beside it too. */
function readFile(path: string): Buffer | null {
  const found = onDisk(path);
  if (!found || found.size > MAX_ON_THE_WIRE) return null;
  try {
    return readFileSync(path);
  } catch {
    return null;
  }
}

/** The files of one message, in the composer's order, or a refusal that names what the person can act on. */
export function resolve(ids: string[] | null): MailAttachment[] {
  if (!ids) return [];
  if (ids.length > MAX_FILES) throw new Error(`You can attach up to ${MAX_FILES} files at a time.`);
  let total = 0;
  return ids.map((id) => {
    const file = held.get(id);
    if (!file) throw new Error('One of the attachments is no longer available. Please add it again.');
    // A video of some gigabytes is refused before it is read.
    refuseOver(total + ((file.path && onDisk(file.path)?.size) || 0));
    const content = file.path ? readFile(file.path) : file.bytes;
    if (!content) throw new Error(`“${file.name}” could not be read. It may have been moved or deleted.`);
    total += content.length;
    refuseOver(total);
    return { filename: file.name, content };
  });
}

function refuseOver(bytes: number): void {
  const wire = onTheWire(bytes);
  if (wire <= MAX_ON_THE_WIRE) return;
  const [files, encoded] = [bytes, wire].map((size) => (size / MEGABYTE).toFixed(1));
  const limit = Math.round(MAX_ON_THE_WIRE / MEGABYTE);
  throw new Error(
    `Attachments come to ${files} MB, which becomes ${encoded} MB once encoded for email — over the ${limit} MB most servers accept. Try sending fewer, or a link instead.`,
  );
}

/** Base64 in lines of 76 characters, each ended by CRLF. */
export function onTheWire(bytes: number): number {
  const encoded = Math.ceil(bytes / 3) * 4;
  return encoded + 2 * Math.ceil(encoded / 76);
}

/** The last part of a path, fit to stand in a message. */
export function safeName(name: string): string {
  const last = name.replace(/^.*[\\/]/s, '').replace(/[\x00-\x1f\x7f]/g, '');
  return last.replace(/^\.+/, '').trim().slice(0, LONGEST_NAME) || 'attachment-1';
}
