import type { FolderRow } from '@veltrane/desktop-core';
import { JUNK_NAME, leafOf, TRASH_NAME } from '../../sync/folder-names.ts';
import type { ServerFolder } from '../../sync/imap.ts';
import type { FlagsChanged } from './actions.ts';
import type { Mailbox } from './index.ts';

export type FolderKind = 'trash' | 'junk' | null;

export interface HeldFolder extends FolderRow {
  kind: FolderKind;
}

export interface ListedFolder extends ServerFolder {
  /** Messages held here. */
  held: number;
  /** It is among the folders that are fetched. */
  synced: boolean;
}

/** What the server calls Trash and Junk, once that is known; else the name tells. */
export function folderKind(mailbox: Mailbox, accountId: number, folder: string): FolderKind {
  if (!folder) return null;
  if (folder === mailbox.accountPref(accountId, 'trashFolder')) return 'trash';
  if (folder === mailbox.accountPref(accountId, 'junkFolder')) return 'junk';
  const name = leafOf(folder);
  if (TRASH_NAME.test(name)) return 'trash';
  return JUNK_NAME.test(name) ? 'junk' : null;
}

export function folders(_mailbox: Mailbox, _accountId: number): HeldFolder[] {
  throw new Error('not built yet');
}

export async function serverFolders(_mailbox: Mailbox, _accountId: number): Promise<ListedFolder[]> {
  throw new Error('not built yet');
}

export function syncedFolders(mailbox: Mailbox, accountId: number): string[] | null {
  try {
    const chosen: unknown = JSON.parse(mailbox.accountPref(accountId, 'syncedFolders') || 'null');
    return Array.isArray(chosen) ? chosen.map(String) : null;
  } catch {
    return null;
  }
}

export function setSyncedFolders(_mailbox: Mailbox, _accountId: number, _names: string[]): { folders: string[] } {
  throw new Error('not built yet');
}

export async function createFolder(
  _mailbox: Mailbox,
  _accountId: number,
  _folder: string,
): Promise<{ created: string }> {
  throw new Error('not built yet');
}

export async function renameFolder(
  _mailbox: Mailbox,
  _accountId: number,
  _from: string,
  _to: string,
): Promise<{ renamed: number; folder?: string }> {
  throw new Error('not built yet');
}

export async function deleteFolder(
  _mailbox: Mailbox,
  _accountId: number,
  _folder: string,
): Promise<{ deleted: string }> {
  throw new Error('not built yet');
}

export async function emptyFolder(
  _mailbox: Mailbox,
  _accountId: number,
  _folder: string,
): Promise<{ deleted: number; folder: string }> {
  throw new Error('not built yet');
}

export async function markFolderRead(_mailbox: Mailbox, _accountId: number, _folder: string): Promise<FlagsChanged> {
  throw new Error('not built yet');
}
