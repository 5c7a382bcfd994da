import type { CancellationApplied, ReplyApplied } from '../../../bridge/operations/calendar.ts';
import type { MessageInvitation } from '../../../bridge/operations/invitations.ts';
import { call } from '../../kit/call.ts';
import { icon, make, onPress, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { refreshOutbox } from '../list/outbox-line.ts';
import type { ReadMessage } from './read-message.ts';

const ANSWERS = [
  ['ACCEPTED', 'Accept'],
  ['TENTATIVE', 'Maybe'],
  ['DECLINED', 'Decline'],
] as const;

const ANSWER_WORDS: Record<string, string> = {
  ACCEPTED: 'accepted',
  DECLINED: 'declined',
  TENTATIVE: 'answered maybe',
};

type WhyNot<Answer> = Record<Exclude<Extract<Answer, { reason?: string }>['reason'], undefined>, string>;

const WHY_NOT_CANCELLED: WhyNot<CancellationApplied> = {
  'unknown-event': 'This meeting is not in your calendar, so there was nothing to take off.',
  'already-cancelled': 'It was already marked as cancelled in your calendar.',
  'stale-sequence':
    'This message is older than the version of the meeting you have, so it has been ignored rather than undoing a newer change.',
  'subscribed-calendar':
    'That meeting is in a calendar you subscribe to, so a change here would be undone the next time it refreshes. It will arrive when the calendar next updates.',
  'not-a-cancellation': 'This message does not call the meeting off, so nothing was changed.',
  'other-organiser': 'This did not come from the organiser, so nothing was changed.',
};

const WHY_NOT_APPLIED: WhyNot<ReplyApplied> = {
  'not-a-reply': 'This message is not an answer to a meeting.',
  'unknown-event': 'This answers a meeting that is not in your calendar.',
  'subscribed-calendar': 'That meeting is in a calendar you subscribe to, so it is not yours to update.',
  'no-attendee': 'This answer does not say who it is from.',
  'not-a-guest': 'This answer is from somebody who is not on the guest list, so nothing was changed.',
  'earlier-time': 'This answers an earlier time of the meeting, so nothing was changed.',
  'one-date': 'This answers one date of a series, so the answer for the whole series stays as it was.',
};

/** Puts a card above the body of a message that carries a meeting. There is nothing to answer on the person's own. */
export async function paintInvite(body: HTMLElement, message: ReadMessage, isOwn: boolean): Promise<void> {
  const meeting = await call(vtr.invite(message.accountId, message));
  if (meeting) body.before(inviteCard(meeting, isOwn ? null : message));
}

/** `answered` is the message that its buttons speak of; without one there are none. */
function inviteCard(meeting: MessageInvitation, answered: ReadMessage | null): HTMLElement {
  const { summary, when, location, repeats, repeatText, attendees, cancelled, method } = meeting;
  const card = make('section', cancelled ? 'invite invite-off' : 'invite');
  card.append(make('div', 'box-head', icon('clock'), make('strong', '', summary || 'Meeting')));
  card.append(make('p', 'invite-when', when));
  if (location) card.append(make('p', '', location));
  if (repeats) {
    const series = make('p', 'fine');
    const rule = repeatText ?? 'This meeting repeats';
    sayShort(series, `${rule}. The date above is the first one; the calendar shows the rest.`);
    card.append(series);
  }
  if (attendees.length > 0) card.append(make('p', 'fine', `${attendees.length} invited`));
  const isReply = method.toUpperCase() === 'REPLY';
  if (cancelled) card.append(make('p', 'invite-cancelled', 'This meeting has been cancelled.'));
  else if (isReply) card.append(make('p', '', guestAnswer(meeting)));
  if (answered) card.append((cancelled ? takeOffRow : isReply ? recordRow : answerRow)(answered));
  return card;
}

/** Nothing that came by mail changes the calendar before it is asked to. */
function diaryRow(label: string, press: () => Promise<string | null>): HTMLElement {
  const button = textButton(label);
  const row = make('div', 'button-row', button);
  onPress(button, async () => {
    button.disabled = true;
    const said = await press();
    if (said === null) {
      button.disabled = false;
      return;
    }
    const note = make('p', 'fine');
    sayShort(note, said);
    row.replaceWith(note);
  });
  return row;
}

const recordRow = (message: ReadMessage): HTMLElement =>
  diaryRow('Record this on the meeting', async () => {
    const answer = await call(vtr.applyReply(message.accountId, message)).catch(() => null);
    if (!answer) return 'That could not be recorded.';
    if (answer.reason) return WHY_NOT_APPLIED[answer.reason];
    return answer.applied ? 'Recorded. The meeting now shows this answer.' : 'That answer was already recorded.';
  });

const takeOffRow = (message: ReadMessage): HTMLElement =>
  diaryRow('Take it off my diary', async () => {
    try {
      const answer = await call(vtr.applyCancellation(message.accountId, message));
      return answer.applied ? 'Marked as cancelled in your calendar.' : WHY_NOT_CANCELLED[answer.reason];
    } catch (failure) {
      wentWrong('Could not mark that meeting as cancelled.', failure);
      return null;
    }
  });

function guestAnswer({ attendees: [guest] }: MessageInvitation): string {
  if (!guest?.address) return 'Somebody answered this meeting.';
  const status = guest.status ?? '';
  return `${guest.name || guest.address} ${ANSWER_WORDS[status.toUpperCase()] ?? `answered ${status.toLowerCase()}`}.`;
}

function answerRow(message: ReadMessage): HTMLElement {
  const buttons = ANSWERS.map(([answer, label]) => {
    const button = textButton(label);
    onPress(button, () => send(answer, label));
    return button;
  });
  const row = make('div', 'button-row', ...buttons);
  const answered = make('p');
  const enable = (on: boolean): void => {
    for (const button of buttons) button.disabled = !on;
  };
  const send = async (answer: string, label: string): Promise<void> => {
    enable(false);
    try {
      await call(vtr.answerInvite(message.accountId, message, answer));
    } catch (failure) {
      return wentWrong('Could not put that reply in your outbox.', failure);
    } finally {
      // Somebody may change their mind.
      enable(true);
    }
    answered.textContent = `${label} — the reply is in your outbox.`;
    row.after(answered);
    await refreshOutbox().catch(() => {});
  };
  return row;
}
