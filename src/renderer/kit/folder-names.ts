import type { FolderPlace, HeldFolder } from '../../bridge/operations/reading.ts';
import { call } from './call.ts';

/** The sign between a folder and those in it, by the path of the folder. */
const signs = new Map<string, string>();

/** From here on the names of these folders are split as their own server does it. */
function learnt<Place extends FolderPlace>(places: Place[]): Place[] {
  for (const { name, delimiter } of places) if (delimiter !== null) signs.set(name, delimiter);
  return places;
}

/** The folders that mail is held from. */
export const heldFolders = async (mailbox: number): Promise<HeldFolder[]> => learnt(await call(vtr.folders(mailbox)));

/** Those that mail can be moved to. */
export const foldersToFileInto = async (mailbox: number): Promise<FolderPlace[]> =>
  learnt(await call(vtr.foldersToFileInto(mailbox)));

function piecesOf(name: string): string[] {
  const sign = signs.get(name);
  return sign === '' ? [name] : name.split(sign ?? /[/.]/).filter(Boolean);
}

/** "INBOX.Archive.2019" is shown as "2019". */
export function folderLabel(name: string): string {
  const last = piecesOf(name).at(-1) ?? name;
  return last === 'INBOX' ? 'Inbox' : last;
}

/** "INBOX.Old.Bills" is shown as "Inbox › Old › Bills", where folders that end alike must be told apart. */
export function folderPath(name: string): string {
  const [first = name, ...others] = piecesOf(name);
  return [first === 'INBOX' ? 'Inbox' : first, ...others].join(' › ');
}

/**
 * The path of a folder under another name, in the folder it lies in. Typed into a name, the server's own sign between
 * folders would put it into another one.
 */
export function renamedPath(path: string, typed: string, delimiter: string): string {
  return `${path.slice(0, path.lastIndexOf(delimiter) + 1)}${nameWithout(delimiter, typed)}`;
}

export function nameWithout(delimiter: string, typed: string): string {
  if (!typed.includes(delimiter)) return typed;
  throw new Error(`A folder's name cannot hold “${delimiter}” on this mail server.`);
}
