import { clearPicked } from './list/picks.ts';
import { refreshList } from './list/refresh.ts';
import { emptySearch } from './list/search.ts';
import { paintRail } from './rail/rail.ts';
import { clearReader } from './reader/reader.ts';
import { type Court, items, openIndex, type Row, setView } from './state.ts';

/** The open conversation. Null rather than another one: a reply must go to what the person reads. */
export function openRef(): Pick<Row, 'accountId' | 'folder' | 'uidvalidity' | 'uid' | 'threadId'> | null {
  const row = items[openIndex];
  if (!row) return null;
  const { folder, uidvalidity, uid, threadId, accountId } = row;
  return { folder, uidvalidity, uid, threadId, ...(accountId === undefined ? {} : { accountId }) };
}

/** Shows another list: what is not named stays, but for a search and a local list. */
export async function showList(view: Parameters<typeof setView>[0]): Promise<void> {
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
