/**
 * Names of Trash and Junk on servers that mark no special use. The whole last piece of the path must match, so that
 * "Trash Can" stays an ordinary folder.
 */
export const TRASH_NAME = /^(?:trash|bin|deleted items|deleted messages)$/i;
export const JUNK_NAME = /^(?:junk|spam|junk e-?mail|junk mail|bulk mail)$/i;

/** The last piece of a folder's path, whichever separator the server uses: "[Gmail]/Spam" and "INBOX.Spam" are Spam. */
export function leafOf(path: string | null | undefined): string {
  return /[^/.]*$/.exec(path ?? '')?.[0] ?? '';
}
