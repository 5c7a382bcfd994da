import {
  type AttendeeRow,
  bareAddress,
  type EventRow,
  type InviteUndo,
  inviteRequest,
  Refusal,
} from '@veltrane/desktop-core';
import type { InvitationState } from '../../bridge/operations/calendar.ts';
import { asWritten } from './events.ts';
import type { Calendar, Meeting } from './index.ts';
import { noteInvitation, type SentInvitation, sentInvitations, setWithdrawn } from './sent-invitations.ts';

// What the guests of a meeting were last told. The record is of the meeting, never of one guest: nothing knows which
// guest received which version.

const UNANSWERED = 'NEEDS-ACTION';

export interface InvitationOptions {
  method?: 'REQUEST' | 'CANCEL';
  /** The sender's own name. */
  name?: string | null;
  /** Every address that is the person. */
  mine?: string[];
}

interface Invited {
  address: string;
  name: string;
  status: string;
}

export interface BuiltInvitation {
  uid: string;
  summary: string;
  /** The version that goes out, and the one to record afterwards. */
  sequence: number;
  ics: string;
  attendees: Invited[];
}

/** Writes the calendar part of a message to the guests. Nothing is sent or recorded. */
export function invitation(
  calendar: Calendar,
  eventId: number,
  from: string,
  { method = 'REQUEST', name = null, mine = [] }: InvitationOptions,
): BuiltInvitation {
  const event = calendar.store.getEvent(eventId);
  if (!event) throw new Refusal('NO_EVENT', 'That event is not here any more.');
  calendar.refuseIfSubscribed(event.calendar_id, 'sending an invitation');
  refuseForeign(event, method, mine);
  if (method === 'REQUEST' && event.status.trim().toUpperCase() === 'CANCELLED') {
    throw new Refusal(
      'CANCELLED',
      'This meeting has been cancelled, so an invitation to it would tell people it is going ahead. Nothing has been sent.',
    );
  }
  const state = stateOf(event);
  // Who was taken off the list still has the meeting, and hears that it is off.
  const former = method === 'CANCEL' ? takenOff(calendar, event) : [];
  // Whoever accepted Tuesday has not accepted Thursday.
  const attendees = [...event.attendees, ...former].map((guest) => ({
    address: guest.address,
    name: guest.name,
    status: state.rescheduled ? UNANSWERED : guest.partstat || UNANSWERED,
  }));
  if (attendees.length === 0) throw new Refusal('NO_GUESTS', 'Add somebody to invite before sending.');
  // The same number twice would look like a duplicate, and a lower one is ignored.
  const sequence = state.told ? Math.max(event.sequence, Number(event.invited_sequence) + 1) : event.sequence;
  const { uid, summary } = event;
  const ics = inviteRequest(
    { ...asWritten(event), sequence, organiser: { name, address: from }, attendees },
    { method },
  );
  return { uid, summary, sequence, ics, attendees };
}

/** Everybody who was ever invited, was not told that it is off, and is no longer a guest. */
function takenOff(calendar: Calendar, { id, attendees }: Meeting): AttendeeRow[] {
  const guests = attendees.map(({ address }) => address);
  const invited = new Set(sentInvitations(calendar, id).flatMap(({ to }) => to.map(bareAddress)));
  return [...invited]
    .filter((address) => !isAmong(address, guests))
    .map((address) => ({ address, name: '', partstat: UNANSWERED }));
}

/** It would go out in the organiser's name, and take every reply away from them. */
function refuseForeign({ organiser }: EventRow, method: 'REQUEST' | 'CANCEL', mine: string[]): void {
  if (!organiser || isAmong(organiser, mine)) return;
  throw new Refusal(
    'NOT_ORGANISER',
    method === 'CANCEL'
      ? 'This meeting was organised by somebody else, so calling it off here would tell their guests it is cancelled in their name. Reply to the organiser instead. Nothing has been sent.'
      : 'This meeting was organised by somebody else, so inviting people here would go out in their name, and every reply would come to you instead of to them. Reply to the organiser instead. Nothing has been sent.',
  );
}

const isAmong = (address: string, mine: string[]): boolean =>
  mine.some((own) => own.trim() !== '' && bareAddress(own) === bareAddress(address));

/** Whom the message goes to. The guest list inside it keeps everybody, the person included. */
export const recipients = (guests: { address: string }[], mine: string[]): string[] =>
  guests.map(({ address }) => address).filter((address) => address && !isAmong(address, mine));

/** Changes exactly when the guests have to answer anew. */
const whenOf = (event: EventRow): string =>
  [event.starts_wall, event.ends_wall ?? '', event.tzid ?? '', event.rrule ?? '', event.all_day].join('|');

function stateOf(event: Meeting): InvitationState {
  const { invited_sequence, invited_when, sequence, attendees, status } = event;
  const told = invited_sequence !== null;
  return {
    told,
    // Who was told that it is off needs to know nothing more.
    changedSince: told && status !== 'CANCELLED' && sequence > invited_sequence,
    rescheduled: told && invited_when !== null && invited_when !== whenOf(event),
    guests: attendees.length,
  };
}

