import {
  listOf,
  type MessageRef,
  messageRef,
  number,
  numberOrNull,
  type ShapesOf,
  text,
  unlessFalse,
} from './shapes.ts';

/** How many messages, and whether the server took it. */
export interface FlagsChanged {
  changed: number;
  server?: boolean;
}

/** The fields beside `moved` are missing when the conversation has no message here. */
export interface Junked {
  moved: number;
  junk?: string;
  sender?: string | null;
  /** A rule for this sender was added. */
  remembered?: boolean;
}

export interface NotJunked {
  moved: number;
  sender?: string | null;
  /** The rule for this sender was removed. */
  forgotten?: boolean;
}

export interface ListLeft {
  ok: boolean;
  /** Of the sender's answer; 0 when nothing was asked or nobody answered. */
  status: number;
  why?: 'missing' | 'not-one-click' | 'unsafe' | 'network';
  /** Where the request went. */
  host?: string | null;
}

/** A folder as the mail server has it. */
export interface ListedFolder {
  /** The whole path. */
  name: string;
  label: string;
  delimiter: string;
  specialUse: string | null;
  /** False for a folder that only holds other folders. */
  selectable: boolean;
  subscribed: boolean;
  /** Messages held here. */
  held: number;
  /** It is among the folders that are fetched. */
  synced: boolean;
}

/**
 * `pressedAt`: when the person asked, where one press means many conversations. Once the server has been silent, it is not
 * asked again for the rest of them.
 */
export interface ActionOperations {
  /** On this computer only, like Later. */
  setDone(accountId: number, threadId: string, done?: boolean): { changed: boolean; threadId: string; done: boolean };
  /** Null brings the conversation back now. */
  snooze(accountId: number, threadId: string, until: number | null): { changed: boolean; until: number | null };
  setStarred(
    accountId: number,
    threadId: string,
    on?: boolean,
    pressedAt?: number | null,
  ): { changed: boolean; starred: boolean; server: boolean };
  markUnread(accountId: number, threadId: string, pressedAt?: number | null): FlagsChanged;
  markThreadRead(accountId: number, threadId: string, pressedAt?: number | null): FlagsChanged;
  /** Moves it to Trash. */
  deleteThread(accountId: number, threadId: string, pressedAt?: number | null): { moved: number; trash?: string };
  moveThread(
    accountId: number,
    threadId: string,
    target: string,
    pressedAt?: number | null,
  ): { moved: number; folder?: string };
  /** Only what lies in Trash or Junk. */
  deleteForever(accountId: number, threadId: string, pressedAt?: number | null): { deleted: number };
  junk(accountId: number, threadId: string): Junked;
  notJunk(accountId: number, threadId: string): NotJunked;
  /** Where to ask stands in the message itself: a page names no address. */
  leaveList(accountId: number, message: MessageRef): ListLeft;
  doneFromSender(accountId: number, address: string): { threadIds: string[] };

  /** Only Trash and Junk. */
  emptyFolder(accountId: number, folder: string): { deleted: number; folder: string };
  markFolderRead(accountId: number, folder: string): FlagsChanged;
  serverFolders(accountId: number): ListedFolder[];
  createFolder(accountId: number, name: string): { created: string };
  renameFolder(accountId: number, from: string, to: string): { renamed: number; folder?: string };
  /** Only an empty one. */
  deleteFolder(accountId: number, name: string): { deleted: string };
  /** Null: nobody has chosen, and every folder is fetched. */
  syncedFolders(accountId: number): { folders: string[] | null };
  setSyncedFolders(accountId: number, names: string[]): { folders: string[] };
}

export const actionOperations: ShapesOf<ActionOperations> = {
  setDone: [number, text, unlessFalse],
  snooze: [number, text, numberOrNull],
  setStarred: [number, text, unlessFalse, numberOrNull],
  markUnread: [number, text, numberOrNull],
  markThreadRead: [number, text, numberOrNull],
  deleteThread: [number, text, numberOrNull],
  moveThread: [number, text, text, numberOrNull],
  deleteForever: [number, text, numberOrNull],
  junk: [number, text],
  notJunk: [number, text],
  leaveList: [number, messageRef],
  doneFromSender: [number, text],
  emptyFolder: [number, text],
  markFolderRead: [number, text],
  serverFolders: [number],
  createFolder: [number, text],
  renameFolder: [number, text, text],
  deleteFolder: [number, text],
  syncedFolders: [number],
  setSyncedFolders: [number, listOf(text)],
};
