import { lstatSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { remove } from '../files/remove.ts';

// The pages on show are copies of mail. They lie in the system's temporary folder, and only while their window is open.

export const PREFIX = 'vtr-mail-print-';

/** Another running copy of the program may have a younger folder open. */
export const SWEEP_AFTER_MS = 10 * 60 * 1000;

const inUse = new Set<string>();

/** Writes each file into one new folder that only this person can read. */
export function writeFolder(files: { name: string; bytes: Uint8Array }[]): string {
  const folder = mkdtempSync(join(tmpdir(), PREFIX));
  inUse.add(folder);
  try {
    for (const { name, bytes } of files) writeFileSync(join(folder, name), bytes, { flag: 'wx' });
  } catch (failure) {
    removeFolder(folder);
    throw failure;
  }
  return folder;
}

/** What cannot be removed now, a later start removes. */
export function removeFolder(folder: string): void {
  inUse.delete(folder);
  remove(folder);
}

/** At quit, when nobody waits any more for windows to let go of their files. */
export function discardOpen(): void {
  for (const folder of inUse) removeFolder(folder);
}

/** Removes what a crashed run left. Answers how many folders it was. */
export function sweep(temporary = tmpdir(), now = Date.now()): number {
  return namesIn(temporary)
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => join(temporary, name))
    .filter((path) => !inUse.has(path) && isLeftBehind(path, now) && remove(path)).length;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function isLeftBehind(path: string, now: number): boolean {
  // Links are not followed: one of that name could lead anywhere.
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isDirectory() === true && now - found.mtimeMs >= SWEEP_AFTER_MS;
}
