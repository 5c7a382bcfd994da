/*
 * Mails a meeting's guests from the open event card and records the replies that wait. Both
 * mailing buttons pass through one gate, which wants an open event, no unsaved changes, a
 * confirmed press and a mailbox, in that order. The card is locked while a call runs, and the
 * outcome is written on it only if it still shows the same event.
 */
import { call, why } from '../kit/call.ts';
import { $, onPress } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { counted } from '../kit/words.ts';
import { editorError, eventField, isCardChanged, isEventOpen, whileEventLocked } from './card.ts';
import { sayingHere } from './editor.ts';
import { cancelArmed, inviteArmed } from './event-buttons.ts';
import { refreshGuests } from './guests.ts';
import { paint } from './paint.ts';
import { cal, type EditedEvent } from './state.ts';

/** The second press of a button that mails the guests. They are told what is stored, so nothing unsaved may stand here. */
function pressed(armed: typeof inviteArmed, tell: (event: EditedEvent, mailbox: number) => Promise<unknown>): unknown {
  const { editing } = cal;
  const mailbox = neighbours.mail?.mailbox() ?? null;
  if (!editing) return;
  // Checked before the press is counted, and the button is disarmed, so a press made before the
  // edit cannot confirm one made after it.
  if (isCardChanged()) {
    armed.disarm();
    return editorError('Save your changes first.');
  }
  if (!armed.press(String(editing.id))) return;
  if (mailbox === null) return editorError('Add a mailbox first: invitations go out by mail.');
  return tell(editing, mailbox);
}

async function invite(event: EditedEvent, mailbox: number): Promise<void> {
  // Read before the wait, since the card may show another event by the time the call answers.
  const title = eventField('ev-summary').value || 'your meeting';
  const say = sayingHere();
  try {
    const note = eventField('ev-notes').value;
    const sent = await whileEventLocked(() => call(vtr.sendInvitations(mailbox, event.id, note)));
    // Without a mail view this is undefined, and the sentence about taking it back is left out.
    const isOffered = neighbours.mail?.offerTakeBack({
      entryId: sent.entryId,
      accountId: sent.accountId,
      saying: `Sending: invitation to ${title}`,
      // May run long after the card was closed. The invitation is forgotten in any case, but the
      // guests are redrawn only if the card is on that event.
      async onTakenBack() {
        await vtr.forgetInvited(sent.eventId, sent.undo);
        if (!isEventOpen(sent.eventId)) return;
        editorError('');
        await refreshGuests();
      },
    });
    // It waits for the undo window first, so nothing is called sent.
    const sentences = [`${sent.update ? 'Update queued' : 'Queued'} for ${counted(sent.invited, 'guest')}.`];
    // One answer gives "their answer has gone back", three give "their answers have gone back".
    if (sent.askedAgain > 0) {
      const answers = sent.askedAgain === 1 ? 'answer has' : 'answers have';
      sentences.push(`The time changed, so their ${answers} gone back to “no answer yet”.`);
    }
    if (isOffered) sentences.push('You can still take it back from the mail view.');
    // The offer to take it back already stands by now. Only the words for the card are dropped.
    if (!isEventOpen(event.id)) return;
    editorError(sentences.join(' '), 'fine');
    await refreshGuests();
  } catch (failure) {
    say(why(failure, 'Those invitations could not be sent.'));
  }
}

async function callMeetingOff(event: EditedEvent, mailbox: number): Promise<void> {
  const say = sayingHere();
  try {
    const note = eventField('ev-notes').value;
    const { told, marked } = await whileEventLocked(() => call(vtr.cancelMeeting(mailbox, event.id, note)));
    const off = marked ? ' The meeting is marked as cancelled.' : '';
    if (isEventOpen(event.id)) {
      editorError(`Queued for ${counted(told, 'guest')}.${off}`, 'fine');
      // Another press would be another message to everybody.
      for (const id of ['ev-cancel-meeting', 'ev-invite']) $(id).hidden = true;
    }
    // Runs even if the card has closed, since the grid may show the meeting as cancelled now.
    await paint();
  } catch (failure) {
    say(why(failure, 'That cancellation could not be sent.'));
  }
}

onPress($('ev-invite'), () => pressed(inviteArmed, invite));
onPress($('ev-cancel-meeting'), () => pressed(cancelArmed, callMeetingOff));

$('ev-record-replies').addEventListener('click', async () => {
  // The id is held for the whole run, as the card's event can change during the wait.
  const id = cal.editing?.id;
  if (id === undefined) return;
  const say = sayingHere();
  try {
    const { recorded } = await whileEventLocked(() => call(vtr.recordWaitingReplies(id)));
    await refreshGuests();
    say(recorded === 1 ? 'One answer recorded.' : `${recorded} answers recorded.`, 'fine');
  } catch (failure) {
    say(why(failure, 'Those answers could not be recorded.'));
  }
});
