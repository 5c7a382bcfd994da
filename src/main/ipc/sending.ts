/*
 * Handles what happens to a message from reply draft to outbox. Sending and taking back need both
 * the drafts and the mailbox service, so they go through the handover functions; discarding and
 * resolving also release drafts through `givingWordsBack`.
 */
import type { SendingOperations, WordsGivenBack } from '../../bridge/operations/sending.ts';
import { sendComposed, takeBack } from '../drafts/handover.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const sendingHandlers: HandlersOf<SendingOperations> = {
  replyDraft: (accountId, message, all) => built('mailbox').replyDraft(accountId, message, { all }),
  forwardDraft: (accountId, message) => built('mailbox').forwardDraft(accountId, message),
  send: (accountId, message, { id: page }) =>
    sendComposed(built('drafts'), built('mailbox'), { accountId, page, message }),
  cancelSend: (accountId, outboxId) => takeBack(built('drafts'), built('mailbox'), { accountId, outboxId }),
  outbox: (accountId) => built('mailbox').outbox(accountId),
  clearSendNote: (accountId, entryId) => built('mailbox').clearSendNote(accountId, entryId),
  retrySend: (accountId, entryId) => built('mailbox').retrySend(accountId, entryId),
  // The async wrapper turns a plain return or a throw into the promise that `givingWordsBack`
  // awaits.
  discardSend: (accountId, entryId) =>
    givingWordsBack(accountId, async () => built('mailbox').discardSend(accountId, entryId)),
  flushOutbox: (accountId) => built('mailbox').flushOutbox(accountId),
  resolveUnknown(accountId, entryId, outcome) {
    // The outcome arrives as free text, so any other word is refused before the mailbox is
    // touched.
    if (outcome !== 'sent' && outcome !== 'resend' && outcome !== 'discard') throw new Error('Unknown choice.');
    return givingWordsBack(accountId, () => built('mailbox').resolveUnknown(accountId, entryId, outcome));
  },
};

/** The draft of a message that was thrown away is an ordinary one again, at once. */
async function givingWordsBack<Answer>(
  accountId: number,
  settle: () => Promise<Answer>,
): Promise<Answer & WordsGivenBack> {
  // Settling comes first, since the reap looks at what it leaves behind. If it rejects, nothing is
  // reaped.
  const answer = await settle();
  const { released } = built('drafts').reap({ accountId });
  return { ...answer, inDrafts: released > 0 };
}
