import type { HeldFolder } from '../../../bridge/operations/reading.ts';
import { $, dress, icon, make, putInOrder } from '../../kit/elements.ts';
import { folderLabel, heldFolders } from '../../kit/folder-names.ts';
import { accountId, folder, folderKinds, localView } from '../state.ts';
import { paintBinLine } from './bin-line.ts';
import { markEntry } from './rail.ts';

let foldersAsked = 0;

/** Reads the mailbox's folders and redraws them. */
export async function refreshFolders(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const mine = ++foldersAsked;
  const folders = await heldFolders(mailbox);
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
  const pane = $('rail-folders');
  const before = new Map(folderEntries().map((entry) => [entry.dataset.folder, entry]));
  // An entry stays: the pointer, a drag or a press under way can be on it.
  const entries = folders.map((each) => {
    const entry = before.get(each.name) ?? folderEntry(each);
    before.delete(each.name);
    dressFolder(entry, each);
    return entry;
  });
  for (const gone of before.values()) gone.remove();
  putInOrder(pane, entries, folderEntries()[0] ?? null);
}

/** The folders that the rail shows, by the server's path. */
export const drawnFolders = (): string[] => folderEntries().map(({ dataset }) => dataset.folder ?? '');

const folderEntries = (): HTMLElement[] => [...$('rail-folders').querySelectorAll<HTMLElement>('[data-folder]')];

/** A folder whose last mail has gone is held no more. While it narrows the list, it must still be there to press. */
function withChosen(held: HeldFolder[]): HeldFolder[] {
  if (folder === null || held.some(({ name }) => name === folder)) return held;
  const chosen = { name: folder, delimiter: null, total: 0, unread: 0, kind: folderKinds.get(folder) ?? null };
  const after = held.findIndex(({ name }) => name !== 'INBOX' && name > chosen.name);
  return held.toSpliced(after === -1 ? held.length : after, 0, chosen);
}

function folderEntry({ name }: HeldFolder): HTMLButtonElement {
  const label = make('span', 'rail-label', folderLabel(name));
  const entry = make('button', 'rail-item', icon('folder'), label, make('span', 'count'));
  entry.type = 'button';
  entry.title = name;
  entry.dataset.folder = name;
  return entry;
}

function dressFolder(entry: HTMLElement, { name, kind, unread }: HeldFolder): void {
  const count = entry.querySelector('.count');
  if (count) dress(count, { textContent: unread ? String(unread) : '' });
  if (kind) entry.dataset.kind = kind;
  else delete entry.dataset.kind;
  markEntry(entry, localView === null && name === folder);
}
