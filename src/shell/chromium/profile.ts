import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const BLOCKED = 2;

/** The engine's viewer runs the scripts that a PDF file carries, except where scripts are blocked for its address. */
const PREFERENCES = {
  profile: { content_settings: { exceptions: { javascript: { 'file:///*,*': { setting: BLOCKED } } } } },
};

/** The engine takes up these preferences at its first start in a folder, and keeps them with its own. */
export function prepareProfile(folder: string): void {
  const profile = join(folder, 'Default');
  const file = join(profile, 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(profile, { recursive: true });
  writeFileSync(file, JSON.stringify(PREFERENCES));
}
