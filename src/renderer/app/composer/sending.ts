import type { ComposedMessage } from '../../../bridge/operations/drafts.ts';
import type { SendQueued } from '../../../bridge/operations/sending.ts';
import { call, messageOf, Refusal } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { tomorrowMorning } from '../../kit/times.ts';
import { namesOf } from '../../kit/words.ts';
import { refreshOutbox } from '../list/outbox-line.ts';
import { accountId, addressOfMailbox } from '../state.ts';
import { offerUndo } from '../undo.ts';
import { askBeforeSending, disarmSend, sendAsked } from './asked.ts';
import { missingFiles, missNoLonger, paintAttachments } from './attachments.ts';
import { COPY_BOXES, hideComposer, lockFields, paintCopyRows } from './card.ts';
import { afterDraftChange } from './draft-count.ts';
import { keepInDrafts } from './keeping.ts';
import { noteComposer, sayInComposer } from './notes.ts';
import { bodyAsSent } from './rich-text.ts';
import { addressBox, composerSnapshot } from './snapshot.ts';
import { type Writing, writing } from './state.ts';
import { writtenText } from './written-text.ts';

/** Whole words that mean a file was meant to go with the message. */
const MEANT_TO_ATTACH = /\b(?:attached|attaching|attachments?|enclosed)\b/i;

/** What is worth asking once before the message goes. Nothing here refuses. */
function whatToSayBeforeSending({ attached }: Writing): string | null {
  const missing = missingFiles(attached);
  if (missing.length > 0) return `Not attached any more: ${namesOf(missing)}. Press Send again to go without.`;
  if ($('c-subject', HTMLInputElement).value.trim() === '') {
    return 'This message has no subject. Press Send again to send it without one.';
  }
  const own = bodyAsSent();
  for (const quote of own.querySelectorAll('blockquote')) quote.remove();
  return attached.length === 0 && MEANT_TO_ATTACH.test(writtenText(own))
    ? 'This message mentions an attachment and has none. Press Send again to send it as it is.'
    : null;
}

/** Worked out at the moment of sending. Null: after the usual undo window. */
export function scheduledFor(choice: string): number | null {
  if (choice === 'later') return Date.now() + 60 * 60 * 1000;
  if (choice === 'morning') return tomorrowMorning();
  if (choice !== 'tonight') return null;
  const evening = new Date();
  if (evening.getHours() >= 18) evening.setDate(evening.getDate() + 1);
  return evening.setHours(18, 0, 0, 0);
}

/** One press of Send. It queues the message and never sends it. */
export async function sendDraft(): Promise<void> {
  const sent = writing;
  // Here and not on the button: keys press it too, and two copies could never be told apart later.
  if (!sent || sent.sending) return;
  if (COPY_BOXES.some((copy) => $(`${copy}-row`).hidden && addressBox(copy).value.trim())) {
    paintCopyRows();
    noteComposer('Check Cc and Bcc, then press Send again.');
    return;
  }
  const question = sendAsked === null ? whatToSayBeforeSending(sent) : null;
  if (question) {
    askBeforeSending(question);
    return;
  }
  disarmSend();
  sayInComposer(null);
  missNoLonger(sent);
  paintAttachments();
  await queue(sent);
}

async function queue(sent: Writing): Promise<void> {
  const hadFocus = document.activeElement;
  const from = $('c-from', HTMLSelectElement);
  const chosen = from.value;
  const when = $('c-when', HTMLSelectElement).value;
  sent.sending = true;
  lockFields(true);
  await sent.underway;
  await sent.autosave.ready();
  let queued: SendQueued | null = null;
  let refusal: unknown = null;
  // When the message could not be moved to the mailbox that was chosen, the composer says so, and Send is pressed again.
  if (sent === writing && from.value === chosen) {
    sent.autosave.hold();
    try {
      queued = await call(vtr.send(sent.account, composedMessage(when)));
    } catch (failure) {
      refusal = failure;
      sent.autosave.release(draftIn(failure));
    }
  }
  sent.sending = false;
  if (queued) {
    sent.autosave.forget();
    if (sent === writing) hideComposer();
    offerTakingBack(sent.account, queued, when);
    await Promise.all([refreshOutbox().catch(() => {}), afterDraftChange()]);
  } else if (sent === writing) {
    lockFields(false);
    if (hadFocus instanceof HTMLElement) hadFocus.focus();
    if (refusal) sayInComposer(messageOf(refusal), 'err-box');
  } else {
    const isKept = await keepInDrafts(sent.autosave, 'Your message was not sent, and could not be kept in Drafts.');
    if (isKept) wentWrong('Your message was not sent. It is in Drafts.', refusal);
  }
}

function composedMessage(when: string): ComposedMessage {
  const { kind, bodyText, bodyHtml, ...fields } = composerSnapshot();
  return { ...fields, text: bodyText, html: bodyHtml, sendAt: scheduledFor(when) };
}

/** A refusal names the draft that holds the words, also when none was saved before. */
function draftIn(failure: unknown): number | null {
  const { draftId }: { draftId?: unknown } = Object(failure instanceof Refusal ? failure.detail : null);
  return typeof draftId === 'number' ? draftId : null;
}

function offerTakingBack(account: number, queued: SendQueued, when: string): void {
  const { id, subject } = queued;
  const address = addressOfMailbox(account) || 'another mailbox';
  // The line above the list shows only what waits in the mailbox in hand.
  const from = account === accountId ? '' : ` · from ${address}`;
  const saying = `${whatHappens(queued, when)}: ${subject || '(no subject)'}${from}`;
  offerUndo(saying, { kind: 'send', accountId: account, entryId: id });
}

function whatHappens({ scheduled, sendAfter }: SendQueued, when: string): string {
  if (!scheduled) return 'Sending';
  // Chosen after six, this evening is the next one.
  const isNextDay = when === 'tonight' && new Date(sendAfter).toDateString() !== new Date().toDateString();
  return isNextDay ? 'Scheduled for tomorrow, 6pm' : 'Scheduled';
}

onPress($('c-send'), sendDraft);
