/*
 * Checks that replies which came by mail are announced on the card of their meeting and go into it
 * with one press. One reply per guest is put straight into the store, then the card is opened and
 * `read` gives what it says before and after the press. The messages must be stored before the
 * card opens, and they are deleted at the end.
 */
import { built } from '../../frame.ts';
import { INBOX } from '../seed-messages.ts';
import type { CheckTools } from '../tools.ts';
import { dentist, openDentist, storedAnswers } from './calendar-steps.ts';
import { movedMeeting } from './moved-meeting.ts';

/** The first number of the replies, above those of every sample. */
const REPLY_UID = 501;

/** Answers that came by mail are noticed where the meeting is, and one press puts them all into it. */
export async function waitingAnswers(t: CheckTools): Promise<void> {
  const store = built('store');
  const { accountId } = t;
  const { uid: meeting, attendees } = dentist();
  const guests = attendees.map(({ address }) => address);
  // Two guests get the numbers 501 and 502. The meeting's UID stands both in the row and in the
  // calendar text of the blob, so the two agree about which meeting is answered.
  for (const [nth, guest] of guests.entries()) {
    store.putMessage({
      accountId,
      ...INBOX,
      uid: REPLY_UID + nth,
      blobHash: store.putBlob(Buffer.from(replyOf(guest, meeting))),
      bodyComplete: true,
      subject: 'Accepted: Dentist',
      fromAddr: guest,
      dateUtc: Date.now(),
      messageId: `<reply-${nth}@example.org>`,
      calendarUid: meeting,
      calendarMethod: 'REPLY',
    });
  }
  await openDentist(t);
  await t.until(({ $ }) => $('ev-unrecorded').offsetHeight > 0);
  const waiting = await read(t);
  // Joining with " and " gives the right sentence for two guests, the number that the stored
  // answers below expect as well.
  t.say(
    waiting.line === `${guests.join(' and ')} have answered, and it is not in this meeting yet.`,
    'a meeting says whose answers have come',
    waiting.line,
  );
  // Read from the store and not from the card, to show that opening the card has changed nothing
  // yet.
  const stored = storedAnswers();
  t.say(stored === 'NEEDS-ACTION, NEEDS-ACTION', '⛔ and takes none by itself', stored);

  await t.press('[data-action="record-replies"]');
  // This line coming into view is taken as the sign that the press has been dealt with. The
  // answers are read after that.
  await t.until(({ $ }) => $('event-error').offsetHeight > 0);
  const recorded = await read(t);
  t.say(recorded.answers === 'coming, coming', 'one press records them all', recorded.answers);
  t.say(recorded.line === '', 'and nothing waits any more', recorded.line);

  // Takes away every message of this account from 501 upwards, which spares the samples as long as
  // their numbers stay below.
  store.db.prepare('DELETE FROM messages WHERE account_id = ? AND uid >= ?').run(accountId, REPLY_UID);
  await t.press('#event-close');
}

// Which ends with nobody's answer.
waitingAnswers.after = [movedMeeting];

/** As some programs send it: nothing but the calendar's text, and no version. */
const replyOf = (guest: string, meeting: string): string =>
  [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'METHOD:REPLY',
    'BEGIN:VEVENT',
    `UID:${meeting}`,
    'DTSTART:20260901T090000Z',
    `ATTENDEE;PARTSTAT=ACCEPTED:mailto:${guest}`,
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n');

/**
 * The text of a hidden line can still be in the page, so the line counts as empty unless it has
 * height.
 */
const read = (t: CheckTools): Promise<{ line: string; answers: string }> =>
  t.page(({ $ }) => ({
    line: $('ev-unrecorded').offsetHeight > 0 ? $('ev-unrecorded-says').textContent : '',
    answers: [...$('ev-answers').querySelectorAll('.ev-answer')].map(({ textContent }) => textContent).join(', '),
  }));
