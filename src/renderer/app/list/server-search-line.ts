import { $, make, textButton } from '../../kit/elements.ts';
import { putAboveRows } from '../../kit/notices.ts';
import { mailboxOnScreen } from '../on-screen.ts';

/** The last search of the server. It belongs to one query in one view. */
export interface ServerSearch {
  key: string;
  state: 'running' | 'refused' | 'finished' | 'has more';
  said: string;
}

export let serverSearch: ServerSearch | null = null;

export const serverSearchKey = (query: string): string => `${mailboxOnScreen()}|${query}`;

/** The line above a search's results. Drawing the rows takes it away, so it comes after them. */
export function offerServerSearch(query: string): void {
  const ran = serverSearch?.key === serverSearchKey(query) ? serverSearch : null;
  const again = ran?.state === 'finished' || ran?.state === 'has more';
  const button = textButton(again ? 'Search your server again' : 'Search your server too');
  button.dataset.action = 'search-server';
  button.hidden = ran?.state === 'finished';
  button.disabled = ran?.state === 'running';
  button.dataset.query = query;
  const words = make('span', 'fine', ran?.said ?? 'Older mail stays on your server.');
  const line = make('div', 'server-search', words, button);
  line.role = 'status';
  $('list').querySelector(':scope > .server-search')?.remove();
  putAboveRows(line);
}

/** Another search was begun, or went on. */
export function noteServerSearch(search: ServerSearch): void {
  serverSearch = search;
}
