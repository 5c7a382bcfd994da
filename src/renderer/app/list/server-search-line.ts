import { $, fillIfChanged, make, textButton } from '../../kit/elements.ts';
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

/** The line above a search's results. It goes with them. */
export function offerServerSearch(query: string): void {
  const ran = serverSearch?.key === serverSearchKey(query) ? serverSearch : null;
  const again = ran?.state === 'finished' || ran?.state === 'has more';
  const standing = $('list').querySelector<HTMLElement>(':scope > .server-search');
  const line = standing ?? make('div', 'server-search');
  line.role = 'status';
  fillIfChanged(line, [query, ran], () => {
    const button = textButton(again ? 'Search your server again' : 'Search your server too');
    button.dataset.action = 'search-server';
    button.hidden = ran?.state === 'finished';
    button.disabled = ran?.state === 'running';
    button.dataset.query = query;
    line.replaceChildren(make('span', 'fine', ran?.said ?? 'Older mail stays on your server.'), button);
  });
  if (!standing) putAboveRows(line);
}

/** Another search was begun, or went on. */
export function noteServerSearch(search: ServerSearch): void {
  serverSearch = search;
}
