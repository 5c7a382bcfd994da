import type { ListAsk } from '@veltrane/desktop-core';
import { setBadge } from '../desktop/os.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { broadcast } from '../windows/push.ts';

/** Whatever changes within this time is told at once. */
const GATHERED_MS = 500;
/** A timer stands still while the computer sleeps, and knows nothing of a clock that is set. */
const LONGEST_WAIT_MS = 60_000;

/** Something about the mail changed, or may have: every window looks again, and so do the tray and the badge. */
export function lookAgain(): void {
  frame.lookTimer ??= setTimeout(tellEverybody, GATHERED_MS).unref();
}

function tellEverybody(): void {
  frame.lookTimer = null;
  if (frame.state.quitting) return;
  broadcast('vtr:mail-arrived', { accountId: 0, fetched: 0 });
  try {
    watchForDue();
    paintWaiting();
  } catch (failure) {
    tagged('lists')(messageOf(failure));
  }
}

/** What was put away comes back at its time, also when no mail is fetched. */
function watchForDue(): void {
  if (frame.dueTimer) clearTimeout(frame.dueTimer);
  const due = frame.store?.nextDue({ after: Date.now() }) ?? null;
  frame.dueTimer = due === null ? null : waitUntil(due);
}

function waitUntil(due: number): NodeJS.Timeout {
  const wait = Math.min(Math.max(due - Date.now(), 0), LONGEST_WAIT_MS);
  return setTimeout(() => {
    if (Date.now() < due) frame.dueTimer = waitUntil(due);
    else lookAgain();
  }, wait).unref();
}

/** Trash and Junk are left out, as in the page's own list: otherwise mail just deleted is announced as new. */
export const triage = (mailbox: Mailbox, accountId: number): ListAsk => ({
  accountId,
  skipFolders: mailbox.triageSkips(accountId),
});

function paintWaiting(): void {
  const waiting = waitingEverywhere();
  frame.tray?.setWaiting(waiting);
  setBadge(frame.mainWindow, waiting);
}

/** The conversations that wait on the person, in every mailbox: also in one whose password has stopped working. */
export function waitingEverywhere(): number {
  const { mailbox, store } = frame;
  if (!mailbox || !store) return 0;
  return mailbox.list().reduce((sum, { id }) => sum + store.threadCounts(triage(mailbox, id)).yours, 0);
}
