import { call } from '../kit/call.ts';
import { wentWrong } from '../kit/failure.ts';

/** Opens the Print window on a conversation. */
export async function printConversation(account: number, threadId: string, title: string): Promise<void> {
  try {
    const answer = await call(vtr.printMessage(account, threadId, title));
    if (!answer.shown) wentWrong('Could not print that conversation.', answer.why);
  } catch (failure) {
    wentWrong('Could not print that conversation.', failure);
  }
}
