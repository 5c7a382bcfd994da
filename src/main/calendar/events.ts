import { randomUUID } from 'node:crypto';
import {
  bareAddress,
  displayName,
  type EventRow,
  justTheAddress,
  localZone,
  type Ms,
  movedDates,
  movedRule,
  type PutEvent,
  partsOf,
  Refusal,
  readExclusions,
  resolveZoned,
  type SeriesStart,
  type Wall,
  wallOf,
  zonePartsAt,
} from '@veltrane/desktop-core';
import type { EventInput, EventMove, Guest } from '../../bridge/operations/calendar.ts';
import type { Calendar, Meeting } from './index.ts';
import { takeOverSender } from './sent-invitations.ts';
import { removeWithMovedDates } from './series.ts';

/** Minted once: invitations carry it, and answers and cancellations name it, for as long as the meeting lives. */
const newUid = (): string => `${randomUUID()}@veltrane`;

export function saveEvent(calendar: Calendar, asked: EventInput): { id: number; uid: string } {
  const { store } = calendar;
  const stored = asked.id === null ? null : store.getEvent(asked.id);
  const series = stored || !asked.takenFrom ? null : store.getEvent(asked.takenFrom);
  const input = whereUntouched(asked, (stored && asSaved(stored)) ?? (series && dateOf(series, asked.startsWall)));
  const summary = input.summary.trim();
  if (summary === '') throw new Refusal('NO_NAME', 'Give the event a name.');
  refuseBadTimes(input);
  calendar.refuseIfSubscribed(input.calendarId, 'adding or changing an event');
  if (stored) calendar.refuseIfSubscribed(stored.calendar_id, 'adding or changing an event');
  const uid = stored?.uid ?? newUid();
  const tzid = input.tzid ?? localZone();
  const start = { wall: input.startsWall, zone: input.allDay ? 'UTC' : tzid };
  const event: PutEvent = {
    ...(stored ? { id: stored.id, exdates: exclusionsMoved(stored, start) } : {}),
    calendarId: input.calendarId,
    uid,
    summary,
    location: input.location,
    description: input.description,
    startsWall: input.startsWall,
    endsWall: input.endsWall,
    tzid,
    allDay: input.allDay,
    rrule: stored && stored.rrule === input.rrule ? ruleMoved(stored, start) : input.rrule,
    sequence: stored ? stored.sequence + 1 : 0,
    // Neither is a page's to say: it could claim somebody else's meeting, or bring back a cancelled one.
    organiser: stored?.organiser ?? null,
    status: stored?.status ?? 'CONFIRMED',
    rawIcs: stored?.raw_ics ?? null,
    ...(input.reminderMinutes === undefined ? {} : { reminderMinutes: input.reminderMinutes }),
    attendees: input.attendees.map(guest),
  };
  const id = store.transaction(() => {
    // The changed dates of a series stay beside it.
    const dates = stored && stored.calendar_id !== input.calendarId ? movedDates(store, stored) : [];
    for (const date of dates) {
      store.sql('UPDATE events SET calendar_id = ? WHERE id = ?').run(input.calendarId, date.id);
    }
    const written = store.writeEvent(event);
    if (series) takeOverSender(calendar, written, series.id);
    return written;
  });
  return { id, uid };
}

type Saved = Omit<EventInput, 'id'>;

/** An update can have been accepted while the card was open: what nobody touched there is as the update says. */
function whereUntouched(asked: EventInput, held: Saved | null): EventInput {
  if (!held) return asked;
  const kept = Object.entries(held).filter(([field]) => asked.untouched?.includes(field));
  const known = new Map(held.attendees.map((each) => [bareAddress(each.address), each]));
  const attendees = asked.attendees.map(({ address, name, status }) => {
    const before = known.get(bareAddress(address));
    return { address, name: name || (before?.name ?? null), status: status ?? before?.status ?? null };
  });
  return { ...asked, attendees, ...Object.fromEntries(kept) };
}

/** A stored event as a page would save it. */
const asSaved = (event: Meeting): Saved => ({
  ...asWritten(event),
  calendarId: event.calendar_id,
  tzid: event.tzid ?? 'UTC',
  attendees: event.attendees.map(({ address, name, partstat }) => ({ address, name, status: partstat })),
});

/** One date of a series as a meeting of its own, to which nobody has been asked yet. */
function dateOf(series: Meeting, seen: Wall): Saved {
  const { starts_wall: first, ends_wall: end } = series;
  const startsWall = seen.slice(0, 10) + first.slice(10);
  return {
    ...asSaved(series),
    startsWall,
    endsWall: end && wallOfClock(clockOf(startsWall) + clockOf(end) - clockOf(first)),
    rrule: null,
    attendees: series.attendees.map(({ address, name }) => ({ address, name, status: null })),
  };
}

