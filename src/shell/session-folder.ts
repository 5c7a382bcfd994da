import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app } from './index.ts';

/** The key that passwords are sealed with, the size of the letters, and the words that the person has taught. */
const KEPT = new Set(['Local State', 'Preferences', 'Custom Dictionary.txt', 'Dictionaries']);

/**
 * Gives Electron's engine a folder of its own, emptied of what its last run left there: titles and pictures of mail
 * that may be long removed. For the one copy that runs, before it is ready. The stand-in does the same by itself.
 */
export function emptySessionFolder(): void {
  if (!process.versions.electron) return;
  const folder = join(app.getPath('userData'), 'engine');
  const crashes = join(folder, 'crashes');
  mkdirSync(folder, { recursive: true });
  for (const name of readdirSync(folder)) {
    if (!KEPT.has(name)) discard(join(folder, name));
  }
  mkdirSync(crashes, { recursive: true });
  app.setPath('sessionData', folder);
  app.setPath('crashDumps', crashes);
}

function discard(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {
    // Something still reads it. The next start tries again.
  }
}
