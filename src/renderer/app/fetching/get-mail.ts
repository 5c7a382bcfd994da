import type { SyncOutcome } from '../../../bridge/operations/fetching.ts';
import { call, codeOf, messageOf } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { nothingWrong, wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { mailboxOnScreen } from '../on-screen.ts';
import { refreshFolders } from '../rail/folders.ts';
import { paintMailboxAlert } from '../rail/mailbox-alert.ts';
import { passwordRefused, refusedSaid, rejectedPassword } from '../refused-sign-in.ts';
import { accounts, unified } from '../state.ts';
import { paintSyncStatus } from './sync-status.ts';

export const COULD_NOT = 'Could not fetch mail.';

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
  said('Connecting…');
  if (here === 'all') await fetchEvery();
  else await fetchOne(here);
  if (mailboxOnScreen() === here) freeGetMail();
}

async function fetchOne(mailbox: number): Promise<void> {
  try {
    const outcome = await fetchInbox(mailbox);
    if (mailboxOnScreen() === mailbox) {
      nothingWrong();
      if (outcome.skipped) said(outcome.reason);
      else paintSyncStatus(outcome);
      await refreshList();
    }
    void fetchTheRest([mailbox]);
  } catch (failure) {
    if (mailboxOnScreen() !== mailbox) return;
    said(COULD_NOT);
    wentWrong(COULD_NOT, failure, syncNow);
  }
}

/** One mailbox after the other; a failure never stops those after it. */
async function fetchEvery(): Promise<void> {
  const outcomes: SyncOutcome[] = [];
  let failed: { email: string; why: unknown } | null = null;
  for (const { id, email } of accounts) {
    try {
      outcomes.push(await fetchInbox(id));
    } catch (why) {
      failed ??= { email, why };
    }
  }
  if (unified()) {
    if (failed) {
      said(COULD_NOT);
      wentWrong(`Could not fetch mail for ${failed.email}.`, failed.why, syncNow);
    } else {
      nothingWrong();
      said(sumOf(outcomes));
    }
    await refreshList().catch(() => {});
  }
  void fetchTheRest(accounts.map(({ id }) => id));
}

function sumOf(outcomes: SyncOutcome[]): string {
  const fetched = outcomes.flatMap((outcome) => (outcome.skipped ? [] : [outcome]));
  const total = fetched.reduce((sum, outcome) => sum + outcome.fetched, 0);
  if (fetched.some(({ complete }) => !complete)) return `${total} fetched · more still to come`;
  const newest = fetched.some(({ older }) => older) ? ' · newest mail only' : '';
  return `Up to date${newest} · ${total} new`;
}

/** Any answer proves that the sign-in works again, and some refusals that it does not. */
async function fetchInbox(mailbox: number): Promise<SyncOutcome> {
  try {
    const outcome = await call(vtr.syncNow(mailbox));
    refusedSaid.delete(mailbox);
    if (rejectedPassword.delete(mailbox)) paintMailboxAlert();
    return outcome;
  } catch (failure) {
    if (passwordRefused(codeOf(failure))) {
      rejectedPassword.add(mailbox);
      refusedSaid.set(mailbox, messageOf(failure));
      paintMailboxAlert();
    }
    throw failure;
  }
}

/**
 * Every chosen folder, quietly: a shared or broken one must not make the inbox look broken. It also brings back what
 * was moved on the server, which numbers it afresh.
 */
export async function fetchTheRest(mailboxes: number[]): Promise<void> {
  for (const id of mailboxes) await vtr.syncDeep(id).catch(() => {});
  await Promise.all([refreshList(), refreshFolders()]).catch(() => {});
}

$('btn-sync').addEventListener('click', () => void syncNow());