const ruleMoved = ({ rrule, starts_wall: wall, tzid }: EventRow, start: SeriesStart): string | null =>
  rrule && movedRule(rrule, { wall, zone: tzid ?? 'UTC' }, start);

/** People type "Jane Doe <jane@x.example>". An invitation holds the two apart, and answers name the address alone. */
function guest({ address, name, status }: Guest): Guest {
  const bare = justTheAddress(address);
  return { address: bare, name: name || (bare === address.trim() ? null : displayName(address)), status };
}

/** A drag changes two times and nothing else. What it cannot mean is refused, with the way to say it. */
export function moveEvent(
  calendar: Calendar,
  id: number,
  { startsWall, endsWall, zone }: EventMove,
): { id: number; uid: string; startsWall: Wall; endsWall: Wall | null } {
  const event = calendar.store.getEvent(id);
  if (!event) throw new Refusal('NO_EVENT', 'That meeting is not there any more.');
  calendar.refuseIfSubscribed(event.calendar_id, 'moving an event');
  if (event.rrule) {
    throw new Refusal(
      'REPEATS',
      'That meeting repeats. Open it to move it, so you can say whether you mean just that one or all of them.',
    );
  }
  if (event.all_day) {
    throw new Refusal('ALL_DAY', 'That is an all-day event, so there is no time to drag it to.');
  }
  const kept = event.tzid ?? 'UTC';
  if (zone && zone !== kept) {
    throw new Refusal(
      'OTHER_ZONE',
      `That meeting is kept in ${kept}, and this grid shows ${zone}. Open it to change its time.`,
    );
  }
  refuseBadTimes({ startsWall, endsWall });
  calendar.store.putEvent({
    id,
    calendarId: event.calendar_id,
    uid: event.uid,
    summary: event.summary,
    location: event.location,
    description: event.description,
    startsWall,
    endsWall,
    tzid: event.tzid,
    sequence: event.sequence + 1,
    organiser: event.organiser,
    status: event.status,
    rawIcs: event.raw_ics,
  });
  return { id, uid: event.uid, startsWall, endsWall };
}

export function removeEvent(calendar: Calendar, id: number): { removed: boolean } {
  const event = calendar.store.getEvent(id);
  if (event) calendar.refuseIfSubscribed(event.calendar_id, 'deleting an event');
  return { removed: event !== null && removeWithMovedDates(calendar.store, event) };
}

/** Leaves one date out of a series. */
export function excludeOccurrence(calendar: Calendar, id: number, startsAt: Ms): { changed: boolean } {
  const event = calendar.store.getEvent(id);
  if (event) calendar.refuseIfSubscribed(event.calendar_id, 'hiding one occurrence');
  return calendar.store.transaction(() => {
    const changed = calendar.store.excludeOccurrence(id, startsAt);
    // Its last date may be another one now.
    calendar.store.refreshEventSpan(id);
    return { changed };
  });
}

function refuseBadTimes({ startsWall, endsWall }: { startsWall: Wall; endsWall: Wall | null }): void {
  if (!startsWall) throw new Refusal('NO_TIME', 'An event needs a time.');
  // Wall clocks have one width, so their order is that of their letters.
  if (endsWall && endsWall < startsWall) throw new Refusal('BAD_TIME', 'The event ends before it starts.');
}

/** The dates left out of a series, as wall clocks in its own zone. */
function exclusionsOf({ exdates, tzid }: Pick<EventRow, 'exdates' | 'tzid'>): Wall[] {
  return readExclusions(exdates).map((at) => wallOf(zonePartsAt(at, tzid ?? 'UTC')));
}

/** An event in the words of a calendar file. */
export const asWritten = (event: EventRow) => ({
  uid: event.uid,
  sequence: event.sequence,
  summary: event.summary,
  location: event.location,
  description: event.description,
  startsWall: event.starts_wall,
  endsWall: event.ends_wall,
  tzid: event.tzid,
  allDay: event.all_day === 1,
  rrule: event.rrule,
  exdates: exclusionsOf(event),
  reminderMinutes: event.reminder_minutes,
});

/** When a series moves to another day, the dates left out of it move along, or they would come back. */
function exclusionsMoved(stored: EventRow, { wall: startsWall, zone }: SeriesStart): Ms[] {
  const by = clockOf(startsWall) - clockOf(stored.starts_wall);
  return exclusionsOf(stored).map((wall) => resolveZoned(partsOf(wallOfClock(clockOf(wall) + by)), zone).at);
}

/** Counts on the wall clock, as though no clock ever changed. */
const clockOf = (wall: Wall): Ms => Date.parse(`${wall}Z`);
const wallOfClock = (clock: Ms): Wall => new Date(clock).toISOString().slice(0, 19);
