import type { FolderPlace } from '../../../bridge/operations/reading.ts';
import { call } from '../../kit/call.ts';
import { $, make } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { folderLabel, folderPath, foldersToFileInto } from '../../kit/folder-names.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { mailboxOnScreen } from '../on-screen.ts';
import { acctOf, unpickKey } from '../row-keys.ts';
import { accountId, picked, type Row } from '../state.ts';
import { forEachConversation, hasMoved, outcomeOf } from './each-conversation.ts';
import { leavingPlan, watchReader } from './leaving.ts';
import { fileAway, sayMoved } from './triage.ts';

interface MovePicker {
  move: (folder: string) => Promise<void>;
  /** Where the keyboard was. */
  from: Element | null;
}

let movePicker: MovePicker | null = null;

/** Opens the Move picker for one conversation. */
export async function openMove(row: Row): Promise<void> {
  // Noted while the keyboard is still on the row.
  const plan = leavingPlan(row);
  const others = await foldersToPick(acctOf(row), ({ name }) => name !== row.folder);
  if (others?.length === 0) return said('There is nowhere else to move this yet.');
  const move = (folder: string): Promise<void> =>
    fileAway(row, {
      plan,
      ask: (mailbox, threadId) => vtr.moveThread(mailbox, threadId, folder),
      failed: `Could not move that to ${folderLabel(folder)}.`,
      tell: ({ moved }) => sayMoved(moved, `Moved to ${folderLabel(folder)}.`),
    });
  if (others) openPicker(others, others.length === 1 ? 'One other folder.' : `${others.length} other folders.`, move);
}

export async function openMoveOfPicked(): Promise<void> {
  const keys = [...picked];
  const [account = accountId, ...others] = new Set(keys.map((key) => unpickKey(key).account));
  if (others.length > 0) return said('Move works one mailbox at a time. Pick from one.');
  const folders = await foldersToPick(account ?? 0);
  if (folders?.length === 0) return said('There is nowhere else to move these yet.');
  if (folders) openPicker(folders, `Move ${keys.length} to:`, (folder) => moveConversations(keys, folder));
}

async function foldersToPick(
  account: number,
  offered: (folder: FolderPlace) => boolean = () => true,
): Promise<FolderPlace[] | null> {
  const here = mailboxOnScreen();
  try {
    const folders = await foldersToFileInto(account);
    return mailboxOnScreen() === here ? folders.filter(offered) : null;
  } catch (failure) {
    wentWrong('Could not read the folders.', failure);
    return null;
  }
}

function openPicker(folders: FolderPlace[], note: string, move: MovePicker['move']): void {
  movePicker = { move, from: document.activeElement };
  const options = folders.map(({ name }) => {
    const option = make('option', '', folderPath(name));
    option.value = name;
    return option;
  });
  $('move-folder').replaceChildren(...options);
  $('move-note').textContent = note;
  $('move-picker').hidden = false;
  $('move-folder').focus();
}

export function closeMove(): void {
  const from = movePicker?.from;
  movePicker = null;
  $('move-picker').hidden = true;
  if (from instanceof HTMLElement && from.isConnected) from.focus({ preventScroll: true });
}

/** Rows of the list were dropped on a folder of the rail. */
export async function dropOnFolder(keys: string[], folder: string): Promise<void> {
  if (keys.some((key) => unpickKey(key).account !== accountId)) {
    return said('Drag mail to a folder of its own mailbox.');
  }
  await moveConversations(keys, folder);
}

async function moveConversations(keys: string[], folder: string): Promise<void> {
  const label = folderLabel(folder);
  const closeReaderIfGone = watchReader();
  let moved = 0;
  const { done, refused } = await forEachConversation(keys, {
    failed: `Could not move that to ${label}.`,
    leaves: true,
    async each(account, threadId, pressedAt) {
      const answer = await call(vtr.moveThread(account, threadId, folder, pressedAt));
      if (hasMoved(answer)) moved += 1;
      return answer;
    },
  });
  if (done > 0 || refused > 1) sayMoved(moved + refused, outcomeOf({ done: moved, refused }, `moved to ${label}`));
  await refreshList().catch(() => {});
  closeReaderIfGone();
}

$('move-cancel').addEventListener('click', closeMove);
$('move-folder').addEventListener('keydown', (event) => {
  if (event.key !== 'Enter') return;
  event.preventDefault();
  $('move-go').click();
});
$('move-go').addEventListener('click', () => {
  const picker = movePicker;
  const folder = $('move-folder', HTMLSelectElement).value;
  closeMove();
  if (picker && folder) void picker.move(folder);
});
