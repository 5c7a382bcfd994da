/*
 * Writes a single event as iCalendar text, to be saved, sent as an invitation or cancellation, or
 * returned as an answer. Each entry point gathers finished lines, and one shared wrapper puts the
 * calendar, the optional method and the zone description around them. Times are kept as wall
 * clocks until they are written, and a single check decides whether they carry a zone name or
 * count as UTC. That same check decides whether a zone description is included, so the two cannot
 * disagree.
 */
import type { Ms, ParsedInvite, Wall } from '../records.ts';
import { clockMs, isZone, partsOf, partsOfClock, wallOf } from '../zones.ts';
import { escapeText, writeLine } from './lines.ts';
import { describeZone } from './written-zones.ts';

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
  /**
   * Starts to leave out, on the same clock as startsWall.
   */
  exdates: Wall[];
  /**
   * Counted back from the start; null, zero and negative values write no alarm.
   */
  reminderMinutes: number | null;
  organiser?: { address: string; name?: string | null } | null;
  status?: string;
}

interface Guest {
  address: string;
  name?: string | null;
  status: string;
}

/** One event to keep or hand on. It invites nobody. */
export function calendarFile(e: CalendarFileEvent): string {
  return calendar(null, zoneOf(e), eventLines(e, e.status ?? 'CONFIRMED', []));
}

export function inviteRequest(
  e: CalendarFileEvent & { attendees: Guest[] },
  o: { method: 'REQUEST' | 'CANCEL' },
): string {
  const status = o.method === 'CANCEL' ? 'CANCELLED' : 'CONFIRMED';
  return calendar(o.method, zoneOf(e), eventLines(e, status, e.attendees));
}

export function inviteReply(invite: ParsedInvite, address: string, answer: string): string {
  // Addresses are matched without regard to case. Someone who is not on the guest list can still
  // answer, just without a name.
  const name = invite.attendees.find((guest) => guest.address.toLowerCase() === address.toLowerCase())?.name;
  // A reply repeats the UID and sequence of the invitation, which tie it to the right event and
  // revision. It has no zone description because its times are in UTC.
  return calendar('REPLY', null, [
    ...identity(invite),
    ...(invite.recurrence === null ? [] : [recurrenceLine(invite.recurrence, invite.start.allDay)]),
    writeLine('SUMMARY', {}, escapeText(invite.summary)),
    person('ORGANIZER', invite.organiser),
    person('ATTENDEE', { address, name }, answer),
  ]);
}

function calendar(method: string | null, zone: string | null, event: string[]): string {
  // The pieces bring their own line endings, so they are joined with nothing between them, and a
  // missing zone adds no blank line. The zone stands before the event that refers to it.
  return [
    'BEGIN:VCALENDAR\r\n',
    'VERSION:2.0\r\n',
    'PRODID:-//Veltrane//Veltrane Mail//EN\r\n',
    ...(method ? [writeLine('METHOD', {}, method)] : []),
    zone ?? '',
    'BEGIN:VEVENT\r\n',
    ...event,
    'END:VEVENT\r\n',
    'END:VCALENDAR\r\n',
  ].join('');
}

function eventLines(e: CalendarFileEvent, status: string, guests: Guest[]): string[] {
  return [
    ...identity(e),
    timeLine('DTSTART', e.startsWall, e),
    ...(e.endsWall && e.endsWall >= e.startsWall ? [timeLine('DTEND', e.endsWall, e)] : []),
    ...(e.rrule ? [writeLine('RRULE', {}, e.rrule)] : []),
    ...e.exdates.map((wall) => timeLine('EXDATE', wall, e)),
    writeLine('SUMMARY', {}, escapeText(e.summary)),
    ...(e.location ? [writeLine('LOCATION', {}, escapeText(e.location))] : []),
    ...(e.description ? [writeLine('DESCRIPTION', {}, escapeText(e.description))] : []),
    writeLine('STATUS', {}, status.toUpperCase()),
    ...(e.organiser ? [person('ORGANIZER', e.organiser)] : []),
    ...guests.map((guest) => person('ATTENDEE', guest, guest.status || 'NEEDS-ACTION')),
    ...(e.reminderMinutes !== null && e.reminderMinutes > 0 ? alarm(e.reminderMinutes, e.summary) : []),
  ];
}

function identity(e: { uid: string; sequence: number }): string[] {
  return [
    writeLine('UID', {}, escapeText(e.uid)),
    writeLine('DTSTAMP', {}, `${stamp(wallOf(partsOfClock(Date.now())))}Z`),
    writeLine('SEQUENCE', {}, String(e.sequence)),
  ];
}

/** The start, the end and every exclusion have one form, or other programs take the exclusion for another date. */
function timeLine(name: string, wall: Wall, e: CalendarFileEvent): string {
  // The first eight characters are the date: 20260901T090000 becomes 20260901.
  if (e.allDay) return writeLine(name, { VALUE: 'DATE' }, stamp(wall).slice(0, 8));
  const zone = namedZone(e);
  // Without a named zone the digits stay as they are and only gain a Z: a wall of 09:00 is written
  // as 09:00 UTC.
  return zone ? writeLine(name, { TZID: zone }, stamp(wall)) : writeLine(name, {}, `${stamp(wall)}Z`);
}

function recurrenceLine(at: Ms, allDay: boolean): string {
  // This begins from an instant rather than a wall clock, so the digits are those of UTC, and for
  // an all-day event the date is too.
  const written = stamp(wallOf(partsOfClock(at)));
  if (allDay) return writeLine('RECURRENCE-ID', { VALUE: 'DATE' }, written.slice(0, 8));
  return writeLine('RECURRENCE-ID', {}, `${written}Z`);
}

function stamp(wall: Wall): string {
  // Reading and rewriting the wall first gives it one full form before the separators go:
  // 2026-09-01T09:00:00 becomes 20260901T090000.
  return wallOf(partsOf(wall)).replace(/[-:]/g, '');
}

/** Null for an event in UTC, and for a zone nobody knows: it counts as UTC here too. */
function namedZone(e: CalendarFileEvent): string | null {
  return e.tzid && !/^(?:Etc\/)?UTC$/i.test(e.tzid) && isZone(e.tzid) ? e.tzid : null;
}

function zoneOf(e: CalendarFileEvent): string | null {
  // All-day dates name no zone, so describing one would serve nothing.
  const zone = e.allDay ? null : namedZone(e);
  // The start's wall clock is passed as if it were UTC, not as the true instant; describeZone
  // takes just the year from it.
  return zone && describeZone(zone, clockMs(partsOf(e.startsWall)));
}

function person(
  role: 'ORGANIZER' | 'ATTENDEE',
  who: { address: string; name?: string | null | undefined },
  answer?: string,
): string {
  // An organiser is written without an answer, which leaves PARTSTAT and RSVP null. RSVP is set
  // for guests still to answer, and a reply such as DECLINED does not ask for another.
  const parameters = {
    PARTSTAT: answer?.toUpperCase() ?? null,
    RSVP: answer?.toUpperCase() === 'NEEDS-ACTION' ? 'TRUE' : null,
    CN: who.name ?? null,
  };
  return writeLine(role, parameters, `mailto:${who.address}`);
}

function alarm(minutes: number, summary: string): string[] {
  return [
    'BEGIN:VALARM\r\n',
    'ACTION:DISPLAY\r\n',
    writeLine('DESCRIPTION', {}, escapeText(summary)),
    writeLine('TRIGGER', {}, `-PT${Math.round(minutes)}M`),
    'END:VALARM\r\n',
  ];
}
