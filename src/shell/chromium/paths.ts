import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

/** Named by `app.setName`; the data folder follows the name unless somebody moves it. */
export const program = { name: 'Electron' };

const moved = new Map<string, string>();

/** Ask when the path is needed, never earlier: check runs move the data folder. */
export function getPath(name: string): string {
  const place = moved.get(name);
  if (place) return place;
  if (name === 'userData') return join(settingsFolder(), program.name);
  if (name === 'documents') return documentsFolder();
  if (name === 'temp') return tmpdir();
  throw new Error(`Failed to get '${name}' path`);
}

export function setPath(name: string, folder: string): void {
  moved.set(name, resolve(folder));
}

/** Where the person's programs keep their settings. */
export const settingsFolder = (): string => process.env.XDG_CONFIG_HOME || join(homedir(), '.config');

/** Where the desktop keeps documents, under the name it has in the person's language. */
function documentsFolder(): string {
  try {
    const names = readFileSync(join(settingsFolder(), 'user-dirs.dirs'), 'utf8');
    const folder = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(names)?.[1];
    if (folder) return folder.replace(/^\$HOME/, homedir());
  } catch {
    // No such file: the desktop never named its folders.
  }
  return join(homedir(), 'Documents');
}
