import { $ } from '../../kit/elements.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { dropNote, noteComposer } from './notes.ts';

// What Discard and Send ask before they do it. The next press is the answer.

const ASKS_AGAIN = 'Press again to throw this message away. It will not be kept in Drafts.';

export const discardArmed = new SecondPress(() => {
  const isArmed = discardArmed.armedFor !== null;
  $('composer-discard').textContent = isArmed ? 'Throw it away' : 'Discard';
  if (isArmed) noteComposer(ASKS_AGAIN);
  else dropNote(ASKS_AGAIN);
});

export const disarmDiscard = (): void => discardArmed.disarm();

const SEND_ARMED_MS = 8000;

/** What Send has asked: the next press sends. */
export let sendAsked: string | null = null;
let sendDisarming: ReturnType<typeof setTimeout> | undefined;

export function askBeforeSending(question: string): void {
  sendAsked = question;
  noteComposer(question);
  sendDisarming = setTimeout(disarmSend, SEND_ARMED_MS);
}

export function disarmSend(): void {
  clearTimeout(sendDisarming);
  if (sendAsked !== null) dropNote(sendAsked);
  sendAsked = null;
}
