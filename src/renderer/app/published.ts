/*
 * Fills `neighbours.mail`, through which other views reach the mail view, and exports readers of
 * its state. Messages written elsewhere come in by `prepare`, and those sent without the composer
 * get their undo through `offerTakeBack`.
 */
import { $ } from '../kit/elements.ts';
import { neighbours, type PreparedMessage, type TakeBackOffer } from '../kit/neighbours.ts';
import { openComposer, replyTo } from './composer/composer.ts';
import { noteComposer } from './composer/notes.ts';
import { writing } from './composer/state.ts';
import { refreshOutbox } from './list/outbox-line.ts';
import { forgetMailbox, refreshMailboxes } from './mailbox-changes.ts';
import { addAnotherMailbox } from './setup/another.ts';
import { accountId, accounts, folder } from './state.ts';
import { switchAccount } from './switch-mailbox.ts';
import { folderMoved } from './triage/folder-actions.ts';
import { offerUndo, undoable } from './undo.ts';
import { openRef } from './views.ts';

/** For messages that the composer did not send. False: there is nothing to take back. */
function offerTakeBack({ entryId, accountId: mailbox, saying, onTakenBack }: TakeBackOffer): boolean {
  // `Number(null)` is 0 and would pass for an entry, so a missing id becomes NaN and is turned
  // away below.
  const entry = Number(entryId ?? Number.NaN);
  if (!Number.isFinite(entry)) return false;
  offerUndo(saying, { kind: 'send', accountId: mailbox ?? accountId ?? 0, entryId: entry, onTakenBack });
  refreshOutbox().catch(() => {});
  return true;
}

/** What other views ask of the mail view. */
export const VtrMail = { refreshOutbox, offerTakeBack };

/** For messages that another view has written. */
function prepare(message: PreparedMessage): void {
  // Looked at before `openComposer`: afterwards `writing` can stand for the new message, and the
  // note would appear with nothing put aside.
  const wasWriting = writing !== null;
  openComposer(message);
  if (wasWriting) noteComposer('Your reply is kept in Drafts.');
}

neighbours.mail = {
  // Functions, not values: `accountId` and `accounts` are replaced as mailboxes change, and a copy
  // taken here would go stale.
  mailbox: () => accountId,
  mailboxes: () => accounts,
  refreshMailboxes,
  takeInHand: switchAccount,
  addMailbox: addAnotherMailbox,
  forgetMailbox,
  folder: () => folder,
  folderMoved,
  refreshOutbox,
  offerTakeBack,
  prepare,
  writeTo(to) {
    neighbours.calendar?.showView('mail').catch(() => {});
    openComposer({ to });
    // The address is filled in already, so typing goes on at the subject.
    $('c-subject').focus();
  },
};

// What checks of the running program ask.
export const vtrOpenRef = openRef;
export const vtrReplyTo = replyTo;
export const vtrDraftRow = (): number | null => writing?.autosave.row ?? null;
export const vtrComposerAlias = (): number | null => writing?.aliasId ?? null;
export const vtrComposerText = (): string | null => writing?.text ?? null;
/**
 * At most one of the three is set, because `undoable` has one kind at a time.
 */
export const vtrUndoState = () => ({
  lastDone: undoable?.kind === 'done' ? undoable.threads : null,
  lastSent: undoable?.kind === 'send' ? undoable.entryId : null,
  lastSnoozed: undoable?.kind === 'later' ? undoable.threadId : null,
});
