import { call, messageOf } from '../call.ts';
import { $, make, textButton } from '../elements.ts';
import { mailboxOnScreen } from '../rail/on-screen.ts';
import { counted } from '../words.ts';
import { searchedFor } from './arrangement.ts';
import { mailboxesOnScreen } from './every-mailbox.ts';
import { refreshList } from './refresh.ts';

/** The last search of the server. It belongs to one query in one view. */
interface ServerSearch {
  key: string;
  state: 'running' | 'refused' | 'finished' | 'has more';
  said: string;
}

let serverSearch: ServerSearch | null = null;

const serverSearchKey = (query: string): string => `${mailboxOnScreen()}|${query}`;

/** The line above a search's results. Drawing the rows takes it away, so it comes after them. */
export function offerServerSearch(query: string): void {
  const list = $('list');
  const ran = serverSearch?.key === serverSearchKey(query) ? serverSearch : null;
  const again = ran?.state === 'finished' || ran?.state === 'has more';
  const button = textButton(again ? 'Search your server again' : 'Search your server too');
  button.hidden = ran?.state === 'finished';
  button.disabled = ran?.state === 'running';
  button.addEventListener('click', () => void searchServerFor(query));
  const words = make('span', 'fine', ran?.said ?? 'Older mail stays on your server.');
  const line = make('div', 'server-search', words, button);
  line.role = 'status';
  list.querySelector(':scope > .server-search')?.remove();
  const note = list.querySelector(':scope > .list-note');
  if (note) note.after(line);
  else list.prepend(line);
}

async function searchServerFor(query: string): Promise<void> {
  const key = serverSearchKey(query);
  const say = (state: ServerSearch['state'], said: string): void => {
    // Another one was begun since.
    if (state !== 'running' && serverSearch?.key !== key) return;
    serverSearch = { key, state, said };
    if (serverSearchKey(searchedFor()) === key) offerServerSearch(query);
  };
  say('running', 'Searching your server…');
  const mailboxes = mailboxesOnScreen();
  const refusals: string[] = [];
  let fetched = 0;
  let more = false;
  for (const id of mailboxes) {
    try {
      const found = await call(vtr.searchServer(id, query));
      fetched += found.fetched;
      more ||= found.capped;
    } catch (failure) {
      refusals.push(messageOf(failure));
    }
  }
  const [refusal] = refusals;
  if (refusal && refusals.length === mailboxes.length) return say('refused', refusal);
  const sentences = [
    fetched > 0
      ? `Brought ${counted(fetched, 'older email')} here from your server.`
      : 'Your server has nothing more that matches.',
  ];
  if (more) sentences.push('There are more.');
  if (refusal) sentences.push(`${counted(refusals.length, 'mailbox', 'mailboxes')} would not search just now.`);
  say(more ? 'has more' : 'finished', sentences.join(' '));
  if (fetched > 0 && serverSearchKey(searchedFor()) === key) await refreshList().catch(() => {});
}
