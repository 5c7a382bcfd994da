import type { MessageInvitation } from '../../../bridge/operations/invitations.ts';
import { call } from '../../kit/call.ts';
import { icon, make, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { neighbours } from '../../kit/neighbours.ts';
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

/** Puts a card above the body of a message that carries a meeting. */
export async function paintInvite(body: HTMLElement, message: ReadMessage): Promise<void> {
  const meeting = await call(vtr.invite(message.accountId, message));
  if (meeting) body.before(inviteCard(meeting, message));
}

function inviteCard(meeting: MessageInvitation, message: ReadMessage): HTMLElement {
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
  if (cancelled) card.append(make('p', 'invite-cancelled', 'This meeting has been cancelled.'));
  else if (method.toUpperCase() === 'REPLY') card.append(make('p', '', guestAnswer(meeting)));
  // An answer is first written into the calendar.
  else if (neighbours.calendar) card.append(answerRow(message));
  return card;
}

function guestAnswer({ attendees: [guest] }: MessageInvitation): string {
  if (!guest?.address) return 'Somebody answered this meeting.';
  const status = guest.status ?? '';
  return `${guest.name || guest.address} ${ANSWER_WORDS[status.toUpperCase()] ?? `answered ${status.toLowerCase()}`}.`;
}

function answerRow(message: ReadMessage): HTMLElement {
  const buttons = ANSWERS.map(([answer, label]) => {
    const button = textButton(label);
    button.addEventListener('click', () => void send(answer, label));
    return button;
  });
  const row = make('div', 'button-row', ...buttons);
  const enable = (on: boolean): void => {
    for (const button of buttons) button.disabled = !on;
  };
  const send = async (answer: string, label: string): Promise<void> => {
    enable(false);
    try {
      await call(vtr.answerInvite(message.accountId, message, answer));
    } catch (failure) {
      enable(true);
      return wentWrong('Could not put that reply in your outbox.', failure);
    }
    row.replaceWith(make('p', '', `${label} — the reply is in your outbox.`));
    await refreshOutbox().catch(() => {});
  };
  return row;
}
