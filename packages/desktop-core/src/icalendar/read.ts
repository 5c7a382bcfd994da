import type { Ms, Wall } from '../records.ts';

export interface ParsedWhen {
  wall: Wall | '';
  zone: string | null;
  allDay: boolean;
  floating: boolean;
  text: string;
}

export interface ParsedEvent {
  uid: string;
  sequence: number;
  summary: string;
  location: string;
  description: string;
  start: ParsedWhen;
  end: ParsedWhen;
  startTzid: string | null;
  endTzid: string | null;
  rrule: string | null;
  repeats: boolean;
  exdates: Ms[];
  recurrence: Ms | null; // both ours
  organiser: { address: string; name: string };
  attendees: { address: string; name: string; status: string }[];
  alarmMinutes: number | null;
  cancelled: boolean;
}

export interface ParsedInvite extends ParsedEvent {
  method: string;
  changedDates: ParsedEvent[];
} // changedDates ours

export function parseIcsFeed(text: string): { name?: string; events: ParsedEvent[] } | null {
  throw new Error('parseIcsFeed: not built yet');
}

export function parseInvite(text: string): ParsedInvite | null {
  throw new Error('parseInvite: not built yet');
}

export function icsRefreshHint(text: string): number | null {
  throw new Error('icsRefreshHint: not built yet');
}

export function movedDateUid(uid: string, recurrence: Ms): string {
  throw new Error('movedDateUid: not built yet');
}
