import { call } from '../call.ts';
import { $ } from '../elements.ts';
import { wentWrong } from '../failure.ts';
import { closeUndo, type Undoable, undoable } from '../undo.ts';
import { openDraft, refreshDraftCount } from './drafts.ts';
import { refreshOutbox } from './outbox.ts';
import { closeOutbox } from './outbox-view.ts';

type Sent = Extract<Undoable, { kind: 'send' }>;

/**
 * Cancels a message that has not left yet and opens its draft again. Answers the reason when it is too late, and null
 * when it was taken back.
 */
export async function takeBack({ accountId, entryId, onTakenBack }: Sent): Promise<string | null> {
  const { cancelled, reason, draftId } = await call(vtr.cancelSend(accountId, entryId));
  if (!cancelled) return reason ?? 'It has already gone.';
  closeOutbox();
  if (undoable?.kind === 'send' && undoable.entryId === entryId) closeUndo();
  try {
    await onTakenBack?.();
  } catch {
    // The message is cancelled either way.
  }
  await refreshOutbox().catch(() => {});
  if (draftId !== null) {
    await openDraft(draftId, accountId).catch((failure) =>
      wentWrong('The message was taken back. It is in Drafts.', failure),
    );
  }
  await refreshDraftCount();
  return null;
}

/** The undo bar's press. */
export async function undoSend(what: Sent): Promise<void> {
  try {
    const tooLate = await takeBack(what);
    if (tooLate && undoable === what) $('undo-text').textContent = tooLate;
  } catch (failure) {
    wentWrong('Could not take that message back.', failure);
  }
}
