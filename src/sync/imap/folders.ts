import type { ListResponse } from 'imapflow';
import { folderFor, folderUse, type JudgedFolder } from '../folder-names.ts';
import { refused } from '../refusals.ts';
import type { Connection, Wording } from './connection.ts';

export interface ServerFolder extends Omit<JudgedFolder, 'use'> {
  label: string;
  /** False for a folder that only holds other folders. */
  selectable: boolean;
  /** False only when the server says so. */
  subscribed: boolean;
}

/** The marks of RFC 6154 and RFC 8457. */
const SPECIAL_USE = /^\\(?:all|archive|drafts|flagged|important|junk|sent|trash)$/i;

const UNREADABLE: Wording = ['LIST_FAILED', 'Could not read the list of mail folders from the server.'];

export interface Listing {
  /** The folders that hold mail, in the server's order. */
  folders: JudgedFolder[];
  /** Nothing was left out: a folder that is not among them does not hold any. */
  whole: boolean;
}

export async function listing(connection: Connection): Promise<Listing> {
  const { complaints } = connection;
  let listed = await connection.ask(UNREADABLE, (library) => library.list({ listOnly: true }));
  // A server may give its marks only when asked for them.
  if (!listed.some(markOf)) listed = await listFully(connection, listed);
  const folders = listed.filter(isSelectable).map((folder) => {
    const [name, specialUse] = [folder.path, markOf(folder)];
    const use = folderUse(name, specialUse, connection.namespaces);
    return { name, specialUse, use, delimiter: folder.delimiter ?? '' };
  });
  return { folders, whole: connection.complaints === complaints && folders.some(({ name }) => name === 'INBOX') };
}

export const listFolders = async (connection: Connection): Promise<JudgedFolder[]> =>
  (await listing(connection)).folders;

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

/**
 * With marks and subscriptions. Nothing else of that answer counts: where a folder is not subscribed and one inside it is,
 * the list of subscriptions says that it holds no mail (RFC 3501, section 6.3.9).
 */
async function listFully(connection: Connection, listed: ListResponse[]): Promise<ListResponse[]> {
  const answer = await connection.ask(UNREADABLE, (library) => library.list());
  const told = new Map(answer.map((folder) => [folder.path, folder]));
  return listed.map((folder) => {
    const mark = markOf(told.get(folder.path) ?? folder);
    const flags = mark === null ? folder.flags : new Set([...folder.flags, mark]);
    return { ...folder, flags, subscribed: told.get(folder.path)?.subscribed ?? folder.subscribed };
  });
}

const isSelectable = (folder: ListResponse): boolean => !folder.flags.has('\\Noselect');
const markOf = (folder: ListResponse): string | null =>
  [...folder.flags].find((flag) => SPECIAL_USE.test(flag)) ?? null;

export async function findFolder(connection: Connection, use: Parameters<typeof folderFor>[0]): Promise<string | null> {
  return folderFor(use, await listFolders(connection));
}

/** Where copies of sent mail are filed. Many servers make the folder only when somebody asks for it. */
export async function findOrCreateSent(connection: Connection): Promise<{ folder: string; created: boolean }> {
  const found = await findFolder(connection, 'sent');
  return found === null
    ? { folder: await createFolder(connection, 'Sent'), created: true }
    : { folder: found, created: false };
}

export async function createFolder(connection: Connection, name: string): Promise<string> {
  await connection.connect();
  const path = connection.ownPath(name);
  const failed: Wording = [
    'CREATE_FAILED',
    `Your mail server would not create a folder called ${path}. It may already exist, or the name may not be allowed.`,
  ];
  const { created } = await connection.demand(failed, failed, (library) => library.mailboxCreate(path));
  if (!created) throw refused(...failed);
  return path;
}

export async function renameFolder(connection: Connection, from: string, name: string): Promise<string> {
  await connection.leaveFolder();
  const to = connection.ownPath(name);
  const failed: Wording = ['RENAME_FAILED', `Your mail server would not rename ${from}.`];
  await connection.demand(failed, failed, (library) => library.mailboxRename(from, to));
  return to;
}

export async function folderStatus(connection: Connection, folder: string): Promise<{ messages: number }> {
  const failed: Wording = [
    'STATUS_FAILED',
    `Could not ask your mail server what is in "${folder}", so nothing was changed.`,
  ];
  await connection.leaveFolder();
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
  await connection.leaveFolder();
  await connection.demand(failed, failed, (library) => library.mailboxDelete(folder));
  return true;
}
