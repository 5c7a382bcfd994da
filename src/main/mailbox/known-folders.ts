import type { FolderPlace } from '../../bridge/operations/reading.ts';
import type { Mailbox } from './index.ts';
import { accountPref, setAccountPref } from './prefs.ts';

/** The folders that can hold mail, as the server last listed them. Null before it was first asked. */
export function knownFolders(mailbox: Mailbox, accountId: number): FolderPlace[] | null {
  try {
    const known: unknown = JSON.parse(accountPref(mailbox, accountId, 'knownFolders') || 'null');
    if (!Array.isArray(known)) return null;
    return known.map(([name, delimiter]) => ({
      name: String(name),
      delimiter: typeof delimiter === 'string' ? delimiter : null,
    }));
  } catch {
    return null;
  }
}

export function keepKnownFolders(mailbox: Mailbox, accountId: number, folders: FolderPlace[]): void {
  const known = JSON.stringify(folders.map(({ name, delimiter }) => [name, delimiter]));
  if (known !== accountPref(mailbox, accountId, 'knownFolders')) {
    setAccountPref(mailbox, accountId, 'knownFolders', known);
  }
}

/** For what is changed here, until the server lists its folders again. */
export function changeKnownFolders(
  mailbox: Mailbox,
  accountId: number,
  change: (known: FolderPlace[]) => FolderPlace[],
): void {
  const known = knownFolders(mailbox, accountId);
  if (known) keepKnownFolders(mailbox, accountId, change(known));
}
