// Pages know these records too: nothing here may need Node.

/** An instant in epoch milliseconds. */
export type Ms = number;

/** "YYYY-MM-DDTHH:MM:SS": a wall clock without offset or "Z". */
export type Wall = string;

/** SHA-256 of some bytes, lower-case hex. */
export type Hash = string;

/** Names one stored message. A uid means nothing without its uidvalidity. */
export interface MessageKey {
  accountId: number;
  folder: string;
  uidvalidity: number;
  uid: number;
}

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

export interface ContactField {
  kind: 'email' | 'tel' | 'adr' | 'url';
  label: string | null;
  value: string;
}

export interface ContactRow {
  id: number;
  book_id: number;
  uid: string;
  display_name: string;
  first_name: string | null;
  last_name: string | null;
  organisation: string | null;
  title: string | null;
  note: string | null;
  raw_vcard: string | null;
  fields: ContactField[];
}
