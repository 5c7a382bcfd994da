/** What a folder is for. "others": it belongs to somebody else or to everybody, whatever it is called. */
export type FolderUse = 'trash' | 'junk' | 'sent' | 'drafts' | 'others';

/** How the paths of the person's own folders begin, and those of all others (RFC 2342). */
export interface Namespaces {
  own: readonly string[];
  others: readonly string[];
}

export interface JudgedFolder {
  /** The whole path on the server. */
  name: string;
  /** The mark the server gave the folder, such as "\Sent". */
  specialUse: string | null;
  use: FolderUse | null;
  /** The sign between a folder and those in it; empty on a server that has none inside others. */
  delimiter: string;
}

export const ONE_NAMESPACE: Namespaces = { own: [], others: [] };

const MARKS: ReadonlyMap<string, FolderUse> = new Map([
  ['\\trash', 'trash'],
  ['\\junk', 'junk'],
  ['\\sent', 'sent'],
  ['\\drafts', 'drafts'],
]);

/**
 * Names on servers that mark no special use. The whole last piece of the path must match, so that "Trash Can" stays an
 * ordinary folder.
 */
const NAMES: readonly [RegExp, FolderUse][] = [
  [/^(?:trash|bin|deleted items|deleted messages)$/i, 'trash'],
  [/^(?:junk|spam|junk e-?mail|junk mail|bulk mail)$/i, 'junk'],
  [/^(?:sent|sent items|sent messages|sent[ -]mail)$/i, 'sent'],
  [/^drafts?$/i, 'drafts'],
];

/** The one judge of what a folder is for. Without a mark, as for a folder held here, its name tells. */
export function folderUse(path: string, specialUse: string | null, namespaces: Namespaces): FolderUse | null {
  if (isOthers(path, namespaces)) return 'others';
  if (specialUse !== null) return MARKS.get(specialUse.toLowerCase()) ?? null;
  // Where one's own folders have a place of their own, a "Trash" beside it is most likely everybody's.
  const { own } = namespaces;
  if (own.length > 0 && !own.some((beginning) => path.startsWith(beginning))) return null;
  const leaf = leafOf(path);
  return NAMES.find(([name]) => name.test(leaf))?.[1] ?? null;
}

/** The folder for this use: the first that the server marks, else of those named so the one nearest to the top. */
export function folderFor(use: Exclude<FolderUse, 'others'>, folders: JudgedFolder[]): string | null {
  const fitting = folders.filter((folder) => folder.use === use);
  const found =
    fitting.find(({ specialUse }) => specialUse !== null) ??
    fitting.sort((one, other) => depthOf(one.name) - depthOf(other.name) || one.name.length - other.name.length)[0];
  return found?.name ?? null;
}

/** The longest beginning decides. One without any text is true of every path, so it says nothing. */
function isOthers(path: string, { own, others }: Namespaces): boolean {
  if (/^inbox$/i.test(path)) return false;
  const longest = (beginnings: readonly string[]) =>
    Math.max(0, ...beginnings.filter((beginning) => path.startsWith(beginning)).map(({ length }) => length));
  return longest(others) > longest(own);
}

const piecesOf = (path: string): string[] => path.split(/[/.]/);

/** Many servers keep all folders of a person inside the inbox. */
const depthOf = (path: string): number => piecesOf(path.replace(/^inbox[/.]/i, '')).length;

/** The last piece of a folder's path, whichever separator the server uses: "[Gmail]/Spam" and "INBOX.Spam" are Spam. */
export function leafOf(path: string | null | undefined): string {
  return piecesOf(path ?? '').at(-1) ?? '';
}
