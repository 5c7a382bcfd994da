/*
 * Follows one meeting with two guests through being announced, moved, announced again and refused
 * by the server. The event card is worked as a person would, and the store and the calendar are
 * then asked what they believe the guests hold. Each step starts from the state the one before
 * left: the move needs guests who were told, and the refusal needs a version that reached them.
 * The invitations left in the outbox are deleted at the end.
 */
import { SmtpError } from '../../../send/refusals.ts';
import { built } from '../../frame.ts';
import { type CheckTools, replaced } from '../tools.ts';
import { dentist, openDentist, storedAnswers } from './calendar-steps.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Guests who hold an earlier version are never forgotten: after a move, and when an invitation could not be sent. */
export async function movedMeeting(t: CheckTools): Promise<void> {
  const { id } = dentist();
  await openDentist(t);
  await tell(t);
  const { told, changedSince } = built('calendar').invitationState(id);
  t.say(told && !changedSince, 'guests who were just told are not behind');

  await checkMoved(t, id);
  await checkAskedAgain(t);
  await checkRefused(t, id);

  // Takes the invitations out again, then hides the undo bar and has the page read the outbox
  // anew, so that it shows nothing of them.
  built('store').db.prepare("DELETE FROM outbox WHERE subject LIKE 'Invitation:%'").run();
  await t.page(({ $, VtrMail }) => {
    $('undo').hidden = true;
    return VtrMail.refreshOutbox();
  });
  await t.press('#event-close');
}

/** Sends to the guests, and answers what the card says then. */
async function tell(t: CheckTools): Promise<string> {
  // The text is emptied first because the wait below takes any text for the answer: words from an
  // earlier step would end it at once. Both presses happen in one call, so the wait begins only
  // after the second.
  await t.page(({ $ }) => {
    $('event-error').textContent = '';
    for (let press = 0; press < 2; press++) $('ev-invite').click();
  });
  await t.until(({ $ }) => $('event-error').textContent !== '');
  return t.page(({ $ }) => $('event-error').textContent);
}

async function checkMoved(t: CheckTools, id: number): Promise<void> {
  await t.page(({ $ }) => {
    for (const [field, hour] of [
      ['ev-start', 'T16:'],
      ['ev-end', 'T17:'],
    ] as const) {
      const input = $(field, HTMLInputElement);
      // Changes the hour alone and keeps the day and the minutes: T14:30 becomes T16:30.
      input.value = input.value.replace(/T\d\d:/, hour);
    }
    $('ev-save').click();
  });
  // The class is waited for too, since the same element also carries other answers.
  await t.until(({ $ }) => $('event-error').className === 'note-box' && $('event-error').offsetHeight > 0);
  const seen = await t.page(({ $ }) => ({
    said: $('event-error').textContent,
    look: $('event-error').className,
    button: $('ev-invite').offsetHeight > 0 ? $('ev-invite').textContent.trim() : '',
  }));
  t.say(
    seen.said.includes('changed since the invitations went out') && seen.look === 'note-box',
    '⭐ saving a moved meeting says that its guests hold the old time',
    seen.said,
  );
  t.say(seen.button === 'Tell guests it changed', 'and the way to tell them is there', seen.button);
  const state = built('calendar').invitationState(id);
  t.say(state.changedSince && state.rescheduled, 'it is known to have moved, not only to have changed');
}

async function checkAskedAgain(t: CheckTools): Promise<void> {
  // Read before telling, because telling is what resets the answers: the acceptance has to be seen
  // first for its loss to mean anything.
  const before = storedAnswers();
  const said = await tell(t);
  const after = storedAnswers();
  t.say(said.includes('no answer yet'), 'telling them says that they are asked anew', said);
  t.say(
    before === 'ACCEPTED, NEEDS-ACTION' && after === 'NEEDS-ACTION, NEEDS-ACTION',
    '⛔ whoever accepted the old time has not accepted the new one',
    `${before}, then ${after}`,
  );
  const drawn = await t.page(({ $ }) =>
    [...$('ev-answers').querySelectorAll('.ev-answer')].map(({ textContent }) => textContent).join(', '),
  );
  t.say(drawn === 'no answer yet, no answer yet', 'the card shows it', drawn);
  const raw = built('store').db.prepare('SELECT raw FROM outbox WHERE id = ?').pluck().get(invitationOf(t)?.id);
  // Long lines in a calendar message are folded with a line break and a blank. They are joined
  // again first, or a PARTSTAT split in the middle would be matched only in part.
  const asked = String(raw)
    .replace(/\r\n[ \t]/g, '')
    .match(/PARTSTAT=[A-Z-]+/g)
    ?.join(', ');
  t.say(asked === 'PARTSTAT=NEEDS-ACTION, PARTSTAT=NEEDS-ACTION', '⛔ and so does the message to them', asked);
}

/** The newest in the outbox. */
const invitationOf = (t: CheckTools) =>
  built('store')
    .outbox({ accountId: t.accountId })
    .filter(({ subject }) => subject?.startsWith('Invitation:'))
    .toSorted((one, other) => other.id - one.id)[0];

async function checkRefused(t: CheckTools, id: number): Promise<void> {
  // An event that is missing or has no version yet counts as -1, below any version from 0 up.
  const version = () => built('store').getEvent(id)?.invited_sequence ?? -1;
  const held = version();
  await tell(t);
  const claimed = version();
  await refuseNewest(t);
  const state = invitationOf(t)?.state;
  t.say(state === 'failed', 'an invitation that the server refuses is given up', state);
  // With version 1 held, telling claims 2, the refusal has to bring back 1, and the retry below
  // has to make it 2 again. That the guests still count as told shows that the earlier invitation
  // was not forgotten along with the refused one.
  t.say(
    claimed > held && version() === held && built('calendar').invitationState(id).told,
    '⛔ its guests count as holding what reached them before',
    `${held}, ${claimed}, ${version()}`,
  );
  // The refusing connection ended with refuseNewest, so this attempt does not meet it.
  await built('mailbox').retrySend(t.accountId, invitationOf(t)?.id ?? 0);
  t.say(version() === claimed, 'tried again, it counts again', version());
}

/** Lets the server refuse the newest invitation, and nothing else that waits. */
async function refuseNewest(t: CheckTools): Promise<void> {
  const mailbox = built('mailbox');
  const others = built('store').db.prepare('UPDATE outbox SET send_after = send_after + ? WHERE id <> ?');
  const invitation = invitationOf(t)?.id;
  // One that runs already would be joined, with its own connection and its own time.
  await mailbox.flushOutbox(t.accountId);
  // Lasts until this method returns. Verifying succeeds and only the sending fails, so the refusal
  // falls on the message and not on the connection.
  using _server = replaced(mailbox, {
    connectSmtp: () => ({
      verify: async () => true,
      sendRaw: async () => {
        throw new SmtpError({ code: 'RECIPIENT_REJECTED', message: '550 no such user' });
      },
      close() {},
    }),
  });
  // Puts everything else off by a day. The flush below looks one minute ahead, so a message due
  // now becomes due in 24 hours and is passed over, while the invitation's own time is left as it
  // was.
  others.run(DAY_MS, invitation);
  try {
    await mailbox.flushOutbox(t.accountId, { now: Date.now() + 60_000 });
  } finally {
    // Takes the same day off the same rows, also when the flush throws, so the other messages keep
    // their times.
    others.run(-DAY_MS, invitation);
  }
}
