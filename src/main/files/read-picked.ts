import { readFile } from 'node:fs/promises';
import { codeOf, Refusal } from '@veltrane/desktop-core';
import { tagged } from '../log.ts';

/** Reads a file that a person picked. It can be gone by then, be somebody else's, or lie on a disk that was taken out. */
export async function readPicked(path: string): Promise<Buffer> {
  try {
    return await readFile(path);
  } catch (failure) {
    tagged('files')('a picked file could not be read:', codeOf(failure));
    throw new Refusal('NOT_READ', 'That file could not be read.');
  }
}
