import type { HeldFolder } from '../../../bridge/operations/reading.ts';
import { call } from '../../kit/call.ts';
import { $, icon, make } from '../../kit/elements.ts';
import { folderLabel } from '../../kit/folder-names.ts';
import { accountId, folder, folderKinds, localView } from '../state.ts';
import { paintBinLine } from './bin-line.ts';
import { markEntry } from './rail.ts';

/** The folders on screen, to leave them alone when nothing changed: the pointer or a drag may be over one. */
let drawnFolders = '';
let foldersAsked = 0;

/** Reads the mailbox's folders and redraws them. */
export async function refreshFolders(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const mine = ++foldersAsked;
  const folders = await call(vtr.folders(mailbox));
  if (mine === foldersAsked && mailbox === accountId) paintFolders(folders);
}

/** Another mailbox was taken in hand: its folders may have the same names. */
export function forgetFolders(): void {
  foldersAsked += 1;
  paintFolders([]);
}

function paintFolders(held: HeldFolder[]): void {
  const folders = withChosen(held);
  folderKinds.clear();
  for (const { name, kind } of folders) if (kind) folderKinds.set(name, kind);
  paintBinLine();
  const look = JSON.stringify(folders);
  if (look === drawnFolders) return;
  drawnFolders = look;
  const focused = document.activeElement?.closest<HTMLElement>('#rail-folders [data-folder]')?.dataset.folder;
  for (const entry of $('rail-folders').querySelectorAll('[data-folder]')) entry.remove();
  for (const each of folders) {
    const entry = folderEntry(each);
    $('rail-folders').append(entry);
    if (each.name === focused) entry.focus({ preventScroll: true });
  }
}

/** A folder whose last mail has gone is held no more. While it narrows the list, it must still be there to press. */
function withChosen(held: HeldFolder[]): HeldFolder[] {
  if (folder === null || held.some(({ name }) => name === folder)) return held;
  const chosen = { name: folder, total: 0, unread: 0, kind: folderKinds.get(folder) ?? null };
  const after = held.findIndex(({ name }) => name !== 'INBOX' && name > chosen.name);
  return held.toSpliced(after === -1 ? held.length : after, 0, chosen);
}

function folderEntry({ name, kind, unread }: HeldFolder): HTMLButtonElement {
  const label = make('span', 'rail-label', folderLabel(name));
  const entry = make('button', 'rail-item', icon('folder'), label, make('span', 'count', unread ? String(unread) : ''));
  entry.type = 'button';
  entry.title = name;
  entry.dataset.folder = name;
  if (kind) entry.dataset.kind = kind;
  markEntry(entry, localView === null && name === folder);
  return entry;
}
