import { dirname } from 'node:path';
import { codeOf, Refusal } from './refusal.ts';

type FaultKind = 'full' | 'damaged' | 'forbidden' | 'failing';

/** The store's codes are families: SQLITE_CORRUPT_VTAB is a SQLITE_CORRUPT. The first that fits counts. */
const KINDS: readonly (readonly [codes: RegExp, kind: FaultKind])[] = [
  // The store's shared memory is the first thing that finds no room.
  [/^(?:ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/, 'full'],
  [/^SQLITE_(?:CORRUPT|NOTADB)/, 'damaged'],
  [/^(?:EACCES|EPERM|EROFS|SQLITE_(?:READONLY|CANTOPEN|PERM).*)$/, 'forbidden'],
  [/^(?:EIO|SQLITE_IOERR.*)$/, 'failing'],
];

/** A file that could not be read or written, in words for a person. It stays so until the person does something. */
export class FileFault extends Refusal {}

export function faultKind(failure: unknown): FaultKind | null {
  const code = codeOf(failure);
  const { address }: { address?: unknown } = Object(failure);
  // A firewall refuses a connection with the same code as a folder refuses a file.
  if (code === null || address !== undefined) return null;
  return KINDS.find(([codes]) => codes.test(code))?.[1] ?? null;
}

/**
 * What a person is told when a file cannot be read or written, with what to do next; null for any other failure.
 * `store` is the file that holds the mail: its failures name no file.
 */
export function explainFileFault(failure: unknown, store: string): FileFault | null {
  const { path }: { path?: unknown } = Object(failure);
  const file = typeof path === 'string' ? path : store;
  switch (faultKind(failure)) {
    case 'full':
      return new FileFault(
        'DISK_FULL',
        'This computer is out of disk space. Delete files you no longer need, or empty the bin, then try again.',
      );
    case 'damaged':
      return new FileFault(
        'STORE_DAMAGED',
        `The file that holds your mail is damaged. Close Mail and put back a copy of ${store} from your backup. If you have none, rename the file and start Mail again: it then fetches your mail anew. Keep the renamed file, since your drafts, calendar and contacts may still be in it.`,
      );
    case 'forbidden':
      return new FileFault(
        'NOT_ALLOWED',
        `Mail is not allowed to write there. Choose another folder, or allow it in the properties of ${dirname(file)}.`,
      );
    case 'failing':
      return new FileFault(
        'DISK_FAILING',
        `The disk could not be read or written. If ${file} is on a drive that can be unplugged, check that it is connected. Otherwise the disk may be failing: make a backup soon.`,
      );
    default:
      return null;
  }
}
