import type { FolderRow } from '@veltrane/desktop-core';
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

export function folderKind(_mailbox: Mailbox, _accountId: number, _folder: string): FolderKind {
  throw new Error('not built yet');
}

export function folders(_mailbox: Mailbox, _accountId: number): HeldFolder[] {
  throw new Error('not built yet');
}

export async function serverFolders(_mailbox: Mailbox, _accountId: number): Promise<ListedFolder[]> {
  throw new Error('not built yet');
}

export function syncedFolders(_mailbox: Mailbox, _accountId: number): string[] | null {
  throw new Error('not built yet');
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
