import { randomUUID } from 'node:crypto';
import { chmod, open, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { codeOf } from '@veltrane/desktop-core';

export interface WriteOptions {
  /** Its content comes from a stranger: on Windows it is then opened with care. */
  downloaded?: boolean;
}

/**
 * Writes a file that a person asked for, and answers its size. The whole of it goes to a name of its own first, so that
 * a full disk, or a failure half-way, leaves what stood at the target as it was. No other code writes such files.
 */
export async function writeWhole(
  target: string,
  content: Uint8Array | string | Iterable<Uint8Array>,
  { downloaded = false }: WriteOptions = {},
): Promise<number> {
  // A link stays one: the file that it leads to is written.
  const place = await realpath(target).catch(() => target);
  const part = join(dirname(place), `.${randomUUID()}.part`);
  try {
    await writeFile(part, content, { flag: 'wx', flush: true });
    const before = await stat(place).catch(() => null);
    // Memory sticks know no rights of single files.
    if (before) await chmod(part, before.mode).catch(() => {});
    if (downloaded) await markAsDownload(part);
    await rename(part, place);
  } catch (failure) {
    await rm(part, { force: true }).catch(() => {});
    throw failure;
  }
  return (await stat(place)).size;
}

/** Writes into a folder beside what is there: as "scan.pdf", else "scan (2).pdf", and so on. */
export async function writeBeside(
  folder: string,
  filename: string,
  content: Uint8Array,
  options?: WriteOptions,
): Promise<void> {
  const { name, ext } = parse(filename);
  for (let number = 1; ; number++) {
    const target = join(folder, number === 1 ? filename : `${name} (${number})${ext}`);
    if (!(await reserve(target))) continue;
    try {
      await writeWhole(target, content, options);
      return;
    } catch (failure) {
      await rm(target, { force: true });
      throw failure;
    }
  }
}

/** Takes a name by an empty file, so that nobody can take it in between. False when it is taken. */
async function reserve(target: string): Promise<boolean> {
  try {
    await (await open(target, 'wx')).close();
    return true;
  } catch (failure) {
    if (codeOf(failure) === 'EEXIST') return false;
    throw failure;
  }
}

/** Windows keeps the mark beside the file's content, and loses it only with the file. Other file systems have none. */
export async function markAsDownload(file: string, platform: string = process.platform): Promise<void> {
  if (platform !== 'win32') return;
  await writeFile(`${file}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n').catch(() => {});
}
