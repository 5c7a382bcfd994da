/*
 * Has a conversation drawn for printing, with a notice up meanwhile. A failed call and an answer
 * that nothing was shown lead to the same message, and `finally` withdraws the notice either way.
 */
import { call } from '../kit/call.ts';
import { wentWrong } from '../kit/failure.ts';
import { said, unsaid } from '../kit/notices.ts';

const DRAWING = 'Drawing the pages…';

/** Opens the Print window on a conversation. */
export async function printConversation(account: number, threadId: string, title: string): Promise<void> {
  said(DRAWING);
  try {
    const answer = await call(vtr.printMessage(account, threadId, title));
    if (!answer.shown) wentWrong('Could not print that conversation.', answer.why);
  } catch (failure) {
    wentWrong('Could not print that conversation.', failure);
  } finally {
    unsaid(DRAWING);
  }
}
