import { wentWrong } from '../../kit/failure.ts';
import { repaintPicked } from '../list/picks.ts';
import { unpickKey } from '../row-keys.ts';
import { picked } from '../state.ts';
import { undoIsPast } from '../undo.ts';

export type ForEach = (account: number, threadId: string) => Promise<unknown>;

/**
 * One conversation at a time, each in its own mailbox: many connections at once get an account throttled. Answers how
 * many were done before the first refusal. Those are no longer picked.
 */
export async function forEachConversation(keys: readonly string[], failed: string, deed: ForEach): Promise<number> {
  // Read before the first wait: what a key means depends on the view it was picked in.
  const conversations = keys.map((key) => ({ key, ...unpickKey(key) }));
  let done = 0;
  for (const { key, account, threadId } of conversations) {
    try {
      await deed(account, threadId);
    } catch (failure) {
      wentWrong(failed, failure);
      break;
    }
    if (done === 0) undoIsPast();
    done += 1;
    picked.delete(key);
  }
  repaintPicked();
  return done;
}
