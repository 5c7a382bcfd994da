import { win32 } from 'node:path';
import type { app } from '../../shell/index.ts';
import { PRODUCT } from '../name.ts';
import { type RegistryAnswer, reg } from './registry.ts';

// On Windows only the person can make a program the one for email links, in the system's own settings. The installer
// lists this one there; what is left to do here is to ask, and to open that page.

const PROBE = 'mailto:someone@example.org';

/** The system's page of default programs, opened at this one. */
export const SETTINGS_PAGE = `ms-settings:defaultapps?registeredAppMachine=${encodeURIComponent(PRODUCT)}`;

/** What the registry tool writes about one value: its data, "" for none, null when there is no such value. */
export function readValue(output: string): string | null {
  // A value's name may hold spaces, so the line is split at the word for its type.
  const found = /^[ \t]*\S.*?\s+REG_[A-Z_]+(?:[ \t]+(.*?))?[ \t\r]*$/m.exec(output);
  return found && (found[1] ?? '');
}

/** Whether the installer has listed this program, so that the system's page has something to offer. */
export async function registered(
  ask: (args: readonly string[]) => Promise<RegistryAnswer> = reg,
  roots: readonly string[] = ['HKLM\\Software', 'HKCU\\Software'],
): Promise<boolean> {
  for (const root of roots) {
    const { ok, out } = await ask(['query', `${root}\\RegisteredApplications`, '/v', PRODUCT]);
    if (ok && readValue(out)) return true;
  }
  return false;
}

export const samePath = (one: string, other: string): boolean =>
  one !== '' && other !== '' && win32.normalize(one).toLowerCase() === win32.normalize(other).toLowerCase();

/** Whether email links open here, as the system would answer a click. Null when it cannot be asked. */
export async function isDefault(
  shellApp: Partial<Pick<typeof app, 'getApplicationInfoForProtocol'>>,
  execPath: string,
): Promise<boolean | null> {
  if (!shellApp.getApplicationInfoForProtocol) return null;
  try {
    const { path } = await shellApp.getApplicationInfoForProtocol(PROBE);
    return samePath(path, execPath);
  } catch {
    return null;
  }
}

export interface Facts {
  platform: string;
  /** An installed copy, not one run from its sources. */
  packaged: boolean;
  registered: boolean;
  isDefault: boolean | null;
  /** What the person answered before. */
  said: string;
  hasMailbox: boolean;
  /** A check run is no person. */
  checklist: boolean;
}

/** Not knowing is never a reason to ask. */
export const shouldAsk = (facts: Facts): boolean =>
  facts.platform === 'win32' &&
  !facts.checklist &&
  facts.packaged &&
  facts.registered &&
  facts.hasMailbox &&
  facts.isDefault === false &&
  facts.said !== 'no';
