import type { HeldFolder } from '../../bridge/operations/reading.ts';
import {
  type FolderUse,
  folderFor,
  folderUse,
  type JudgedFolder,
  type Namespaces,
  ONE_NAMESPACE,
} from '../../sync/folder-names.ts';
import type { ImapSession } from '../../sync/imap.ts';
import type { Mailbox } from './index.ts';
import { accountPref, setAccountPref } from './prefs.ts';

export type FolderKind = HeldFolder['kind'];

export function folderKind(mailbox: Mailbox, accountId: number): (folder: string) => FolderKind {
  const useOfFolder = useOf(mailbox, accountId);
  return (folder) => {
    const use = useOfFolder(folder);
    return use === 'trash' || use === 'junk' ? use : null;
  };
}

/** Tells the folders whose mail waits on nobody here: the bins, and what belongs to others. */
export function isSetAside(mailbox: Mailbox, accountId: number): (folder: string) => boolean {
  const use = useOf(mailbox, accountId);
  return (folder) => ['trash', 'junk', 'others'].includes(use(folder) ?? '');
}

export function isOthersFolder(mailbox: Mailbox, accountId: number): (folder: string) => boolean {
  const use = useOf(mailbox, accountId);
  return (folder) => use(folder) === 'others';
}

/** What the server last called its bins; of every other folder the name tells. */
function useOf(mailbox: Mailbox, accountId: number): (folder: string) => FolderUse | null {
  const namespaces = namespacesOf(mailbox, accountId);
  const trash = accountPref(mailbox, accountId, 'trashFolder');
  const junk = accountPref(mailbox, accountId, 'junkFolder');
  return (folder) => {
    const use = folderUse(folder, null, namespaces);
    if (use === 'others' || folder === '') return use;
    if (folder === trash) return 'trash';
    return folder === junk ? 'junk' : use;
  };
}

function namespacesOf(mailbox: Mailbox, accountId: number): Namespaces {
  try {
    const { own, others } = JSON.parse(accountPref(mailbox, accountId, 'namespaces') || '{}');
    return Array.isArray(own) && Array.isArray(others)
      ? { own: own.map(String), others: others.map(String) }
      : ONE_NAMESPACE;
  } catch {
    return ONE_NAMESPACE;
  }
}

/**
 * Keeps what the server says of its bins and of whose folders are whose, for rules and automatic mail to stay out of them:
 * in most languages no name tells.
 */
export function learnFolders(
  mailbox: Mailbox,
  accountId: number,
  listed: JudgedFolder[],
  namespaces: Namespaces,
): void {
  const learnt = {
    namespaces: JSON.stringify(namespaces),
    trashFolder: folderFor('trash', listed),
    junkFolder: folderFor('junk', listed),
  } as const;
  for (const name of ['namespaces', 'trashFolder', 'junkFolder'] as const) {
    const value = learnt[name];
    if (value !== null && value !== accountPref(mailbox, accountId, name))
      setAccountPref(mailbox, accountId, name, value);
  }
}

/** The paths that the server itself names Trash and Junk. */
export async function binsOf(client: Pick<ImapSession, 'findTrash' | 'findJunk'>): Promise<Set<string>> {
  const found = [await client.findTrash(), await client.findJunk()];
  return new Set(found.filter((folder) => folder !== null));
}
