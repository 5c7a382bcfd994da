import type { OutboxRow } from '@veltrane/desktop-core/records';
import { call } from '../../kit/call.ts';
import { $, fillIfChanged, onPress, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said, sayShort } from '../../kit/notices.ts';
import { counted, IN_DRAFTS } from '../../kit/words.ts';
import { accounts } from '../state.ts';
import { mailboxesOnScreen } from './every-mailbox.ts';

/** Nobody tells the page that a message has gone, so the line looks again while something waits. */
const SOONEST_LOOK_MS = 5000;
const LATEST_LOOK_MS = 60_000;

let nextLook: ReturnType<typeof setTimeout> | undefined;
let looks = 0;
/** Shows the same entries, while it is open. */
let followInView: (entries: OutboxRow[]) => void = () => {};

export function whenOutboxRead(follow: typeof followInView): void {
  followInView = follow;
}

/** Every mailbox's outbox: what went wrong is the person's business, whichever mailbox is in hand. */
export const outboxEverywhere = async (): Promise<OutboxRow[]> =>
  (await Promise.all(accounts.map(({ id }) => call(vtr.outbox(id))))).flat();

/** Messages on their way out are shown with the mailbox they go from. */
export const waitsHere = ({ state, account_id }: OutboxRow): boolean =>
  (state === 'queued' || state === 'sending') && mailboxesOnScreen().includes(account_id);

/** Redraws the line above the list that tells what waits to be sent and what went wrong. */
export async function refreshOutbox(): Promise<void> {
  const look = ++looks;
  const entries = await outboxEverywhere();
  if (look !== looks) return;
  paintOutboxLine(entries);
  followInView(entries);
}

function paintOutboxLine(entries: OutboxRow[]): void {
  const waiting = entries.filter(waitsHere).length;
  const look = entries.map(({ id, state, last_error }) => [id, state, last_error]);
  fillIfChanged($('outbox-line'), [waiting, look], () => fillOutboxLine(entries, waiting));
  lookAgain(entries.filter(({ state }) => state === 'queued' || state === 'sending'));
}

function fillOutboxLine(entries: OutboxRow[], waiting: number): void {
  const line = $('outbox-line');
  const inState = (...states: OutboxRow['state'][]) => entries.filter(({ state }) => states.includes(state));
  const unsure = inState('unknown');
  const [partly] = inState('sent').filter(({ last_error }) => last_error);
  const [failed, ...others] = inState('failed');
  line.classList.toggle('unsure', Boolean(unsure.length || partly || failed));
  line.hidden = false;
  if (unsure.length > 0) {
    sayShort(
      line,
      `${counted(unsure.length, 'message')} may or may not have been sent — we were interrupted before we could tell. Check your Sent folder before sending again.`,
    );
    if (failed) line.append(` ${others.length + 1} could not be sent.`);
    // A press on the line itself opens the outbox, where each can be settled.
    line.append(' ', textButton('Settle it'));
  } else if (partly) {
    sayShort(line, partly.last_error);
    line.append(
      ' ',
      lineButton('Got it', () => call(vtr.clearSendNote(partly.account_id, partly.id))),
    );
  } else if (failed) {
    sayShort(line, `${others.length + 1} could not be sent: ${failed.last_error ?? 'no reason given'}`);
    line.append(
      ' ',
      lineButton('Try again', async () => {
        const answer = await call(vtr.retrySend(failed.account_id, failed.id));
        if (!answer.queued) throw new Error(answer.reason);
      }),
      ' ',
      lineButton('Throw it away', async () => {
        const { inDrafts } = await call(vtr.discardSend(failed.account_id, failed.id));
        if (inDrafts) said(IN_DRAFTS);
      }),
    );
  } else if (waiting > 0) {
    line.textContent = `${waiting} waiting to send.`;
  } else {
    line.hidden = true;
  }
}

function lookAgain(onTheirWay: OutboxRow[]): void {
  clearTimeout(nextLook);
  if (onTheirWay.length === 0) return;
  const due = Math.min(...onTheirWay.map(({ send_after }) => send_after)) - Date.now();
  const wait = Math.min(Math.max(due, SOONEST_LOOK_MS), LATEST_LOOK_MS);
  nextLook = setTimeout(() => refreshOutbox().catch(() => {}), wait);
}

function lineButton(label: string, act: () => Promise<unknown>): HTMLButtonElement {
  const button = textButton(label, 'btn btn-sm btn-quiet outbox-dismiss');
  onPress(button, async () => {
    button.disabled = true;
    await act().catch((failure) => wentWrong('The outbox could not be changed.', failure));
    await refreshOutbox().catch(() => {});
    button.disabled = false;
  });
  return button;
}
