import type { ListResponse } from 'imapflow';
import { type FolderUse, folderUsedAs } from '../folder-names.ts';
import { refused } from '../refusals.ts';
import type { Connection, Wording } from './connection.ts';

export interface ListedFolder {
  /** The whole path on the server. */
  name: string;
  /** The mark the server gave the folder, such as "\Sent". */
  specialUse: string | null;
}

export interface ServerFolder extends ListedFolder {
  label: string;
  delimiter: string;
  /** False for a folder that only holds other folders. */
  selectable: boolean;
  /** False only when the server says so. */
  subscribed: boolean;
}

/** The marks of RFC 6154 and RFC 8457. */
const SPECIAL_USE = /^\\(?:all|archive|drafts|flagged|important|junk|sent|trash)$/i;

const UNREADABLE: Wording = ['LIST_FAILED', 'Could not read the list of mail folders from the server.'];

export async function listFolders(connection: Connection): Promise<ListedFolder[]> {
  let listed = await connection.ask(UNREADABLE, (library) => library.list({ listOnly: true }));
  // A server may give its marks only when asked for them.
  if (!listed.some(markOf)) listed = await listFully(connection, listed);
  return listed.filter(isSelectable).map((folder) => ({ name: folder.path, specialUse: markOf(folder) }));
}

export async function listAllFolders(connection: Connection): Promise<ServerFolder[]> {
  const listed = await connection.ask(UNREADABLE, (library) => library.list({ listOnly: true }));
  return (await listFully(connection, listed)).map((folder) => ({
    name: folder.path,
    label: folder.name || folder.path,
    delimiter: folder.delimiter || '/',
    specialUse: markOf(folder),
    selectable: isSelectable(folder),
    subscribed: folder.subscribed !== false,
  }));
}

/** With marks and subscriptions. The library then sorts the folders its own way: the order of `listed` comes back. */
async function listFully(connection: Connection, listed: ListResponse[]): Promise<ListResponse[]> {
  const place = new Map(listed.map((folder, index) => [folder.path, index]));
  const placeOf = (folder: ListResponse) => place.get(folder.path) ?? listed.length;
  const folders = await connection.ask(UNREADABLE, (library) => library.list());
  return folders.sort((a, b) => placeOf(a) - placeOf(b));
}

const isSelectable = (folder: ListResponse): boolean => !folder.flags.has('\\Noselect');
const markOf = (folder: ListResponse): string | null =>
  [...folder.flags].find((flag) => SPECIAL_USE.test(flag)) ?? null;

export async function findFolder(connection: Connection, use: FolderUse): Promise<string | null> {
  return folderUsedAs(use, await listFolders(connection))?.name ?? null;
}

/** Where copies of sent mail are filed. Many servers make the folder only when somebody asks for it. */
export async function findOrCreateSent(connection: Connection): Promise<{ folder: string; created: boolean }> {
  const found = await findFolder(connection, 'sent');
  if (found !== null) return { folder: found, created: false };
  const failed: Wording = ['CREATE_FAILED', 'Your mail server has no Sent folder and would not create one.'];
  // The library puts it among the person's own folders (RFC 2342).
  const { path } = await connection.demand(failed, failed, (library) => library.mailboxCreate('Sent'));
  return { folder: path, created: true };
}

export async function createFolder(connection: Connection, path: string): Promise<true> {
  const failed: Wording = [
    'CREATE_FAILED',
    `Your mail server would not create a folder called ${path}. It may already exist, or the name may not be allowed.`,
  ];
  const { created } = await connection.demand(failed, failed, (library) => library.mailboxCreate(path));
  if (!created) throw refused(...failed);
  return true;
}

export async function renameFolder(connection: Connection, from: string, to: string): Promise<true> {
  const failed: Wording = ['RENAME_FAILED', `Your mail server would not rename ${from}.`];
  await connection.demand(failed, failed, (library) => library.mailboxRename(from, to));
  return true;
}

export async function folderStatus(connection: Connection, folder: string): Promise<{ messages: number }> {
  const failed: Wording = [
    'STATUS_FAILED',
    `Could not ask your mail server what is in "${folder}", so nothing was changed.`,
  ];
  const { messages } = await connection.demand(failed, failed, (library) => library.status(folder, { messages: true }));
  // Folders that count nothing are deleted: a count that is missing must not pass for zero.
  if (messages === undefined) throw refused(...failed);
  return { messages };
}

export async function deleteFolder(connection: Connection, folder: string): Promise<true> {
  const failed: Wording = [
    'DELETE_FAILED',
    `Your mail server would not delete ${folder}. Some folders — the inbox, and often Sent and Trash — cannot be removed.`,
  ];
  await connection.demand(failed, failed, (library) => library.mailboxDelete(folder));
  return true;
}
