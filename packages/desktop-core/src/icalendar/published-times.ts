import type { Ms, ParsedWhen } from '../records.ts';
import {
  type CalendarTime,
  clockMs,
  DAY_MS,
  localZone,
  partsOfClock,
  readCalendarTime,
  readWall,
  resolveClock,
  wallOf,
  type ZoneParts,
  zonePartsAt,
} from '../zones.ts';
import type { Property } from './lines.ts';
import type { ZoneBook } from './published-zones.ts';

/** A leap second is the last one of its minute here. */
export function readClock(text: string): CalendarTime | null {
  return readCalendarTime(text.trim().replace(/(?<=T\d\d:?\d\d:?)60(?=Z?$)/i, '59'));
}

export interface PublishedWhen {
  when: ParsedWhen;
  tzid: string | null;
}

export const NO_TIME: ParsedWhen = { wall: '', zone: null, allDay: false, floating: false, text: '' };

/**
 * `begins` is the first year of the series that the time belongs to: a series keeps the clock of a zone that is only
 * described, where one like it is known. `without` is the zone of a time that names none.
 */
export function readWhen(
  property: Property | undefined,
  zones: ZoneBook,
  { begins = null, without = null }: { begins?: number | null; without?: string | null } = {},
): PublishedWhen {
  const clock = readClock(property?.value ?? '');
  if (!clock) return { when: NO_TIME, tzid: null };
  // A time behind VALUE=DATE is meant, unless it is midnight.
  const saysDate = property?.parameters.get('VALUE')?.toUpperCase() === 'DATE';
  if (clock.dateOnly || (saysDate && clockMs(clock.parts) % DAY_MS === 0)) return allDay(clock.parts);
  if (clock.utc) return inZone(clock.parts, 'UTC');
  const tzid = property?.parameters.get('TZID') || without;
  if (!tzid) {
    const wall = wallOf(clock.parts);
    return { when: { wall, zone: null, allDay: false, floating: true, text: shown(wall) }, tzid: null };
  }
  const zone = zones(tzid);
  switch (zone.kind) {
    case 'named':
      return inZone(clock.parts, zone.name);
    case 'described': {
      const like = begins === null ? null : zone.likeIn(begins);
      if (like !== null) return inZone(clock.parts, like);
      const at = clockMs(clock.parts);
      return inZone(partsOfClock(at - zone.offsetAt(at)), 'UTC');
    }
    case 'unknown': {
      const wall = wallOf(clock.parts);
      const text = `${shown(wall)} (${tzid.replace(/[()]/g, '')})`;
      return { when: { wall, zone: null, allDay: false, floating: false, text }, tzid };
    }
  }
}

function allDay(parts: ZoneParts): PublishedWhen {
  const date = wallOf(parts).slice(0, 10);
  return { when: { wall: `${date}T00:00:00`, zone: null, allDay: true, floating: false, text: date }, tzid: null };
}

function inZone(parts: ZoneParts, zone: string): PublishedWhen {
  const wall = wallOf(parts);
  // Brought to UTC, a time on the edge of the years a wall clock can hold may fall off it.
  if (!readWall(wall)) return { when: NO_TIME, tzid: null };
  return {
    when: { wall, zone, allDay: false, floating: false, text: shown(wall) },
    tzid: zone === 'UTC' ? null : zone,
  };
}

function shown(wall: string): string {
  return wall.replace('T', ' ');
}

/** The zone a time is read in. An unknown one counts as UTC, as everywhere. */
export function zoneOf(when: ParsedWhen): string {
  if (when.floating) return localZone();
  return when.zone ?? 'UTC';
}

/** An instant; a date is its midnight in UTC. */
export function instantOf(when: ParsedWhen): Ms | null {
  const parts = readWall(when.wall);
  return parts && resolveClock(clockMs(parts), zoneOf(when)).at;
}

/** Days and weeks count on the calendar, hours and less by the clock (RFC 5545, section 3.3.6). */
export interface Duration {
  days: number;
  ms: Ms;
}

export function readDuration(text: string): Duration | null {
  const found = /^([+-]?)P(?:(\d{1,6})W)?(?:(\d{1,6})D)?(?:T(?:(\d{1,8})H)?(?:(\d{1,8})M)?(?:(\d{1,9})S)?)?$/i.exec(
    text.trim(),
  );
  if (!found || !/\d/.test(text)) return null;
  const [weeks = 0, days = 0, hours = 0, minutes = 0, seconds = 0] = found
    .slice(2)
    .map((digits) => Number(digits ?? 0));
  const sign = found[1] === '-' ? -1 : 1;
  return { days: sign * (weeks * 7 + days), ms: sign * (hours * 3600 + minutes * 60 + seconds) * 1000 };
}

/** The wall clock, in the start's zone, a duration after it. */
export function after(start: ParsedWhen, duration: Duration): ParsedWhen {
  const parts = readWall(start.wall);
  if (!parts) return NO_TIME;
  const zone = start.allDay ? 'UTC' : zoneOf(start);
  const later = resolveClock(clockMs(parts) + duration.days * DAY_MS, zone).at + duration.ms;
  const wall = wallOf(zonePartsAt(later, zone));
  if (!readWall(wall)) return NO_TIME;
  return {
    ...start,
    wall,
    text: start.allDay ? wall.slice(0, 10) : start.text.replace(shown(start.wall), shown(wall)),
  };
}
