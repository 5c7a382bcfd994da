import { wentWrong } from '../../kit/failure.ts';
import { fetchMoved } from '../fetching/get-mail.ts';
import { paintBulk, type Run, runs } from '../list/bulk-bar.ts';
import { clearings, repaintPicked } from '../list/picks.ts';
import { beingMoved, paintBeingMoved } from '../list/row-marks.ts';
import { conversationKey, unpickKey } from '../row-keys.ts';
import { picked, unified } from '../state.ts';
import { undoable, undoIsPast } from '../undo.ts';

/** `pressedAt` goes to the server's deeds: see `ActionOperations`. */
export type ForEach = (account: number, threadId: string, pressedAt: number) => Promise<unknown>;

/** Whether a deed put mail into another folder of the server, where it is found only after a fetch. */
export const hasMoved = (answer: unknown): boolean =>
  answer instanceof Object && 'moved' in answer && Number(answer.moved) > 0;

interface Deed {
  /** The headline when it is refused. */
  failed: string;
  /** The conversations leave the list by it. */
  leaves?: boolean;
  each: ForEach;
}

/**
 * One conversation at a time, each in its own mailbox, until the person stops it. A refusal ends it for that mailbox. What
 * was refused is picked again, unless the person has gone elsewhere. Answers how many were done, and how many refused.
 */
export async function forEachConversation(
  keys: readonly string[],
  { failed, leaves = false, each }: Deed,
): Promise<{ done: number; refused: number }> {
  const pressedAt = Date.now();
  const clearingsBefore = clearings;
  const offered = undoable;
  // Read before the first wait: what a key means depends on the view it was picked in.
  const conversations = keys.map((key) => {
    const { account, threadId } = unpickKey(key);
    const row = conversationKey({ threadId, ...(unified() && { accountId: account }) });
    return { key, account, threadId, row: leaves ? row : null };
  });
  const run: Run = { left: keys.length };
  runs.add(run);
  for (const { key, row } of conversations) {
    picked.delete(key);
    if (row !== null) beingMoved.add(row);
  }
  paintBeingMoved();
  repaintPicked();

  const refusing = new Set<number>();
  const movedIn = new Set<number>();
  const refused: string[] = [];
  let done = 0;
  for (const { key, account, threadId, row } of conversations) {
    if (run.left === 0) break;
    try {
      if (!refusing.has(account)) {
        if (hasMoved(await each(account, threadId, pressedAt))) movedIn.add(account);
        if (done === 0) undoIsPast(offered);
        done += 1;
      }
    } catch (failure) {
      refusing.add(account);
      wentWrong(failed, failure);
    }
    if (refusing.has(account)) refused.push(key);
    if (row !== null) beingMoved.delete(row);
    run.left = Math.max(0, run.left - 1);
    paintBulk();
  }

  runs.delete(run);
  if (movedIn.size > 0) void fetchMoved([...movedIn]);
  for (const { row } of conversations) if (row !== null) beingMoved.delete(row);
  if (clearings === clearingsBefore) for (const key of refused) picked.add(key);
  paintBeingMoved();
  repaintPicked();
  return { done, refused: refused.length };
}

/** "3 moved, 4 not." `count` names so many of them. */
export function outcomeOf(
  { done, refused }: { done: number; refused: number },
  did: string,
  count: (number: number) => string = String,
): string {
  if (done === 0 && refused > 0) return `${count(refused)} not ${did}.`;
  return `${count(done)} ${did}${refused > 0 ? `, ${refused} not` : ''}.`;
}
