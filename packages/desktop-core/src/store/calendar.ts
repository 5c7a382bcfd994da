import type { Hash, Ms, Wall } from '../records.ts';
import type { Store } from './index.ts';

export interface CalendarRow {
  id: number;
  name: string;
  colour: string;
  kind: string;
  url: string | null;
  read_only: 0 | 1;
  visible: 0 | 1;
  last_sync_at: Ms | null;
}

export interface AttendeeRow {
  address: string;
  name: string;
  partstat: string;
}

export interface EventRow {
  id: number;
  calendar_id: number;
  uid: string;
  sequence: number;
  received_sequence: number | null;
  summary: string;
  location: string;
  description: string;
  starts_wall: Wall;
  ends_wall: Wall | null;
  tzid: string | null;
  all_day: 0 | 1;
  rrule: string | null;
  exdates: string;
  organiser: string | null;
  status: string;
  raw_ics: string | null;
  reminder_minutes: number | null;
  invited_sequence: number | null;
  invited_when: string | null;
  first_at: Ms | null;
  last_at: Ms | null;
}

export interface PutEvent {
  calendarId: number;
  uid: string;
  summary: string;
  startsWall: Wall;
  endsWall?: Wall | null;
  tzid?: string | null;
  id?: number;
  sequence?: number;
  receivedSequence?: number | null;
  location?: string;
  description?: string;
  allDay?: boolean;
  rrule?: string | null;
  exdates?: Ms[] | string;
  organiser?: string | null;
  status?: string;
  rawIcs?: string | null;
  reminderMinutes?: number | null;
  attendees?: { address: string; name?: string | null; status?: string | null }[];
  now?: Ms;
}

export interface Occurrence {
  eventId: number;
  calendarId: number;
  startsAt: Ms;
  endsAt: Ms;
  summary: string;
  location: string;
  allDay: boolean;
  status: string;
  reminderMinutes: number | null;
  skipped: boolean;
  partial: boolean;
  partialReason: 'unsupported' | 'truncated' | null;
}

export function calendars(store: Store): CalendarRow[] {
  throw new Error('calendars: not built yet');
}

export function addCalendar(
  store: Store,
  a: { name: string; colour: string; kind?: string; url?: string | null; readOnly?: boolean; now?: Ms },
): number {
  throw new Error('addCalendar: not built yet');
}

export function updateCalendar(
  store: Store,
  id: number,
  patch: { name?: string; colour?: string; visible?: boolean; last_sync_at?: Ms },
): number {
  throw new Error('updateCalendar: not built yet');
}

export function removeCalendar(store: Store, id: number): number {
  throw new Error('removeCalendar: not built yet');
}

export function getEvent(store: Store, id: number): (EventRow & { attendees: AttendeeRow[] }) | null {
  throw new Error('getEvent: not built yet');
}

export function eventByUid(store: Store, uid: string): EventRow | null {
  throw new Error('eventByUid: not built yet');
}

export function putEvent(store: Store, e: PutEvent): number {
  throw new Error('putEvent: not built yet');
}

export function writeEvent(store: Store, e: PutEvent): number {
  throw new Error('writeEvent: not built yet');
}

export function removeEvent(store: Store, id: number): boolean {
  throw new Error('removeEvent: not built yet');
}

export function excludeOccurrence(store: Store, id: number, startsAt: Ms): boolean {
  throw new Error('excludeOccurrence: not built yet');
}

export function refreshEventSpan(store: Store, id: number): void {
  throw new Error('refreshEventSpan: not built yet');
}

export function occurrences(store: Store, a: { from: Ms; to: Ms; calendarIds?: number[] | null }): Occurrence[] {
  throw new Error('occurrences: not built yet');
}

export function setAttendeeStatus(store: Store, eventId: number, address: string, status: string): boolean {
  throw new Error('setAttendeeStatus: not built yet');
}

export function cancelEvent(
  store: Store,
  id: number,
  a: { sequence: number },
): { changed: true } | { changed: false; reason: 'already-cancelled' | 'stale-sequence'; held: number } {
  throw new Error('cancelEvent: not built yet');
}

export function messagesAbout(
  store: Store,
  uid: string,
  a: { method: string; limit: number },
): {
  account_id: number;
  folder: string;
  uidvalidity: number;
  uid: number;
  blob_hash: Hash | null;
  subject: string | null;
  date_utc: Ms | null;
}[] {
  throw new Error('messagesAbout: not built yet');
}
