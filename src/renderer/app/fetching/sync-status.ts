import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { said, unsaid } from '../../kit/notices.ts';
import { counted } from '../../kit/words.ts';
import { refreshList } from '../list/refresh.ts';
import { mailboxOnScreen } from '../on-screen.ts';

/** What is read of a fetch's outcome. */
interface Fetched {
  fetched?: number;
  complete?: boolean;
  older?: boolean;
  window?: number;
  refillLeft?: number;
  refillGivenUp?: number;
}

/** What the status line last said of a fetch. */
let saidOfFetch = '';

export function sayOfFetch(words: string): void {
  saidOfFetch = words;
  said(words);
}

/** What holds until mail is fetched again, and since when. At first: what the page says as it opens. */
let untilFetched = { words: $('sync-line').textContent, since: 0 };

/** For what the next fetch that works makes untrue, whoever asks for it. */
export function sayUntilFetched(words: string): void {
  untilFetched = { words, since: Date.now() };
  sayOfFetch(words);
}

/** Whether the status line has nothing better to say than how this fetch went. */
export function isOutdatedBy(fetchedAt: number): boolean {
  const words = $('sync-line').textContent;
  return words === '' || (words === untilFetched.words && fetchedAt > untilFetched.since);
}

/** It was about another mailbox than the one in hand now. */
export const forgetFetchSaid = (): void => unsaid(saidOfFetch);

/** Says how a fetch of the mailbox in hand went, and offers older mail when there is some. */
export function paintSyncStatus(result: Fetched): void {
  const { fetched = 0, complete, older, window, refillLeft, refillGivenUp } = result;
  const upToDate = older ? `Up to date · newest ${window}` : 'Up to date';
  const givenUp = Number(refillGivenUp) || 0;
  const waiting = Math.max(0, (Number(refillLeft) || 0) - givenUp);
  const parts = [complete === false ? `${fetched} fetched · more still to come` : `${upToDate} · ${fetched} new`];
  if (waiting > 0) {
    parts.push(`${counted(waiting, 'message is', 'messages are')} still waiting for their contents`);
  }
  if (givenUp > 0) parts.push(`${counted(givenUp, 'message')} could not be downloaded from the server`);
  sayOfFetch(parts.join(' · '));
  paintOlder(result);
}

/** The offer below the list to go further back. It belongs to one mailbox: null hides it. */
export function paintOlder(result: Fetched | null): void {
  $('older').hidden = result?.older !== true;
  if (result?.older) $('older-note').textContent = `This computer has the newest ${result.window}.`;
}

async function getOlderMail(): Promise<void> {
  const asked = mailboxOnScreen();
  if (typeof asked !== 'number') return;
  const button = $('older-get', HTMLButtonElement);
  button.disabled = true;
  $('older-note').textContent = 'Fetching older mail…';
  try {
    const result = await call(vtr.fetchOlder(asked));
    if (mailboxOnScreen() !== asked) return;
    if (result.skipped) {
      $('older-note').textContent = result.reason;
      return;
    }
    await refreshList();
    if (mailboxOnScreen() === asked) paintOlder(result);
  } catch {
    if (mailboxOnScreen() === asked) $('older-note').textContent = 'Could not fetch older mail. Try again.';
  } finally {
    button.disabled = false;
  }
}

$('older-get').addEventListener('click', getOlderMail);
