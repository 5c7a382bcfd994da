import { rmSync } from 'node:fs';

/** Removes a file, or a folder with all that is in it. False while something there is in use: a later start tries again. */
export function remove(path: string): boolean {
  try {
    rmSync(path, { recursive: true, force: true });
    return true;
  } catch {
    return false;
  }
}
