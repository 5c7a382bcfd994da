import type { JudgedFolder, Namespaces } from './folder-names.ts';
import * as changes from './imap/changes.ts';
import { type ConnectDetails, Connection, type OpenedFolder } from './imap/connection.ts';
import * as fetches from './imap/fetches.ts';
import * as folders from './imap/folders.ts';
import * as numbers from './imap/numbers.ts';
import * as searches from './imap/searches.ts';
import type { FetchedMessage } from './normalise.ts';

export type { Moved, Numbering } from './imap/changes.ts';
export type { ConnectDetails, OpenedFolder } from './imap/connection.ts';
export type { FetchOptions } from './imap/fetches.ts';
export type { Listing as FolderListing, ServerFolder } from './imap/folders.ts';
export type { FlagsAnswer, UidRange } from './imap/numbers.ts';
export type { SearchCriteria, ServerSearchHits } from './imap/searches.ts';
export { ImapError } from './refusals.ts';

/**
 * One connection to one mailbox's server: whoever asked for it closes it.
 *
 * Folders are opened read-only for every read and for change only by what changes something, but on servers that give
 * new mail its numbers at no other time. Reading marks nothing read. Every failure and every
 * refusal is an `ImapError`: a refused search is never an empty result, a refused change is never done. Each call
 * connects first when that has not happened.
 *
 * A UID means nothing without the UIDVALIDITY it was read under. Calls that act on one take both, and refuse with
 * `STALE_FOLDER` before anything happens when the server has numbered the folder afresh.
 */
export class ImapClient {
  readonly #connection: Connection;

  constructor(details: ConnectDetails) {
    this.#connection = new Connection(details);
  }

  get host(): string {
    return this.#connection.host;
  }
  get user(): string {
    return this.#connection.user;
  }
  get port(): number {
    return this.#connection.port;
  }
  get secure(): boolean {
    return this.#connection.secure;
  }
  get connected(): boolean {
    return this.#connection.connected;
  }
  /** Known once connected. */
  get namespaces(): Namespaces {
    return this.#connection.namespaces;
  }
  /** The code of the last trouble the connection announced by itself, also outside any request. */
  get lastSocketError(): string | null {
    return this.#connection.lastSocketError;
  }

  connect(): Promise<void> {
    return this.#connection.connect();
  }
  /** Never fails. */
  close(): Promise<void> {
    return this.#connection.close();
  }

  /**
   * For another piece of work over the same connection, which opens its folders anew. False when the server has gone; with
   * `asks` it has to give a sign of life.
   */
  revive(ask: { asks: boolean }): Promise<boolean> {
    return this.#connection.revive(ask);
  }

  /** Opens the folder, each time anew. */
  openFolder(folder: string): Promise<OpenedFolder> {
    return this.#connection.openFolder(folder);
  }
  async openForChange(folder: string): Promise<void> {
    await this.#connection.openForChange(folder);
  }

