import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';
import { call } from '../kit/call.ts';
import { refreshDraftCount } from './composer/draft-count.ts';
import { followFetches } from './fetching/get-mail.ts';
import { keepPlace } from './list/draw.ts';
import { refreshOutbox } from './list/outbox-line.ts';
import { refreshList } from './list/refresh.ts';
import { paintAccounts } from './rail/mailboxes.ts';
import { followRenamedFolder } from './rail/renamed-folder.ts';
import { accountId, accounts, isSoloWindow, setAccounts } from './state.ts';
import { followStar } from './triage/stars.ts';

const credentials = (mailboxes: MailboxRecord[]): string =>
  JSON.stringify(mailboxes.map(({ id, hasPassword, passwordSessionOnly }) => [id, hasPassword, passwordSessionOnly]));

/**
 * Something changed, perhaps in another window. What is on screen is drawn anew and nothing else happens: no deed, or every
 * window would look again for ever.
 */
export async function redrawMail(): Promise<void> {
  // A window of one conversation shows nothing of the lists.
  if (accountId === null || isSoloWindow()) return;
  await readMailboxes().catch(() => {});
  if (await followRenamedFolder().catch(() => false)) keepPlace();
  await Promise.allSettled([refreshList(), refreshOutbox(), refreshDraftCount()]);
  followStar();
}

async function readMailboxes(): Promise<void> {
  const now = await call(vtr.mailboxes());
  // Whoever adds or removes a mailbox sees to what is on screen.
  if (now.length !== accounts.length || now.some(({ id }, place) => id !== accounts[place]?.id)) return;
  const changed = credentials(now) !== credentials(accounts);
  setAccounts(now);
  if (changed) paintAccounts();
  followFetches();
}
