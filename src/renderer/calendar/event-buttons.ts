import type { EventRow } from '@veltrane/desktop-core/records';
import { $, relabel } from '../kit/elements.ts';
import { SecondPress } from '../kit/second-press.ts';
import { counted } from '../kit/words.ts';
import { guestList } from './card.ts';
import { cal } from './state.ts';

// Whatever reaches other people, or cannot be fetched back, takes two presses: the first says what the second will do.

let inviteRests = 'Send invitations';

const guestsCounted = (): string => {
  const count = guestList().length;
  return count === 0 ? 'the people who were invited' : counted(count, 'person', 'people');
};

function twoPresses(id: string, resting: () => string, asking: () => string): SecondPress {
  const armed: SecondPress = new SecondPress(() => {
    relabel($(id), armed.armedFor === null ? resting() : asking());
    $(id).classList.toggle('armed', armed.armedFor !== null);
  });
  return armed;
}

export const inviteArmed = twoPresses(
  'ev-invite',
  () => inviteRests,
  () => `Send to ${guestsCounted()} — press again`,
);
export const cancelArmed = twoPresses(
  'ev-cancel-meeting',
  () => 'Cancel and tell guests',
  () => `Tell ${guestsCounted()} — press again`,
);
export const deleteEventArmed = twoPresses(
  'ev-delete',
  () => 'Delete',
  () => (cal.editing?.recurring ? 'Delete every occurrence — press again' : 'Delete — press again'),
);

/** What was armed for one event never acts on the next. */
export function disarmEventButtons(): void {
  for (const armed of [inviteArmed, cancelArmed, deleteEventArmed]) armed.disarm();
}

/** Guests who hold an older version are told that it changed, by whatever that happened. It still takes two presses. */
export function armToTell({ invited_sequence: told, sequence }: EventRow): void {
  inviteRests = told !== null && sequence > told ? 'Tell guests it changed' : 'Send invitations';
  inviteArmed.disarm();
  relabel($('ev-invite'), inviteRests);
}
