import type { ListedFolder } from './imap/folders.ts';

/**
 * Names of Trash, Junk and Sent on servers that mark no special use. The whole last piece of the path must match, so
 * that "Trash Can" stays an ordinary folder.
 */
export const TRASH_NAME = /^(?:trash|bin|deleted items|deleted messages)$/i;
export const JUNK_NAME = /^(?:junk|spam|junk e-?mail|junk mail|bulk mail)$/i;
const SENT_NAME = /^(?:sent|sent items|sent messages|sent mail)$/i;

const NAMES = { trash: TRASH_NAME, junk: JUNK_NAME, sent: SENT_NAME };
export type FolderUse = keyof typeof NAMES;

/** The last piece of a folder's path, whichever separator the server uses: "[Gmail]/Spam" and "INBOX.Spam" are Spam. */
export function leafOf(path: string | null | undefined): string {
  return /[^/.]*$/.exec(path ?? '')?.[0] ?? '';
}

/**
 * The folder that a mailbox uses as its Trash, Junk or Sent: the one that the server marks, else the one whose name says
 * so and that lies nearest to the top, so that "Trash" comes before "Archive/Trash".
 */
export function folderUsedAs<Folder extends ListedFolder>(use: FolderUse, folders: Folder[]): Folder | null {
  const marked = folders.find(({ specialUse }) => specialUse?.toLowerCase() === `\\${use}`);
  if (marked) return marked;
  const named = folders.filter(({ name }) => NAMES[use].test(leafOf(name)));
  return named.toSorted((a, b) => depthOf(a.name) - depthOf(b.name))[0] ?? null;
}

/** On some servers everything of one's own lies inside the inbox. */
const depthOf = (path: string): number => path.replace(/^inbox[/.]/i, '').split(/[/.]/).length;
