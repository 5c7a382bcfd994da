import { FileFault, type Store } from '@veltrane/desktop-core';
import { isOffline } from '../../sync/refusals.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { SITE_SHOTS } from '../switches.ts';
import { send } from '../windows/push.ts';
import { lookAgain, triage } from './look-again.ts';

const log = tagged('sync');
const report = (failure: unknown): void => log(messageOf(failure));

/** Minutes between fetches. 0 is "only when asked". */
export const CHECK_CHOICES: readonly number[] = Object.freeze([2, 5, 10, 15, 30, 0]);
const USUAL_MINUTES = 10;

/** Never chosen means the usual pace and never 0: mail must not stop arriving because nothing was chosen. */
export function checkMinutes(): number {
  const stored = (frame.mailbox?.pref('sync_minutes') ?? '').trim();
  const minutes = stored === '' ? USUAL_MINUTES : Number(stored);
  return CHECK_CHOICES.includes(minutes) ? minutes : USUAL_MINUTES;
}

/** Counts the chosen pace anew from this moment. */
export function restartPoll(): void {
  if (frame.syncTimer) clearInterval(frame.syncTimer);
  const minutes = checkMinutes();
  frame.syncTimer = minutes === 0 ? null : setInterval(poll, minutes * 60_000);
}

/** Fetches every mailbox, all at the same time. Nobody waits for it and it never opens a dialog. */
export function poll(): void {
  const { mailbox, store } = frame;
  if (mailbox && store && !SITE_SHOTS) fetchAll(mailbox, store).catch(report);
}

async function fetchAll(mailbox: Mailbox, store: Store): Promise<void> {
  for (const { id, hasPassword } of mailbox.list()) if (hasPassword) void fetchOne(mailbox, store, id);
}

/** A computer that has just woken has its network a moment later, and the next fetch can be half an hour away. */
const TRIED_AGAIN_MS = 20_000;
const LAST_TRIED_AGAIN_MS = 5 * 60_000;

/** One for each mailbox: every fetch begins the waits anew. */
const tryingAgain = new Map<number, NodeJS.Timeout>();

/** A server that cannot be reached comes back by itself, and nobody need hear of it. A full disk does not. */
async function fetchOne(mailbox: Mailbox, store: Store, accountId: number, wait = TRIED_AGAIN_MS): Promise<void> {
  clearTimeout(tryingAgain.get(accountId));
  try {
    await fetchAndTell(mailbox, store, accountId);
  } catch (failure) {
    report(failure);
    if (failure instanceof FileFault) send('vtr:fetch-trouble', failure.message);
    if (!isOffline(failure) || wait > LAST_TRIED_AGAIN_MS) return;
    const again = setTimeout(() => void fetchOne(mailbox, store, accountId, wait * 2), wait);
    tryingAgain.set(accountId, again.unref());
  } finally {
    lookAgain();
  }
}

async function fetchAndTell(mailbox: Mailbox, store: Store, accountId: number): Promise<void> {
  // Counted before the fetch begins: afterwards it would be compared with itself and nobody would be told of new mail.
  const began = waiting(mailbox, store, accountId, Date.now());
  const wasRefilling = store.refilling().lists > 0;
  await mailbox.sync(accountId, {
    deep: true,
    onFetched({ incoming }) {
      if (incoming === 0) return;
      send('vtr:mail-arrived', { accountId, fetched: incoming });
      // While lists are filled anew, mail turns up in them that came long ago.
      if (wasRefilling || store.refilling().lists > 0) return;
      try {
        notify(mailbox, store, accountId, began);
      } catch (failure) {
        report(failure);
      }
    },
  });
}

interface Waiting {
  /** What was put away until later than this is not counted. */
  now: number;
  count: number;
  leaving: Set<string>;
}

function waiting(mailbox: Mailbox, store: Store, accountId: number, now: number): Waiting {
  const leaving = mailbox.leaving(accountId);
  return { now, count: store.threadCounts({ ...triage(mailbox, accountId), now }).yours - leaving.size, leaving };
}

function notify(mailbox: Mailbox, store: Store, accountId: number, began: Waiting): void {
  // What came back from Later since then is no news.
  const { now } = began;
  const { count, leaving } = waiting(mailbox, store, accountId, now);
  const added = count - began.count;
  if (added <= 0) return;
  const newest = store
    .threads({ ...triage(mailbox, accountId), now, state: 'yours', limit: leaving.size + 1 })
    .find(({ threadId }) => !leaving.has(threadId));
  frame.notifier?.arrived({
    accountId,
    count: waiting(mailbox, store, accountId, Date.now()).count,
    added,
    from: added === 1 ? (newest?.from ?? null) : null,
    subject: newest?.subject ?? null,
  });
}
