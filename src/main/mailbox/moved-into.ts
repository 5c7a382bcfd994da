import { syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';

// The server numbers a message anew where it is moved to: until that folder is fetched, it is in no list and no search.

export function noteMovedInto({ movedInto }: Mailbox, accountId: number, folder: string): void {
  movedInto.set(accountId, (movedInto.get(accountId) ?? new Set()).add(folder));
}

/** The folders to look at, once. What lies in one that the person does not fetch is not wanted here. */
export function takeMovedInto(mailbox: Mailbox, accountId: number): string[] {
  const folders = [...(mailbox.movedInto.get(accountId) ?? [])];
  mailbox.movedInto.delete(accountId);
  const chosen = syncedFolders(mailbox, accountId);
  return folders.filter((folder) => chosen === null || chosen.includes(folder));
}
