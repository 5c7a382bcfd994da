import { neighbours } from '../../kit/neighbours.ts';
import { mailboxOnScreen, searchedFor } from '../on-screen.ts';
import { accountId, accounts, folder, googleKeepsMail, items, localView, state, unified } from '../state.ts';

/** "What needs me today?" stands above what waits for an answer, and above no other list. */
export function offerTodayAboveList(): void {
  const isWhole = unified() || folder === null;
  const isInbox = state === 'yours' && isWhole && localView === null && !searchedFor();
  const asked = unified() ? accounts.map(({ id }) => id) : [accountId ?? 0];
  const mailboxes = asked.filter((id) => !googleKeepsMail(id));
  const isOffered = isInbox && items.length > 0 && mailboxes.length > 0;
  neighbours.assistant?.offerToday(isOffered ? { key: String(mailboxOnScreen()), mailboxes } : null);
}
