import { call } from '../kit/call.ts';
import { savePref } from '../kit/preferences.ts';
import { closeComposer } from './composer/card.ts';
import { refreshSenders } from './composer/from.ts';
import { readSignOff } from './composer/mailbox-in-hand.ts';
import { writing } from './composer/state.ts';
import { refreshOutbox } from './list/outbox-line.ts';
import { paintAccounts } from './rail/mailboxes.ts';
import { addAnotherMailbox } from './setup/another.ts';
import { accountId, accounts, setAccountId, setAccounts, setAllMail, unified } from './state.ts';
import { showAllMailboxes, switchAccount } from './switch-mailbox.ts';
import { forgetWhereYouWere } from './undo.ts';

// What Settings does to mailboxes, as the mail view sees it.

export async function refreshMailboxes(): Promise<void> {
  setAccounts(await call(vtr.mailboxes()));
  paintAccounts();
  refreshSenders();
  if (accountId !== null) await readSignOff(accountId);
}

export async function forgetMailbox(id: number): Promise<void> {
  // What is being written is kept while there is a mailbox to keep it in.
  if (writing?.account === id) await closeComposer();
  const showedAll = unified();
  await call(vtr.forgetMailbox(id));
  forgetWhereYouWere();
  setAccounts(await call(vtr.mailboxes()));
  refreshSenders();
  const next = accounts.find((mailbox) => mailbox.id === accountId) ?? accounts[0];
  if (!next) {
    setAccountId(null);
    return addAnotherMailbox();
  }
  if (showedAll && accounts.length >= 2) {
    // As if it were chosen anew: rows and an open conversation of the removed mailbox go.
    setAllMail(false);
    setAccountId(next.id);
    await Promise.all([readSignOff(next.id), showAllMailboxes()]);
  } else if (showedAll || next.id !== accountId) {
    setAllMail(false);
    savePref('all_mailboxes', '');
    setAccountId(null);
    await switchAccount(next.id);
  } else paintAccounts();
  await refreshOutbox();
}