  /** Every message of the range, or an error. May hold a message outside the range that arrived meanwhile. */
  fetchRange(folder: string, lo: number, hi: number, options: fetches.FetchOptions = {}): Promise<FetchedMessage[]> {
    return fetches.fetchRange(this.#connection, folder, lo, hi, options);
  }
  /** At most `MOST_UIDS_AT_ONCE`; more is refused with `TOO_MANY_UIDS`. */
  fetchUids(folder: string, uids: Iterable<unknown>, options: fetches.FetchOptions = {}): Promise<FetchedMessage[]> {
    return fetches.fetchUids(this.#connection, folder, uids, options);
  }

  /** The UID of the message at this place, counted from the oldest; null when there is none by now. */
  uidAt(folder: string, place: number): Promise<number | null> {
    return numbers.uidAt(this.#connection, folder, place);
  }
  /** The UIDs that exist in these ranges. */
  uidsWithin(folder: string, ranges: numbers.UidRange[]): Promise<number[]> {
    return numbers.uidsWithin(this.#connection, folder, ranges);
  }

  /** The flags of all messages from this place on; with `changedSince`, of those alone that changed after it. */
  flagsFrom(folder: string, place: number, changedSince?: string): Promise<numbers.FlagsAnswer> {
    return numbers.flagsFrom(this.#connection, folder, place, changedSince);
  }

  listing(): Promise<folders.Listing> {
    return folders.listing(this.#connection);
  }
  /** The folders that hold mail, in the server's order. */
  listFolders(): Promise<JudgedFolder[]> {
    return folders.listFolders(this.#connection);
  }
  /** Every folder, those included that only hold other folders. */
  listAllFolders(): Promise<folders.ServerFolder[]> {
    return folders.listAllFolders(this.#connection);
  }
  findTrash(): Promise<string | null> {
    return folders.findFolder(this.#connection, 'trash');
  }
  findJunk(): Promise<string | null> {
    return folders.findFolder(this.#connection, 'junk');
  }
  findSent(): Promise<string | null> {
    return folders.findFolder(this.#connection, 'sent');
  }
  findOrCreateSent(): Promise<{ folder: string; created: boolean }> {
    return folders.findOrCreateSent(this.#connection);
  }
  /** Answers the whole path: a name without a separator is one among the person's own folders. */
  createFolder(name: string): Promise<string> {
    return folders.createFolder(this.#connection, name);
  }
  /** Answers the whole new path. */
  renameFolder(from: string, to: string): Promise<string> {
    return folders.renameFolder(this.#connection, from, to);
  }
  /** Counts without opening the folder: an open folder cannot be deleted on many servers. */
  folderStatus(folder: string): Promise<{ messages: number }> {
    return folders.folderStatus(this.#connection, folder);
  }
  /** Removes the folder and everything in it. The caller has made sure that it is empty. */
  deleteFolder(folder: string): Promise<true> {
    return folders.deleteFolder(this.#connection, folder);
  }

  searchByMessageId(folder: string, messageId: string): Promise<number[]> {
    return searches.searchByMessageId(this.#connection, folder, messageId);
  }
  searchServer(folder: string, criteria: searches.SearchCriteria): Promise<searches.ServerSearchHits> {
    return searches.searchServer(this.#connection, folder, criteria);
  }
  /** Every UID in the folder, which is then open for change. */
  allUids(folder: string): Promise<number[]> {
    return searches.allUids(this.#connection, folder);
  }

  appendMessage(folder: string, raw: Uint8Array | string, flags?: string[]): Promise<true> {
    return changes.appendMessage(this.#connection, folder, raw, flags);
  }
  markSeen(folder: string, uid: number, numbering: changes.Numbering): Promise<true> {
    return changes.markSeen(this.#connection, folder, uid, numbering);
  }
  /** False when the message is no longer there. */
  setFlag(folder: string, uid: number, flag: string, on: boolean, numbering: changes.Numbering): Promise<boolean> {
    return changes.setFlag(this.#connection, folder, uid, flag, on, numbering);
  }
  /** False for a folder that is empty on the server. */
  markAllSeen(folder: string): Promise<boolean> {
    return changes.markAllSeen(this.#connection, folder);
  }
  moveMessage(folder: string, uid: number, target: string, numbering: changes.Numbering): Promise<changes.Moved> {
    return changes.moveMessage(this.#connection, folder, uid, target, numbering);
  }
  /** Answers how many were deleted. Without `uidvalidity` the UIDs must come from `allUids` on this very client. */
  deleteForever(folder: string, uids: Iterable<unknown>, numbering: Partial<changes.Numbering> = {}): Promise<number> {
    return changes.deleteForever(this.#connection, folder, uids, numbering);
  }
}

/** What callers see of a client: anything with the same members can stand in for one. Without `revive` it is used once. */
export type ImapSession = Omit<ImapClient, 'revive'> & Partial<Pick<ImapClient, 'revive'>>;
