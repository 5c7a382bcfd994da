import type { FetchedWindow, SkippedFetch, SyncOutcome } from '../../../bridge/operations/fetching.ts';
import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import type { Pushes } from '../../../bridge/operations/pushes.ts';
import { call, codeOf, messageOf } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { nothingWrong, notWrongAnyMore, wentWrong } from '../../kit/failure.ts';
import { counted } from '../../kit/words.ts';
import { refreshList } from '../list/refresh.ts';
import { mailboxOnScreen } from '../on-screen.ts';
import { refreshFolders } from '../rail/folders.ts';
import { paintMailboxAlert } from '../rail/mailbox-alert.ts';
import { passwordRefused, refusedSaid, rejectedPassword } from '../refused-sign-in.ts';
import { accountId, accounts, unified } from '../state.ts';
import {
  forgetFetchSaid,
  isOutdatedBy,
  paintOlder,
  paintSyncStatus,
  sayOfFetch,
  sayUntilFetched,
} from './sync-status.ts';

const COULD_NOT = 'Could not fetch mail.';

/** Fetches that failed, and what the alert says of each. Without a mailbox: one that nobody asked for. */
let failures: { mailbox: number | null; what: string; at: number }[] = [];

const noteFailure = (mailbox: number | null, what: string): void =>
  void failures.push({ mailbox, what, at: Date.now() });

/** Why nothing can be fetched, although nobody asked for it. */
export function fetchingStopped(why: string): void {
  noteFailure(null, COULD_NOT);
  wentWrong(COULD_NOT, why, syncNow);
}

const getMailButton = (): HTMLButtonElement => $('btn-sync', HTMLButtonElement);

/** A fetch of the mailbox that was left does not hold up the next one. */
export function freeGetMail(): void {
  getMailButton().disabled = false;
}

/** Fetches the mailbox in hand, or every one in All mailboxes. Says its own failures. */
export async function syncNow(): Promise<void> {
  const here = mailboxOnScreen();
  if (here === null) return;
  getMailButton().disabled = true;
  sayOfFetch('Connecting…');
  if (here === 'all') await fetchEvery();
  else await fetchOne(here);
  if (mailboxOnScreen() === here) freeGetMail();
}

/** A fetch of a mailbox that was left goes on, and nobody here asked how far it is. */
export function sayProgress({ done, total, fetched }: Pushes['vtr:sync-progress']): void {
  if (getMailButton().disabled) sayOfFetch(`Fetching… ${done} of ${total} · ${counted(fetched, 'message')}`);
}

async function fetchOne(mailbox: number): Promise<void> {
  try {
    let outcome = await fetchInbox(mailbox);
    if (outcome.skipped) {
      if (mailboxOnScreen() === mailbox) sayOfFetch(outcome.reason);
      outcome = await fetchInbox(mailbox, { after: outcome });
    }
    if (mailboxOnScreen() === mailbox) {
      nothingWrong();
      paintSyncStatus(outcome);
      await refreshList();
    }
    void fetchTheRest([mailbox]);
  } catch (failure) {
    if (mailboxOnScreen() !== mailbox) return;
    sayUntilFetched(COULD_NOT);
    wentWrong(COULD_NOT, failure, syncNow);
  }
}

/** One mailbox after the other, those that are busy last; a failure never stops those after it. */
async function fetchEvery(): Promise<void> {
  const fetched: FetchedWindow[] = [];
  let failed: { what: string; why: unknown } | null = null;
  const turns: { id: number; email: string; after?: SkippedFetch }[] = [...accounts];
  for (const { id, email, after } of turns) {
    const what = `Could not fetch mail for ${email}.`;
    try {
      const outcome = await fetchInbox(id, { what, after });
      if (outcome.skipped) turns.push({ id, email, after: outcome });
      else fetched.push(outcome);
    } catch (why) {
      failed ??= { what, why };
    }
  }
  if (unified()) {
    if (failed) {
      sayUntilFetched(COULD_NOT);
      wentWrong(failed.what, failed.why, syncNow);
    } else {
      nothingWrong();
      sayOfFetch(sumOf(fetched));
    }
    await refreshList().catch(() => {});
  }
  void fetchTheRest(accounts.map(({ id }) => id));
}

