import type { ReplyEnvelope } from '../../../bridge/operations/index.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import type { Conversation } from '../../kit/neighbours.ts';
import { said, sayShort } from '../../kit/notices.ts';
import { shortTime } from '../../kit/words.ts';
import { fetchMoved } from '../fetching/get-mail.ts';
import { refreshList } from '../list/refresh.ts';
import { beingMoved, paintBeingMoved } from '../list/row-marks.ts';
import { mailboxOnScreen } from '../on-screen.ts';
import { openRow } from '../open-conversation.ts';
import { acctOf, conversationKey, rowKeyOf } from '../row-keys.ts';
import { folderKinds, items, type Row } from '../state.ts';
import { closeUndo, offerUndo, type Undoable, undoable, undoIsPast } from '../undo.ts';
import { hasMoved } from './each-conversation.ts';
import { afterLeaving, type LeavingPlan, leavingPlan } from './leaving.ts';

const redrawn = (): Promise<void> => refreshList().catch(() => {});

interface Deed<Answer> {
  ask: (account: number, threadId: string) => Promise<ReplyEnvelope<Answer>>;
  /** The headline when it is refused. */
  failed: string;
  /** Tells the person how it went. Not called when they have gone to another mailbox. */
  tell: (answer: Answer, account: number) => void;
  /** Made earlier, where the keyboard has left the row since. */
  plan?: LeavingPlan;
}

/** Does to a conversation what takes it off the list, and shows what comes after it. */
export async function fileAway<Answer>(
  row: Conversation,
  { ask, failed, tell, plan = leavingPlan(row) }: Deed<Answer>,
): Promise<void> {
  const key = conversationKey(row);
  // The server takes its time, and a second press must not do it again.
  if (!row.threadId || key === null || beingMoved.has(key)) return;
  const here = mailboxOnScreen();
  const account = acctOf(row);
  const offered = undoable;
  beingMoved.add(key);
  paintBeingMoved();
  let isDone = false;
  try {
    const answer = await call(ask(account, row.threadId));
    isDone = true;
    if (hasMoved(answer)) void fetchMoved([account]);
    if (mailboxOnScreen() === here) {
      undoIsPast(offered);
      tell(answer, account);
    }
  } catch (failure) {
    wentWrong(failed, failure);
  }
  beingMoved.delete(key);
  paintBeingMoved();
  await redrawn();
  // What is read outside the list would pass for gone.
  if (isDone) await afterLeaving(plan);
}

/** The server can have nothing left to move. */
export const sayMoved = (moved: number, words: string): void =>
  sayShort($('sync-line'), moved > 0 ? words : 'Nothing was moved.');

export function markDone(row: Conversation): Promise<void> {
  // What a menu or the reader names may carry no subject.
  const named = [...items, openRow()].find((each) => rowKeyOf(each) === conversationKey(row));
  const subject = named?.subject || 'that conversation';
  return fileAway(row, {
    ask: (account, threadId) => vtr.setDone(account, threadId, true),
    failed: 'Could not mark that as done.',
    tell: (_answer, accountId) => offerUndo(`Done: ${subject}`, { kind: 'done', accountId, threads: row.threadId }),
  });
}

/** Takes back what the undo bar offers; the reader stays where it is. */
async function undoDeed(offered: Undoable, failed: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
    closeUndo(offered);
  } catch (failure) {
    wentWrong(failed, failure);
  }
  await redrawn();
}

export const undoDone = (done: Extract<Undoable, { kind: 'done' }>): Promise<void> =>
  undoDeed(done, 'Could not put that back.', async () => {
    for (const threadId of [done.threads].flat()) await call(vtr.setDone(done.accountId, threadId, false));
  });

export const undoSnooze = (later: Extract<Undoable, { kind: 'later' }>): Promise<void> =>
  undoDeed(later, 'Could not bring that back.', () => call(vtr.snooze(later.accountId, later.threadId, null)));

export const snoozeThread = (row: Conversation, until: number): Promise<void> =>
  fileAway(row, {
    ask: (account, threadId) => vtr.snooze(account, threadId, until),
    failed: 'Could not put that away.',
    tell: (_answer, accountId) =>
      offerUndo(`Put away until ${shortTime(until)}`, { kind: 'later', accountId, threadId: row.threadId }),
  });

export const junkIt = (row: Conversation): Promise<void> =>
  fileAway(row, {
    ask: vtr.junk,
    failed: 'Could not move that to Junk.',
    tell: ({ moved, sender }) =>
      sayMoved(moved, sender ? `Moved to Junk. New mail from ${sender} goes there too.` : 'Moved to Junk.'),
  });

export const notJunk = (row: Conversation): Promise<void> =>
  fileAway(row, {
    ask: vtr.notJunk,
    failed: 'Could not move that back to your inbox.',
    tell: ({ moved, sender }) =>
      sayMoved(moved, sender ? `Back in your inbox. Mail from ${sender} stays there now.` : 'Back in your inbox.'),
  });

const JUNK_NAME = /(?:^|[/.])(?:junk|spam|junk e-?mail|junk mail|bulk mail)$/i;

/** The reader then offers the way back. */
export const isJunkFolder = (name: string): boolean => folderKinds.get(name) === 'junk' || JUNK_NAME.test(name);

export async function muteConversation(row: Conversation, on: boolean): Promise<void> {
  if (on) {
    return fileAway(row, {
      ask: (account, threadId) => vtr.setMuted(account, threadId, true),
      failed: 'Could not mute that conversation.',
      tell: () => said('Muted. New replies go straight to Done.'),
    });
  }
  try {
    await call(vtr.setMuted(acctOf(row), row.threadId, false));
    said('Unmuted. New replies come to you again.');
  } catch (failure) {
    wentWrong('Could not unmute that conversation.', failure);
  }
}

/** What a key or a menu command acts on: the focused row, else the open conversation. */
export function targetThread(): Row | null {
  const focused = document.activeElement?.closest<HTMLElement>('#list .msg[data-index]');
  return focused ? (items[Number(focused.dataset.index)] ?? null) : openRow();
}

/** A conversation of Recently done comes back into its court. */
export async function putBack(button: HTMLButtonElement, accountId: number, threadId: string): Promise<void> {
  button.disabled = true;
  const offered = undoable;
  try {
    await call(vtr.setDone(accountId, threadId, false));
    undoIsPast(offered);
    await refreshList();
  } catch (failure) {
    button.disabled = false;
    wentWrong('Could not put that back in the inbox.', failure);
  }
}
