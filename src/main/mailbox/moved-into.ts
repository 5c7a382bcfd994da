import { syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';

// The server numbers a message anew where it is moved to: until that folder is fetched, it is in no list and no search.

export function noteMovedInto({ movedInto }: Mailbox, accountId: number, folder: string): void {
  movedInto.set(accountId, (movedInto.get(accountId) ?? new Set()).add(folder));
}

/** The folders to look at. What lies in one that the person does not fetch is not wanted here. */
export function movedIntoSince(mailbox: Mailbox, accountId: number): string[] {
  const chosen = syncedFolders(mailbox, accountId);
  return [...(mailbox.movedInto.get(accountId) ?? [])].filter((folder) => chosen === null || chosen.includes(folder));
}

/** Before it is fetched: what is moved there meanwhile may come too late for that. */
export function forgetMovedInto({ movedInto }: Mailbox, accountId: number, folder: string): void {
  movedInto.get(accountId)?.delete(folder);
}
