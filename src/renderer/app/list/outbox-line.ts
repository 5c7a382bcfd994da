import type { OutboxRow } from '@veltrane/desktop-core/records';
import { call } from '../../kit/call.ts';
import { $, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { counted } from '../../kit/words.ts';
import { accountId } from '../state.ts';

/** Nobody tells the page that a message has gone, so the line looks again while something waits. */
const SOONEST_LOOK_MS = 5000;
const LATEST_LOOK_MS = 60_000;

let nextLook: ReturnType<typeof setTimeout> | undefined;

/** Redraws the line above the list that tells what waits to be sent from the mailbox in hand. */
export async function refreshOutbox(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const entries = await call(vtr.outbox(mailbox));
  if (mailbox === accountId) paintOutboxLine(mailbox, entries);
}

function paintOutboxLine(mailbox: number, entries: OutboxRow[]): void {
  const line = $('outbox-line');
  const inState = (...states: OutboxRow['state'][]) => entries.filter(({ state }) => states.includes(state));
  const unsure = inState('unknown');
  const [partly] = inState('sent').filter(({ last_error }) => last_error);
  const [failed, ...others] = inState('failed');
  const waiting = inState('queued', 'sending');
  line.classList.toggle('unsure', Boolean(unsure.length || partly || failed));
  line.hidden = false;
  clearTimeout(nextLook);
  if (unsure.length > 0) {
    sayShort(
      line,
      `${counted(unsure.length, 'message')} may or may not have been sent — we were interrupted before we could tell. Check your Sent folder before sending again.`,
    );
  } else if (partly) {
    sayShort(line, partly.last_error);
    line.append(
      ' ',
      lineButton('Got it', () => call(vtr.clearSendNote(mailbox, partly.id))),
    );
  } else if (failed) {
    sayShort(line, `${others.length + 1} could not be sent: ${failed.last_error ?? 'no reason given'}`);
    line.append(
      ' ',
      lineButton('Try again', async () => {
        const answer = await call(vtr.retrySend(mailbox, failed.id));
        if (!answer.queued) line.textContent = answer.reason;
      }),
      ' ',
      lineButton('Throw it away', () => call(vtr.discardSend(mailbox, failed.id))),
    );
  } else if (waiting.length > 0) {
    line.textContent = `${waiting.length} waiting to send.`;
  } else {
    line.hidden = true;
  }
  if (waiting.length === 0) return;
  const due = Math.min(...waiting.map(({ send_after }) => send_after)) - Date.now();
  const wait = Math.min(Math.max(due, SOONEST_LOOK_MS), LATEST_LOOK_MS);
  nextLook = setTimeout(() => refreshOutbox().catch(() => {}), wait);
}

function lineButton(label: string, act: () => Promise<unknown>): HTMLButtonElement {
  const button = textButton(label, 'btn btn-sm btn-quiet outbox-dismiss');
  button.addEventListener('click', async () => {
    button.disabled = true;
    await act().catch((failure) => wentWrong('The outbox could not be changed.', failure));
    await refreshOutbox().catch(() => {});
  });
  return button;
}
