import type { ParsedEvent } from '../records.ts';
import { localZone } from '../zones.ts';

/**
 * What a file or an invitation says of an event, as the store takes it. The guests, and a reminder that it does not name,
 * stay as stored.
 */
export function fromFile(event: ParsedEvent) {
  const organiser = event.organiser.address || null;
  return {
    uid: event.uid,
    sequence: event.sequence,
    // Only the organiser's own numbers say later how old a change or a cancellation is.
    ...(organiser === null ? {} : { receivedSequence: event.sequence }),
    summary: event.summary || 'Event',
    location: event.location,
    description: event.description,
    startsWall: event.start.wall,
    endsWall: event.end.wall || null,
    // A time in a zone that nobody knows counts as UTC, as everywhere.
    tzid: event.start.zone ?? (event.start.floating ? localZone() : 'UTC'),
    allDay: event.start.allDay,
    rrule: event.rrule,
    exdates: event.exdates,
    organiser,
    status: event.cancelled ? 'CANCELLED' : 'CONFIRMED',
    ...(event.alarmMinutes === null ? {} : { reminderMinutes: event.alarmMinutes }),
  };
}