export function invitationState({ store }: Calendar, eventId: number): InvitationState {
  const event = store.getEvent(eventId);
  return event ? stateOf(event) : { told: false, changedSince: false, rescheduled: false, guests: 0 };
}

const answersOf = ({ attendees }: Meeting): InviteUndo['answers'] =>
  attendees.map(({ address, partstat }) => ({ address, status: partstat || UNANSWERED }));

/** Read before an invitation is sent: sending overwrites it. */
export function inviteRecord({ store }: Calendar, eventId: number): { when: string | null; undo: InviteUndo } {
  const event = store.getEvent(eventId);
  if (!event) return { when: null, undo: { sequence: null, when: null, answers: [] } };
  const { invited_sequence: sequence, invited_when: when, asked_sequence: asked } = event;
  return { when: whenOf(event), undo: { sequence, when, asked, answers: answersOf(event) } };
}

export type Marked =
  | { sequence: null }
  | {
      sequence: number;
      invited: number;
      /** What counted as told before. */
      previous: number | null;
      previousWhen: string | null;
    };

/** The invitation is in the outbox. A number that is then taken back is only skipped, which is allowed (RFC 5546). */
export function markInvited(
  calendar: Calendar,
  eventId: number,
  sequence: number,
  sent?: Pick<SentInvitation, 'accountId' | 'from' | 'to'>,
): Marked {
  if (!Number.isFinite(sequence)) return { sequence: null };
  const { store } = calendar;
  const event = store.getEvent(eventId);
  if (sent) noteInvitation(calendar, eventId, { ...sent, sequence });
  store
    .sql('UPDATE events SET sequence = MAX(sequence, ?), invited_sequence = ?, invited_when = ? WHERE id = ?')
    .run(sequence, sequence, event && whenOf(event), eventId);
  return {
    sequence,
    invited: sequence,
    previous: event?.invited_sequence ?? null,
    previousWhen: event?.invited_when ?? null,
  };
}

/**
 * The meeting was moved, and the invitation with its new time is in the outbox: nobody has answered that yet, and answers
 * to an earlier version count no more. Answers how everybody had answered.
 */
export function askAgain({ store }: Calendar, eventId: number): InviteUndo['answers'] {
  const event = store.getEvent(eventId);
  if (!event) return [];
  store.atomic(() => {
    store.sql('UPDATE events SET asked_sequence = invited_sequence WHERE id = ?').run(eventId);
    for (const { address } of event.attendees) store.setAttendeeStatus(eventId, address, UNANSWERED);
  });
  return answersOf(event);
}

export interface Forgotten {
  invited: number | null;
  when: string | null;
  /** How many answers were put back. */
  answers: number;
}

/**
 * An invitation never left. What counted as told before it does so again, unless a newer one has gone out since; and
 * what a guest has answered since stays.
 */
export function forgetInvited(calendar: Calendar, eventId: number, undo: Partial<InviteUndo>): Forgotten {
  const { store } = calendar;
  const { sequence = null, when = null, asked, sent, answers = [] } = undo;
  return store.atomic(() => {
    if (sent !== undefined) setWithdrawn(calendar, eventId, sent, true);
    const event = store.getEvent(eventId);
    if (!event || (sent !== undefined && event.invited_sequence !== sent)) {
      return { invited: event?.invited_sequence ?? null, when: event?.invited_when ?? null, answers: 0 };
    }
    store
      .sql('UPDATE events SET invited_sequence = ?, invited_when = ?, asked_sequence = ? WHERE id = ?')
      .run(sequence, when, asked === undefined ? event.asked_sequence : asked, eventId);
    const open = new Set(
      event.attendees.filter(({ partstat }) => partstat === UNANSWERED).map(({ address }) => bareAddress(address)),
    );
    let restored = 0;
    for (const { address, status } of answers) {
      if (!open.has(bareAddress(address))) continue;
      if (store.setAttendeeStatus(eventId, address, status || UNANSWERED)) restored += 1;
    }
    return { invited: sequence, when, answers: restored };
  });
}

export interface Reasserted {
  sequence: number;
  when: string | null;
  rescheduled: boolean;
  answers: InviteUndo['answers'];
}

/** An invitation that was given up is on its way again, with the bytes it had: its numbers are those of the message. */
export function reassertInvited(
  calendar: Calendar,
  eventId: number,
  { sequence, when, rescheduled, answers }: Reasserted,
): { invited: number | null; when?: string | null; asked?: number } {
  if (!Number.isFinite(sequence)) return { invited: null };
  const { store } = calendar;
  return store.atomic(() => {
    setWithdrawn(calendar, eventId, sequence, false);
    const event = store.getEvent(eventId);
    const newest = event?.invited_sequence ?? null;
    // The guests were told something newer meanwhile.
    if (!event || (newest !== null && newest > sequence)) return { invited: newest };
    store.sql('UPDATE events SET invited_sequence = ?, invited_when = ? WHERE id = ?').run(sequence, when, eventId);
    if (!rescheduled) return { invited: sequence, when, asked: 0 };
    store.sql('UPDATE events SET asked_sequence = ? WHERE id = ?').run(sequence, eventId);
    const asked = answers.filter(({ address }) => store.setAttendeeStatus(eventId, address, UNANSWERED)).length;
    return { invited: sequence, when, asked };
  });
}
