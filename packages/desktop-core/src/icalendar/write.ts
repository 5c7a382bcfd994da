import type { Wall } from '../records.ts';
import type { ParsedInvite } from './read.ts';

export interface CalendarFileEvent {
  uid: string;
  sequence: number;
  summary: string;
  location: string;
  description: string;
  startsWall: Wall;
  endsWall: Wall | null;
  tzid: string | null;
  allDay: boolean;
  rrule: string | null;
  exdates: Wall[];
  reminderMinutes: number | null;
  organiser?: { address: string; name?: string | null } | null;
  status?: string;
}

export function calendarFile(e: CalendarFileEvent): string {
  throw new Error('calendarFile: not built yet');
}

export function inviteRequest(
  e: CalendarFileEvent & { attendees: { address: string; name?: string | null; status: string }[] },
  o: { method: 'REQUEST' | 'CANCEL' },
): string {
  throw new Error('inviteRequest: not built yet');
}

export function inviteReply(invite: ParsedInvite, address: string, answer: string): string {
  throw new Error('inviteReply: not built yet');
}
