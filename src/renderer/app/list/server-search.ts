/*
 * Asks the server for mail that matches a query, one mailbox after another, and tells the outcome
 * on the line above the results. Progress goes through `say`, which notes it in the shared
 * `serverSearch`. If older mail came in, the list is read again at the end.
 */
import { call, messageOf } from '../../kit/call.ts';
import { counted } from '../../kit/words.ts';
import { searchedFor } from '../on-screen.ts';
import { mailboxesOnScreen } from './every-mailbox.ts';
import { refreshList } from './refresh.ts';
import {
  noteServerSearch,
  offerServerSearch,
  type ServerSearch,
  serverSearch,
  serverSearchKey,
} from './server-search-line.ts';

export async function searchServerFor(query: string): Promise<void> {
  const key = serverSearchKey(query);
  const say = (state: ServerSearch['state'], said: string): void => {
    // Another one was begun since.
    if (state !== 'running' && serverSearch?.key !== key) return;
    noteServerSearch({ key, state, said });
    // The state is noted even when the person has moved on, but painted only while the same
    // mailbox and words are on screen.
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
  // One refusal among three mailboxes only adds a sentence at the end. When all three refuse, the
  // first reason is shown alone.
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