function sumOf(fetched: FetchedWindow[]): string {
  const total = fetched.reduce((sum, outcome) => sum + outcome.fetched, 0);
  if (fetched.some(({ complete }) => !complete)) return `${total} fetched · more still to come`;
  const newest = fetched.some(({ older }) => older) ? ' · newest mail only' : '';
  return `Up to date${newest} · ${total} new`;
}

function signsInAgain(mailbox: number): void {
  refusedSaid.delete(mailbox);
  if (rejectedPassword.delete(mailbox)) paintMailboxAlert();
}

/** Mail is fetched by itself as well: what was said of it here may have passed. */
export function followFetches(): void {
  const isPast = ({ mailbox, at }: (typeof failures)[number]): boolean =>
    accounts.some(({ id, lastFetch }) => (mailbox ?? id) === id && lastFetch !== null && lastFetch.at > at);
  for (const { mailbox, what } of failures.filter(isPast)) {
    notWrongAnyMore(what);
    if (mailbox !== null) signsInAgain(mailbox);
  }
  failures = failures.filter((failure) => !isPast(failure));
  const here = mailboxesHere();
  const fetched = here.flatMap(({ lastFetch }) => lastFetch ?? []);
  const [only] = fetched;
  if (!only || fetched.length < here.length || !isOutdatedBy(Math.min(...fetched.map(({ at }) => at)))) return;
  if (unified()) sayOfFetch(sumOf(fetched));
  else paintSyncStatus(only);
}

const mailboxesHere = (): MailboxRecord[] => accounts.filter(({ id }) => unified() || id === accountId);

/** Another mailbox is on screen: what is said and offered of fetching is about that one. */
export function takeUpFetches(): void {
  forgetFetchSaid();
  paintOlder(unified() ? null : (mailboxesHere()[0]?.lastFetch ?? null));
  followFetches();
}

interface Asking {
  /** What is said when it fails. */
  what?: string;
  /** It was skipped before: this time it waits, and counts all that has come since. */
  after?: SkippedFetch;
}

/** Any answer proves that the sign-in works again, and some refusals that it does not. */
async function fetchInbox(mailbox: number, { what = COULD_NOT, after }: Asking = {}): Promise<SyncOutcome> {
  try {
    const outcome = await call(after ? vtr.syncAfterMove(mailbox) : vtr.syncNow(mailbox));
    if (after && !outcome.skipped) outcome.fetched = outcome.soFar - after.soFar;
    signsInAgain(mailbox);
    return outcome;
  } catch (failure) {
    noteFailure(mailbox, what);
    if (passwordRefused(codeOf(failure))) {
      rejectedPassword.add(mailbox);
      refusedSaid.set(mailbox, messageOf(failure));
      paintMailboxAlert();
    }
    throw failure;
  }
}

/** Every chosen folder, quietly: a shared or broken one must not make the inbox look broken. */
export const fetchTheRest = (mailboxes: number[]): Promise<void> =>
  fetchQuietly(mailboxes, async (mailbox) => {
    const { skipped } = await call(vtr.syncDeep(mailbox));
    if (!skipped) return;
    // It can be busy with less than a fetch, such as a search on the server. This one waits until it is free.
    await vtr.syncAfterMove(mailbox);
    await vtr.syncDeep(mailbox);
  });

/** Whoever tidies goes on, and each fetch signs in anew. */
const BETWEEN_FETCHES_MS = 2000;
const movedIn = new Set<number>();
let isFetchingMoved = false;

/** Brings back what was moved on the server, which numbers it afresh: at once, and then all that was moved meanwhile. */
export async function fetchMoved(mailboxes: number[]): Promise<void> {
  for (const id of mailboxes) movedIn.add(id);
  if (isFetchingMoved) return;
  isFetchingMoved = true;
  while (movedIn.size > 0) {
    const now = [...movedIn];
    movedIn.clear();
    await fetchQuietly(now, vtr.syncAfterMove);
    await new Promise((over) => setTimeout(over, BETWEEN_FETCHES_MS));
  }
  isFetchingMoved = false;
}

async function fetchQuietly(mailboxes: number[], fetch: (mailbox: number) => Promise<unknown>): Promise<void> {
  for (const id of mailboxes) await fetch(id).catch(() => {});
  await Promise.all([refreshList(), refreshFolders()]).catch(() => {});
}

$('btn-sync').addEventListener('click', () => void syncNow());
