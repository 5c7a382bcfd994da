import { withdrawQuestion } from '../kit/ask.ts';
import { $ } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { said, sayShort } from '../kit/notices.ts';
import { savePref } from '../kit/preferences.ts';
import { closeComposer } from './composer/card.ts';
import { refreshDraftCount } from './composer/draft-count.ts';
import { readSignOff } from './composer/mailbox-in-hand.ts';
import { refreshRecovery } from './composer/recovery.ts';
import { writing } from './composer/state.ts';
import { freeGetMail, takeUpFetches } from './fetching/get-mail.ts';
import { refreshOutbox } from './list/outbox-line.ts';
import { clearPicked } from './list/picks.ts';
import { emptyList, refreshList } from './list/refresh.ts';
import { emptySearch } from './list/search.ts';
import { clearReader } from './open-conversation.ts';
import { forgetFolders, refreshFolders } from './rail/folders.ts';
import { paintAccounts } from './rail/mailboxes.ts';
import { paintRail } from './rail/rail.ts';
import {
  accountId,
  accounts,
  addressOfMailbox,
  setAccountId,
  setAllMail,
  setRecovered,
  setView,
  unified,
} from './state.ts';
import { closeMove } from './triage/moving.ts';
import { forgetWhereYouWere } from './undo.ts';

/** A message stays in the mailbox it is written from. */
function leaveComposer(next: number): void {
  if (!writing || writing.account === next) return;
  const where = addressOfMailbox(writing.account) || 'the other mailbox';
  const { autosave } = writing;
  const { isWritten, isStuck } = autosave;
  const say = (isKept: boolean): void => {
    if (isWritten && isKept) said(`Your unfinished message was kept in ${where}’s Drafts.`);
    else if (autosave.row === null) said('The composer was closed — it belonged to the other mailbox.');
    else {
      const why = 'the saving had stopped working, so the newest part of it is not in there.';
      const saying = `${where}’s Drafts has this message as it stood when it was last saved — ${why}`;
      sayShort($('sync-line'), saying, `Kept in ${where}’s Drafts, without your latest changes.`);
    }
  };
  const closing = closeComposer();
  say(!isStuck);
  // Its last words are written on closing, which can go otherwise than the saving before.
  void closing.then((isKept) => isKept === isStuck && say(isKept));
}

/** Nothing of the mailbox being left may act in the next one. */
function leaveMailbox(): void {
  withdrawQuestion();
  forgetWhereYouWere();
  setView({ folder: null, localView: null });
  clearPicked();
  clearReader();
  emptySearch();
  closeMove();
  emptyList();
  $('older').hidden = true;
  freeGetMail();
}

/** Takes another mailbox in hand. */
export async function switchAccount(id: number): Promise<void> {
  if (id === accountId && !unified()) return;
  if (unified()) {
    setAllMail(false);
    savePref('all_mailboxes', '');
  }
  leaveComposer(id);
  leaveMailbox();
  setAccountId(id);
  setRecovered([]);
  for (const line of ['recovery', 'draft-note']) $(line).hidden = true;
  $('account-line').textContent = addressOfMailbox(id);
  forgetFolders();
  paintAccounts();
  paintRail();
  void neighbours.settings?.mailboxTaken();
  await Promise.all([refreshList(), refreshFolders(), readSignOff(id)]);
  takeUpFetches();
  for (const refresh of [refreshOutbox, refreshDraftCount, refreshRecovery]) {
    if (accountId === id) await refresh();
  }
}

export async function showAllMailboxes(): Promise<void> {
  if (unified() || accounts.length < 2) return;
  leaveMailbox();
  setAllMail(true);
  savePref('all_mailboxes', '1');
  $('account-line').textContent = 'All mailboxes';
  paintAccounts();
  paintRail();
  await refreshList();
  takeUpFetches();
  await Promise.all([refreshOutbox(), refreshDraftCount()]);
}
