import { readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { codeOf, type UpdateManifest, verifyManifest, verifyPayload } from '@veltrane/desktop-core';
import { remove } from '../files/remove.ts';
import { frame } from '../frame.ts';
import { CHECKING } from '../switches.ts';
import { DOWNLOAD_PREFIX, type ReadyInstaller, type Updater } from './check.ts';

// A version goes in by itself only as the program opens or closes, when nobody is halfway through an email. Between two
// runs its installer waits on disk, where anybody could have changed it.

/** Whether found versions go in by themselves. Never set means yes. */
export const PREF = 'update_auto';
/** The version for which Windows' question was answered No. It is never put in by itself again. */
export const DECLINED_PREF = 'update_declined';
export const PENDING_FILE = 'pending-update.json';

export const isOn = (stored: string | null): boolean => (stored ?? '').trim().toLowerCase() !== 'off';

export interface UpdateMoment {
  on: boolean;
  platform: string;
  /** A check run is going on: nothing may be installed under it. */
  behind: boolean;
  sessionEnding: boolean;
  declined: string;
  version: string | null;
  installing: boolean;
}

/** The first reason why a version may not go in by itself now, or null. */
export function holdBack(moment: UpdateMoment): string | null {
  if (!moment.on) return 'switched off';
  if (moment.platform !== 'win32') return 'not Windows';
  if (moment.behind) return 'a check behind the screen';
  if (moment.sessionEnding) return 'Windows is shutting down';
  if (moment.installing) return 'already installing';
  if (!moment.version) return 'nothing ready';
  if (moment.declined === moment.version) return 'Windows was refused for this version';
  return null;
}

export const autoOn = (): boolean => isOn(frame.mailbox?.pref(PREF) ?? null);

export const declinedVersion = (): string => frame.mailbox?.pref(DECLINED_PREF) ?? '';

/** Null when this version may go in by itself now, else why not. */
export const holdBackNow = (version: string | null, platform: string): string | null =>
  holdBack({
    on: autoOn(),
    platform,
    behind: CHECKING,
    sessionEnding: frame.state.sessionEnding,
    declined: declinedVersion(),
    version,
    installing: frame.installerStarted,
  });

/** As it was read, and not believed. */
interface PendingUpdate {
  version?: unknown;
  file?: unknown;
  manifest?: unknown;
}

/** Notes an installer for the next start. */
export function remember(folder: string, { version, file }: ReadyInstaller, manifest: UpdateManifest): void {
  writeFileSync(join(folder, PENDING_FILE), JSON.stringify({ version, file, manifest }));
}

export function waiting(folder: string): PendingUpdate | null {
  try {
    const kept: unknown = JSON.parse(readFileSync(join(folder, PENDING_FILE), 'utf8'));
    return typeof kept === 'object' && !Array.isArray(kept) ? kept : null;
  } catch {
    return null;
  }
}

/** Where it cannot be removed, the next start tries again, and verifies it again. */
export const forget = (folder: string): boolean => remove(join(folder, PENDING_FILE));

export type TrustAnswer = { ok: true; file: string; folder: string; version: string } | { ok: false; why: string };

/**
 * Verifies what waits as though it had just arrived. A version that has gone in since is refused here too: it is no
 * newer than the running one.
 */
export function stillTrusted(
  held: PendingUpdate,
  {
    publicKey,
    currentVersion,
    platform,
    tempDir,
  }: Pick<Updater, 'publicKey' | 'currentVersion' | 'platform' | 'tempDir'>,
): TrustAnswer {
  if (!held.manifest || typeof held.file !== 'string') return { ok: false, why: 'NOTHING' };
  const file = resolve(held.file);
  const folder = dirname(file);
  const isOurs = asNamed(dirname(folder)) === asNamed(resolve(tempDir)) && basename(folder).startsWith(DOWNLOAD_PREFIX);
  if (!isOurs) return { ok: false, why: 'ELSEWHERE' };
  try {
    const manifest = verifyManifest(held.manifest, publicKey, currentVersion);
    if (manifest.platform !== platform) return { ok: false, why: 'WRONG_PLATFORM' };
    verifyPayload(readFileSync(file), manifest);
    return { ok: true, file, folder, version: manifest.version };
  } catch (failure) {
    return { ok: false, why: codeOf(failure) ?? String(failure) };
  }
}

/** Windows knows no difference between capitals and small letters. */
const asNamed = (path: string): string => (process.platform === 'win32' ? path.toLowerCase() : path);
