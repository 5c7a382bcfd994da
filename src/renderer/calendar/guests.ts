/*
 * Shows on the open event card what each guest answered, and a notice when replies have arrived
 * that the meeting does not hold yet. refreshGuests reads the event again and passes it to
 * showGuests, which paints the answers, resets the invite button and then looks for waiting
 * replies. After each read cal.editing is compared with the id asked for, so a late result is not
 * drawn on another event's card.
 */
import type { AttendeeRow, EventRow } from '@veltrane/desktop-core/records';
import { call } from '../kit/call.ts';
import { $, make } from '../kit/elements.ts';
import { armToTell } from './event-buttons.ts';
import { cal } from './state.ts';

/** The words for a guest's answer. */
const GUEST_ANSWERS: Record<string, string> = {
  ACCEPTED: 'coming',
  DECLINED: 'not coming',
  TENTATIVE: 'might come',
  'NEEDS-ACTION': 'no answer yet',
};

export function paintAnswers(guests: AttendeeRow[]): void {
  const rows = guests.map(({ name, address, partstat }) => {
    // An empty answer counts as NEEDS-ACTION, whose class becomes "needsaction"; an unknown one is
    // shown in its own lower-case letters.
    const answer = (partstat || 'NEEDS-ACTION').toUpperCase();
    const words = make('span', `ev-answer ${answer.toLowerCase().replace(/[^a-z]/g, '')}`);
    words.textContent = GUEST_ANSWERS[answer] ?? answer.toLowerCase();
    return make('li', '', make('span', 'ev-guest', name || address), words);
  });
  $('ev-answers').replaceChildren(...rows);
  $('ev-answers').hidden = rows.length === 0;
}

/** Says that answers have come by mail and are not on the meeting yet. */
export async function paintWaitingReplies(eventId: number | null): Promise<void> {
  // Hidden before the read, so that the last event's notice does not stand meanwhile.
  $('ev-unrecorded').hidden = true;
  if (eventId === null) return;
  const { count, who } = await call(vtr.repliesWaiting(eventId)).catch(() => ({ count: 0, who: [] }));
  if (count === 0 || cal.editing?.id !== eventId) return;
  const names = who.map(({ address }) => address);
  // Two addresses are joined by "and"; of four, the first two are named, followed by "and 2 more".
  const named = names.length > 2 ? `${names.slice(0, 2).join(', ')} and ${names.length - 2} more` : names.join(' and ');
  const has = count === 1 ? 'has' : 'have';
  $('ev-unrecorded-says').textContent = `${named} ${has} answered, and it is not in this meeting yet.`;
  $('ev-unrecorded').hidden = false;
}

/** Reads the guests anew, and what they were told. */
export async function refreshGuests(): Promise<void> {
  const id = cal.editing?.id;
  if (id === undefined) return;
  const event = await call(vtr.event(id)).catch(() => null);
  if (event && cal.editing?.id === id) await showGuests(event);
}

export function showGuests(event: EventRow & { attendees: AttendeeRow[] }): Promise<void> {
  paintAnswers(event.attendees);
  armToTell(event);
  return paintWaitingReplies(event.id);
}
