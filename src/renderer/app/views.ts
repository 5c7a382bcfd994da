import { withdrawYesOrNo } from '../kit/ask.ts';
import { $ } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { clearPicked } from './list/picks.ts';
import { refreshList } from './list/refresh.ts';
import { emptySearch } from './list/search.ts';
import { clearReader, openRow, rowRead } from './open-conversation.ts';
import { paintRail } from './rail/rail.ts';
import { rowKeyOf } from './row-keys.ts';
import { type Court, type Row, setView } from './state.ts';

/** The open conversation. Null rather than another one: a reply must go to what the person reads. */
export function openRef(): Pick<Row, 'accountId' | 'folder' | 'uidvalidity' | 'uid' | 'threadId'> | null {
  const open = openRow();
  if (!open) return null;
  const row = rowRead && rowKeyOf(rowRead) === rowKeyOf(open) ? rowRead : open;
  const { folder, uidvalidity, uid, threadId, accountId } = row;
  return { folder, uidvalidity, uid, threadId, ...(accountId === undefined ? {} : { accountId }) };
}

/** For what a key or a menu asks for while another view is on screen. */
export async function comeToMail(): Promise<void> {
  if ($('mail').hidden) await neighbours.calendar?.showView('mail');
}

/** Shows another list: what is not named stays, but for a search and a local list. */
export async function showList(view: Parameters<typeof setView>[0]): Promise<void> {
  withdrawYesOrNo();
  setView({ localView: null, ...view });
  emptySearch();
  clearPicked();
  paintRail();
  clearReader();
  await refreshList();
}

/** Shows a court or a saved list, whole. */
export const switchView = (next: Court): Promise<void> => showList({ state: next, folder: null });

export const openFolder = (name: string): Promise<void> => showList({ folder: name });
