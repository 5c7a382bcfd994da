import { confirmFor, promptFor } from '../../kit/ask.ts';
import { call } from '../../kit/call.ts';
import { wentWrong } from '../../kit/failure.ts';
import { folderLabel, nameWithout, renamedPath } from '../../kit/folder-names.ts';
import { said } from '../../kit/notices.ts';
import { fetchTheRest } from '../fetching/get-mail.ts';
import { refreshList } from '../list/refresh.ts';
import { paintRail } from '../rail/rail.ts';
import { accountId, folder, folderKinds, setView } from '../state.ts';
import { emptyBin } from './bin.ts';

// What the right-click menu of a rail folder does. Each keeps to the mailbox it was opened in.

/** Does it, says how it went, and redraws the list, which redraws the folders. */
async function onServer(failed: string, work: () => Promise<string>): Promise<void> {
  try {
    said(await work());
  } catch (failure) {
    wentWrong(failed, failure);
  }
  await refreshList().catch(() => {});
}

export async function markFolderReadFlow(name: string): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const label = folderLabel(name);
  await onServer(`Could not mark ${label} read.`, async () => {
    const { server } = await call(vtr.markFolderRead(mailbox, name));
    return server ? `All read in ${label}.` : 'All read here — your mail server did not take it.';
  });
}

/** Trash and Junk only. */
export async function askToEmpty(name: string): Promise<void> {
  const mailbox = accountId;
  if (!folderKinds.has(name)) return;
  const sure = await confirmFor(`Delete everything in ${folderLabel(name)} for good?`, 'Empty');
  if (sure && mailbox === accountId) await emptyBin(name);
}

/** The server's own sign between a folder and those in it. */
async function delimiterOf(mailbox: number, name: string): Promise<string> {
  const folders = await call(vtr.serverFolders(mailbox));
  return folders.find((each) => each.name === name)?.delimiter || '/';
}

export async function newFolderInside(parent: string): Promise<void> {
  const mailbox = accountId;
  const typed = await promptFor(`New folder inside ${folderLabel(parent)}`, '', { ok: 'Create' });
  if (!typed || mailbox === null) return;
  await onServer('Could not create that folder.', async () => {
    const delimiter = await delimiterOf(mailbox, parent);
    const path = `${parent}${delimiter}${nameWithout(delimiter, typed)}`;
    const { created } = await call(vtr.createFolder(mailbox, path));
    // The rail lists folders that mail is held from.
    void fetchTheRest([mailbox]);
    return `Created ${created}.`;
  });
}

export async function renameFromRail(name: string): Promise<void> {
  const mailbox = accountId;
  const label = folderLabel(name);
  const typed = await promptFor(`Rename “${label}” to`, '', { ok: 'Rename', value: label });
  if (!typed || typed === label || mailbox === null) return;
  await onServer('Could not rename that folder.', async () => {
    const delimiter = await delimiterOf(mailbox, name);
    const renamed = renamedPath(name, typed, delimiter);
    await call(vtr.renameFolder(mailbox, name, renamed));
    showInstead(mailbox, name, renamed);
    return `Renamed to ${typed}.`;
  });
}

export async function deleteFromRail(name: string): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null || name.toUpperCase() === 'INBOX') return;
  const label = folderLabel(name);
  if (!(await confirmFor(`Delete the folder ${label}?`, 'Delete'))) return;
  await onServer(`Could not delete ${label}.`, async () => {
    await call(vtr.deleteFolder(mailbox, name));
    showInstead(mailbox, name, null);
    return `Deleted ${label}.`;
  });
}

/** The list does not stay narrowed to a folder that is gone. */
function showInstead(mailbox: number, gone: string, instead: string | null): void {
  if (mailbox !== accountId || folder !== gone) return;
  setView({ folder: instead });
  paintRail();
}

/** It was renamed, or with null deleted, outside the rail. */
export async function folderMoved(mailbox: number, before: string, after: string | null): Promise<void> {
  showInstead(mailbox, before, after);
  await refreshList();
}
