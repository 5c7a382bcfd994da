import { existsSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { messageOf } from '../refusal.ts';

/** Beside the file, so that it goes with the folder. Without it, a file that is not there is a first start. */
const markOf = (path: string): string => `${path}.note`;

/** From now on the file is missed when it is gone. */
export function missWhenGone(path: string): void {
  if (existsSync(markOf(path))) return;
  const name = basename(path);
  const says = `${name} holds your mail, drafts, calendar and contacts. While Mail is open, ${name}-wal holds the newest of them: copy both together, or close Mail first.\n`;
  try {
    writeFileSync(markOf(path), says);
  } catch (failure) {
    // The next start tries again.
    console.error('[store] could not leave a note beside the file:', messageOf(failure));
  }
}

/**
 * For a store that is about to be opened. Null: its file is there, or never was. Else the file is empty or gone, and
 * `kept` names what was left: its log, which holds the newest drafts. SQLite would delete that, so it is moved aside.
 */
export function findRemains(path: string, now = new Date()): { kept: string | null } | null {
  if (sizeOf(path) > 0) return null;
  const log = `${path}-wal`;
  if (sizeOf(log) === 0) return existsSync(markOf(path)) ? { kept: null } : null;
  const date = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const kept = log.replace(/(\.[^./\\]*)$/, ` ${date.replace('T', ' ').replaceAll(':', '.')}$1`);
  renameSync(log, kept);
  return { kept };
}

const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
