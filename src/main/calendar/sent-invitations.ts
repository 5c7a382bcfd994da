import type { Calendar } from './index.ts';

/** The guests know a meeting by its organiser's address, so whatever they are told of it later comes from there too. */
export interface SentInvitation {
  sequence: number;
  accountId: number;
  /** Null: that mailbox is not here any more. */
  from: string | null;
  /** Whom it reached who has not been told since that the meeting is off. */
  to: string[];
  /** Taken back or given up. It may be tried again. */
  withdrawn?: boolean;
}

function every({ store }: Calendar, eventId: number): SentInvitation[] {
  const held = store.sql('SELECT invitations FROM events WHERE id = ?').pluck().get(eventId);
  return typeof held === 'string' ? JSON.parse(held) : [];
}

function keep({ store }: Calendar, eventId: number, invitations: SentInvitation[]): void {
  store.sql('UPDATE events SET invitations = ? WHERE id = ?').run(JSON.stringify(invitations), eventId);
}

/** Those that left or will leave, oldest first. */
export const sentInvitations = (calendar: Calendar, eventId: number): SentInvitation[] =>
  every(calendar, eventId).filter(({ withdrawn }) => !withdrawn);

export function noteInvitation(calendar: Calendar, eventId: number, invitation: SentInvitation): void {
  keep(calendar, eventId, [...every(calendar, eventId), invitation]);
}

/** One date of a series has become a meeting of its own: its guests know the sender of the series. */
export function takeOverSender(calendar: Calendar, eventId: number, seriesId: number): void {
  const last = sentInvitations(calendar, seriesId).at(-1);
  // Below every number that a message has: nothing can withdraw it.
  if (last) noteInvitation(calendar, eventId, { ...last, sequence: -1, to: [] });
}

export function setWithdrawn(calendar: Calendar, eventId: number, sequence: number, withdrawn: boolean): void {
  const invitations = every(calendar, eventId);
  keep(
    calendar,
    eventId,
    invitations.map((each) => (each.sequence === sequence ? { ...each, withdrawn } : each)),
  );
}

/** Everybody is told that the meeting is off. Who called them together stays known. */
export function noteCalledOff(calendar: Calendar, eventId: number): void {
  const invitations = every(calendar, eventId);
  keep(
    calendar,
    eventId,
    invitations.map((each) => ({ ...each, to: [] })),
  );
}
