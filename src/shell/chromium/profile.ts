import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const BLOCKED = 2;

/** The engine's viewer runs the scripts that a PDF file carries, except where scripts are blocked for its address. */
const SETTINGS = {
  profile: { content_settings: { exceptions: { javascript: { 'file:///*,*': { setting: BLOCKED } } } } },
};

/**
 * Empties the engine's folder, where titles of mail that is long removed would stay. Only the size of the letters that
 * the person has set goes on. No engine may be using the folder.
 */
export function renewProfile(folder: string): void {
  const profile = join(folder, 'Default');
  const preferences = join(profile, 'Preferences');
  const sizes = keptSizes(preferences);
  mkdirSync(folder, { recursive: true });
  for (const name of readdirSync(folder)) discard(join(folder, name));
  mkdirSync(profile, { recursive: true });
  writeFileSync(preferences, JSON.stringify({ ...SETTINGS, partition: { per_host_zoom_levels: sizes } }));
}

function discard(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 10 });
  } catch {
    // The last processes of an engine that ends still write. The next start tries again.
  }
}

function keptSizes(preferences: string): unknown {
  try {
    return JSON.parse(readFileSync(preferences, 'utf8')).partition.per_host_zoom_levels ?? {};
  } catch {
    return {};
  }
}
