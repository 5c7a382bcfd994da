/** The time zones a calendar file names, and the ones it only describes (RFC 5545, section 3.6.5). */
import { findIana, WINDOWS_TO_IANA_MAP } from 'windows-iana';
import type { Ms } from '../records.ts';
import { dayOf, type Patience, type RepeatRule, readRule, repeatDays } from '../recurrence.ts';
import { clockMs, DAY_MS, isZone, localZone, partsOfClock, resolveClock } from '../zones.ts';
import { type Component, property, textOf } from './lines.ts';
import { readClock } from './published-times.ts';

export type PublishedZone =
  | { kind: 'named'; name: string }
  /** Known by its description only. `likeIn` names the zone whose clocks show the same in that year, where there is one. */
  | { kind: 'described'; offsetAt: (clock: Ms) => Ms; likeIn: (year: number) => string | null }
  | { kind: 'unknown' };

export type ZoneBook = (tzid: string) => PublishedZone;

/** There are not so many zones in the world, and each name looked up takes time. */
const MOST_ZONES = 600;

/** How often the descriptions of one file are compared with the zones of the world: each by the year, each half a millisecond. */
const MOST_COMPARISONS = 300;

export function zonesIn(calendars: Component[]): ZoneBook {
  const described = new Map<string, Component>();
  for (const calendar of calendars) {
    for (const zone of calendar.components) if (zone.name === 'VTIMEZONE') described.set(textOf(zone, 'TZID'), zone);
  }
  const known = new Map<string, PublishedZone>();
  const comparisons = { left: MOST_COMPARISONS };
  return (tzid) => {
    const found = known.get(tzid);
    if (found || known.size >= MOST_ZONES) return found ?? { kind: 'unknown' };
    const zone = publishedZone(tzid, described.get(tzid), comparisons);
    known.set(tzid, zone);
    return zone;
  };
}

function publishedZone(tzid: string, description: Component | undefined, comparisons: { left: number }): PublishedZone {
  const name = ianaName(tzid) ?? (description ? ianaName(textOf(description, 'X-LIC-LOCATION')) : null);
  if (name) return { kind: 'named', name };
  const changes = description ? clockChanges(description) : [];
  if (changes.length === 0) return { kind: 'unknown' };
  const offsetAt = offsetsOf(changes);
  const known = new Map<number, string | null>();
  const likeIn = (year: number) => {
    const found = known.get(year);
    if (found !== undefined || comparisons.left === 0) return found ?? null;
    comparisons.left -= 1;
    const like = zoneLike(offsetAt, year);
    known.set(year, like);
    return like;
  };
  return { kind: 'described', offsetAt, likeIn };
}

/** Takes "/mozilla.org/20050126_1/Europe/London" and "GMT Standard Time" for Europe/London. */
function ianaName(tzid: string): string | null {
  const segments = tzid.split('/');
  // Three segments are the longest names: America/Argentina/Buenos_Aires.
  for (let length = Math.min(3, segments.length); length > 0; length--) {
    const name = segments.slice(-length).join('/');
    if (isZone(name)) return name.toUpperCase() === 'UTC' ? 'UTC' : name;
  }
  return findIana(tzid)[0] ?? null;
}

interface ClockChange {
  start: Ms;
  rule: RepeatRule | null;
  /** Days on which it happened as well. */
  days: number[];
  from: Ms;
  to: Ms;
}

/** More than any zone has had. A description is a stranger's, and every time in its file is looked up here. */
const MOST_CHANGES = 300;

function clockChanges(description: Component): ClockChange[] {
  const changes: ClockChange[] = [];
  for (const part of description.components.slice(0, MOST_CHANGES)) {
    const start = readClock(property(part, 'DTSTART')?.value ?? '');
    const from = readOffset(textOf(part, 'TZOFFSETFROM'));
    const to = readOffset(textOf(part, 'TZOFFSETTO'));
    if (!start || to === null) continue;
    const rule = readRule(property(part, 'RRULE')?.value ?? '', start.parts);
    const days = part.properties
      .filter((one) => one.name === 'RDATE')
      .flatMap((one) => one.value.split(','))
      .slice(0, MOST_CHANGES)
      .map(readClock)
      .flatMap((clock) => (clock ? [dayOf(clock.parts)] : []));
    changes.push({ start: clockMs(start.parts), rule, days, from: from ?? to, to });
  }
  return changes.sort((one, other) => one.start - other.start);
}

