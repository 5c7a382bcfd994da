import { $ } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { justTheAddress } from '../../kit/words.ts';
import { accounts } from '../state.ts';
import type { ReadMessage } from './read-message.ts';

/** Everybody who wrote or got one of these messages, once each, without the person. */
function guestsOf(messages: ReadMessage[]): string[] {
  const own = new Set(accounts.map(({ email }) => email.toLowerCase()));
  const people = messages.flatMap(({ from, to, cc = [] }) => [from, to, cc].flat());
  const addresses = people.map((person) => justTheAddress(person).toLowerCase());
  return [...new Set(addresses)].filter((address) => address.includes('@') && !own.has(address));
}

const titleOf = (subject: string): string =>
  subject
    .replace(/^(?:\s*(?:re|fwd?)\s*:)+/i, '')
    .trim()
    .replace(/^\(no subject\)$/, '');

/** Opens a new meeting with the people of a conversation. Nothing is saved or sent. */
export async function meetingFrom(messages: ReadMessage[], subject: string): Promise<void> {
  const { calendar } = neighbours;
  if (!calendar) return;
  try {
    await calendar.showView('calendar');
    await calendar.openEvent(null);
    $('ev-guests', HTMLInputElement).value = guestsOf(messages).join(', ');
    const title = $('ev-summary', HTMLInputElement);
    title.value = titleOf(subject);
    title.focus();
  } catch (failure) {
    wentWrong('Could not start a meeting from that message.', failure);
  }
}
