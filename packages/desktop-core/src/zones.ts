import type { Ms, Wall } from './records.ts';

export interface ZoneParts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  second: number;
}

export const DAY_MS = 86_400_000;

/**
 * Node reads the computer's zone when it starts, and again only when this variable is set or taken away: people travel
 * with the program open. Up to 20 ms, where the computer keeps its zone without a name.
 */
export function readZoneAnew(): void {
  if (process.env.TZ === undefined) delete process.env.TZ;
}

/** The computer's own zone. */
export function localZone(): string {
  const zone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
  return isZone(zone) ? zone : 'UTC';
}

export function allZones(): string[] {
  return [...new Set([...Intl.supportedValuesOf('timeZone'), 'UTC'])].sort();
}

/**
 * JavaScript engines also take three-letter names that are no IANA zones, with surprising meanings ("BST" is
 * Bangladesh). These are the ones that are.
 */
const SHORT_ZONES = new Set([
  'CET',
  'EET',
  'EST',
  'GMT',
  'HST',
  'MET',
  'MST',
  'PRC',
  'ROC',
  'ROK',
  'UCT',
  'UTC',
  'WET',
]);

export function isZone(name: string): boolean {
  return clockOf(name) !== null;
}

interface ZoneClock {
  format: Intl.DateTimeFormat;
  /** Offsets at UTC midnights, by day number. The engine takes a thousand times longer to answer. */
  midnights: Map<number, Ms>;
}

const MOST_MIDNIGHTS = 20_000;
/** Names come from strangers' files, so unknown ones are not collected without end. */
const MOST_CLOCKS = 2_000;
const clocks = new Map<string, ZoneClock | null>();

function clockOf(zone: string): ZoneClock | null {
  const known = clocks.get(zone);
  if (known !== undefined) return known;
  if (clocks.size >= MOST_CLOCKS) clocks.clear();
  const clock = openClock(zone);
  clocks.set(zone, clock);
  return clock;
}

function openClock(zone: string): ZoneClock | null {
  if (/^[a-z]{3}$/i.test(zone) && !SHORT_ZONES.has(zone.toUpperCase())) return null;
  try {
    const format = new Intl.DateTimeFormat('en-US', { timeZone: zone, year: 'numeric', timeZoneName: 'longOffset' });
    return { format, midnights: new Map() };
  } catch {
    return null;
  }
}

/** How far the zone's clocks are ahead of UTC at an instant. An unknown zone is UTC. */
export function offsetAt(at: Ms, zone: string): Ms {
  const clock = zone === 'UTC' ? null : clockOf(zone);
  return clock ? readOffset(clock, at) : 0;
}

function readOffset(clock: ZoneClock, at: Ms): Ms {
  const found = /GMT([+-])(\d\d):(\d\d)(?::(\d\d))?$/.exec(clock.format.format(at));
  if (!found) return 0;
  const [, sign, hours, minutes, seconds = '0'] = found;
  const ahead = (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000;
  return sign === '-' ? -ahead : ahead;
}

function offsetAtMidnight(day: number, zone: string): Ms {
  const clock = zone === 'UTC' ? null : clockOf(zone);
  if (!clock) return 0;
  let offset = clock.midnights.get(day);
  if (offset === undefined) {
    if (clock.midnights.size >= MOST_MIDNIGHTS) clock.midnights.clear();
    offset = readOffset(clock, day * DAY_MS);
    clock.midnights.set(day, offset);
  }
  return offset;
}

export function zonePartsAt(at: Ms, zone: string): ZoneParts {
  return partsOfClock(at + offsetAt(at, zone));
}

/**
 * The instant of a wall clock in a zone. A time that the clocks skip moves forward by the gap; one that comes twice
 * means the first.
 */
export function resolveZoned(parts: ZoneParts, zone: string): { at: Ms; skipped: boolean } {
  return resolveClock(clockMs(parts), zone);
}

/** The same for a wall clock counted in milliseconds, as `clockMs` gives it. */
export function resolveClock(clock: Ms, zone: string): { at: Ms; skipped: boolean } {
  // No clock is more than 14 hours from UTC, so these two midnights lie safely on either side.
  const day = Math.floor(clock / DAY_MS);
  const before = offsetAtMidnight(day - 1, zone);
  const after = offsetAtMidnight(day + 2, zone);
  if (before === after) return { at: clock - before, skipped: false };
  if (offsetAt(clock - before, zone) === before) return { at: clock - before, skipped: false };
  if (offsetAt(clock - after, zone) === after) return { at: clock - after, skipped: false };
  return { at: clock - before, skipped: true };
}

/** A wall clock as a count of milliseconds, so that days and lengths can be added to it without any zone. */
export function clockMs(parts: ZoneParts): Ms {
  // Date.UTC reads the years 0 to 99 as 1900 to 1999.
  const date = new Date(0);
  date.setUTCFullYear(parts.year, parts.month - 1, parts.day);
  return date.setUTCHours(parts.hour, parts.minute, parts.second);
}

export function partsOfClock(clock: Ms): ZoneParts {
  const date = new Date(clock);
  return {
    year: date.getUTCFullYear(),
    month: date.getUTCMonth() + 1,
    day: date.getUTCDate(),
    hour: date.getUTCHours(),
    minute: date.getUTCMinutes(),
    second: date.getUTCSeconds(),
  };
}

/** Null for what is no date or time of the calendar, such as 30 February. */
export function readWall(wall: string): ZoneParts | null {
  const found = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)(?::(\d\d))?$/.exec(wall);
  if (!found) return null;
  const [, year, month, day, hour, minute, second = '0'] = found;
  const parts = {
    year: Number(year),
    month: Number(month),
    day: Number(day),
    hour: Number(hour),
    minute: Number(minute),
    second: Number(second),
  };
  // A day or a month too many would roll over into the next.
  const { month: realMonth, day: realDay } = partsOfClock(clockMs(parts));
  const isDate = realMonth === parts.month && realDay === parts.day;
  return isDate && parts.hour < 24 && parts.minute < 60 && parts.second < 60 ? parts : null;
}

/** A date or a time as calendar files write it (RFC 5545, sections 3.3.4 and 3.3.5). */
export interface CalendarTime {
  parts: ZoneParts;
  dateOnly: boolean;
  utc: boolean;
}

/** Null for anything that is not exactly a date or a time: a wrong time is worse than none. */
export function readCalendarTime(text: string): CalendarTime | null {
  const found = /^(\d{4})-?(\d\d)-?(\d\d)(?:T(\d\d):?(\d\d):?(\d\d)(Z?))?$/i.exec(text.trim());
  if (!found) return null;
  const [, year, month, day, hour, minute, second, zulu] = found;
  const dateOnly = hour === undefined;
  const parts = readWall(`${year}-${month}-${day}T${dateOnly ? '00:00:00' : `${hour}:${minute}:${second}`}`);
  return parts && { parts, dateOnly, utc: Boolean(zulu) };
}

export function partsOf(wall: Wall): ZoneParts {
  const parts = readWall(wall);
  if (!parts) throw new RangeError(`Not a wall clock of the form YYYY-MM-DDTHH:MM:SS: "${wall.slice(0, 40)}"`);
  return parts;
}

export function wallOf(parts: ZoneParts): Wall {
  const two = (value: number) => String(value).padStart(2, '0');
  const date = `${String(parts.year).padStart(4, '0')}-${two(parts.month)}-${two(parts.day)}`;
  return `${date}T${two(parts.hour)}:${two(parts.minute)}:${two(parts.second)}`;
}