function readOffset(text: string): Ms | null {
  const found = /^([+-]?)(\d\d):?(\d\d):?(\d\d)?$/.exec(text);
  if (!found) return null;
  const [, sign, hours, minutes, seconds = '0'] = found;
  const ahead = (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000;
  return sign === '-' ? -ahead : ahead;
}

/** Days looked at for all the rules of one description: enough for a thousand years, too few to hold anybody up. */
const MOST_DAYS = 200_000;

/** Answers the offset of a wall clock, from a list of changes that is worked out once for each year. */
function offsetsOf(changes: ClockChange[]): (clock: Ms) => Ms {
  const years = new Map<number, { at: Ms; to: Ms }[]>();
  const patience = { days: MOST_DAYS };
  return (clock) => {
    const { year } = partsOfClock(clock);
    const onsets = years.get(year) ?? onsetsUntil(changes, year, patience);
    years.set(year, onsets);
    return onsets.findLast((onset) => onset.at <= clock)?.to ?? changes[0]?.from ?? 0;
  };
}

function onsetsUntil(changes: ClockChange[], year: number, patience: Patience): { at: Ms; to: Ms }[] {
  if (patience.days <= 0) return [];
  const lastDay = dayOf({ year, month: 12, day: 31, hour: 0, minute: 0, second: 0 });
  const onsets = changes.flatMap(({ start, rule, days, from, to }) => {
    const startDay = Math.floor(start / DAY_MS);
    // The rule's end is in UTC, up to a day from the clock on the wall. The next change is months away.
    const ruleEnds = rule?.until ? Math.min(lastDay, dayOf(rule.until.parts) + 1) : lastDay;
    const repeated = rule ? repeatDays(rule, startDay, { from: ruleEnds - 800, to: ruleEnds }, patience).days : [];
    // A time that the change skips is read with the clock before it.
    const timeOfDay = start - startDay * DAY_MS + Math.max(to - from, 0);
    return [startDay, ...days, ...repeated]
      .filter((day) => day <= lastDay)
      .map((day) => ({ at: day * DAY_MS + timeOfDay, to }));
  });
  patience.days -= onsets.length;
  return onsets.sort((one, other) => one.at - other.at);
}

/**
 * A repeating event cannot be kept in UTC: it would move with every clock change, and over midnight to another weekday.
 * Descriptions are often out of date by some weeks a year, so the zone that agrees in most weeks is the one meant. The
 * computer's own is tried first, then one for each clock in use.
 */
function zoneLike(offsetAt: (clock: Ms) => Ms, year: number): string | null {
  const newYear = clockMs({ year, month: 1, day: 1, hour: 12, minute: 0, second: 0 });
  const noons = Array.from({ length: 52 }, (_, week) => newYear + week * 7 * DAY_MS);
  const instants = new Map(noons.map((clock) => [clock, clock - offsetAt(clock)]));
  const agrees = (zone: string) => (clock: Ms) => resolveClock(clock, zone).at === instants.get(clock);
  const winterAndSummer = [2, 28].flatMap((week) => noons[week] ?? []);
  let best: { zone: string | null; weeks: number } = { zone: null, weeks: noons.length / 2 };
  for (const zone of [localZone(), ...CLOCKS_IN_USE]) {
    if (!winterAndSummer.some(agrees(zone))) continue;
    const weeks = noons.filter(agrees(zone)).length;
    if (weeks > best.weeks) best = { zone, weeks };
    if (weeks === noons.length) break;
  }
  return best.zone;
}

const CLOCKS_IN_USE = WINDOWS_TO_IANA_MAP.filter(({ territory }) => territory === '001').map(({ iana }) => iana[0]);
