/** Describes a zone to programs that do not know its name (RFC 5545, section 3.6.5). */
import type { Ms } from '../records.ts';
import { dayOf, WEEKDAYS, weekdayOf } from '../recurrence.ts';
import { clockMs, DAY_MS, offsetAt, partsOfClock, wallOf } from '../zones.ts';
import { writeLine } from './lines.ts';

/** Described this far beyond today and the first date; changes that still come every year then go on for ever. */
const YEARS_AHEAD = 10;
/** Zones were local customs before. */
const FIRST_YEAR = 1900;
/** Two changes closer together than this do not happen, so no step over a year can miss them. */
const STEP = 7 * DAY_MS;

interface Change {
  /** The wall clock that the change replaces, as it stood at that moment. */
  clock: Ms;
  from: Ms;
  to: Ms;
}

/** For an event or a series that begins at `first`. */
export function describeZone(zone: string, first: Ms): string {
  const startYear = partsOfClock(first).year;
  const firstYear = Math.max(startYear - 1, FIRST_YEAR);
  const lastYear = Math.min(Math.max(startYear, partsOfClock(Date.now()).year) + YEARS_AHEAD, 9998);
  const begins = startOfYear(firstYear);
  const groups = Map.groupBy(
    changesBetween(zone, begins, startOfYear(lastYear + 1)),
    ({ clock, from, to }) => `${from} ${to} ${partsOfClock(clock).month} ${timeOfDay(clock)}`,
  );
  const offset = offsetAt(begins, zone);
  return [
    'BEGIN:VTIMEZONE\r\n',
    writeLine('TZID', {}, zone),
    part({ clock: begins + offset, from: offset, to: offset }, []),
    ...[...groups.values()].map((changes) => describeChanges(changes, lastYear)),
    'END:VTIMEZONE\r\n',
  ].join('');
}

function startOfYear(year: number): Ms {
  return clockMs({ year, month: 1, day: 1, hour: 0, minute: 0, second: 0 });
}

function timeOfDay(clock: Ms): Ms {
  return clock - Math.floor(clock / DAY_MS) * DAY_MS;
}

function changesBetween(zone: string, begins: Ms, ends: Ms): Change[] {
  const changes: Change[] = [];
  let from = offsetAt(begins, zone);
  for (let at = begins; at < ends; at += STEP) {
    const to = offsetAt(at + STEP, zone);
    if (to === from) continue;
    let before = at;
    let after = at + STEP;
    while (after - before > 1000) {
      const middle = before + Math.floor((after - before) / 2000) * 1000;
      if (offsetAt(middle, zone) === from) before = middle;
      else after = middle;
    }
    changes.push({ clock: after + from, from, to });
    from = to;
  }
  return changes;
}

/** One rule for what comes on the same weekday of its month every year from some year on; other dates by themselves. */
function describeChanges(changes: Change[], lastYear: number): string {
  const gap = changes.findLastIndex(
    ({ clock }, index) => partsOfClock(clock).year !== lastYear - (changes.length - 1 - index),
  );
  const yearly = changes.slice(gap + 1);
  const [first, ...others] = yearly.map(({ clock }) => placesInMonth(clock));
  const place = first?.find((one) => others.every((places) => places.includes(one)));
  if (place === undefined || others.length === 0) return changes.map((change) => part(change, [])).join('');
  return [
    ...changes.slice(0, gap + 1).map((change) => part(change, [])),
    ...yearly.slice(0, 1).map((change) => {
      const rule = `FREQ=YEARLY;BYMONTH=${partsOfClock(change.clock).month};BYDAY=${place}`;
      return part(change, [writeLine('RRULE', {}, rule)]);
    }),
  ].join('');
}

/** "2SU" and "-3SU" for a second Sunday with two more to come. */
function placesInMonth(clock: Ms): string[] {
  const parts = partsOfClock(clock);
  const day = dayOf(parts);
  const left = dayOf({ ...parts, month: parts.month + 1, day: 1 }) - 1 - day;
  const weekday = WEEKDAYS[weekdayOf(day)];
  return [`-${Math.floor(left / 7) + 1}${weekday}`, `${Math.floor((parts.day - 1) / 7) + 1}${weekday}`];
}

function part(change: Change, more: string[]): string {
  const name = change.to > change.from ? 'DAYLIGHT' : 'STANDARD';
  return [
    `BEGIN:${name}\r\n`,
    writeLine('DTSTART', {}, stamp(change.clock)),
    ...more,
    writeLine('TZOFFSETFROM', {}, offsetText(change.from)),
    writeLine('TZOFFSETTO', {}, offsetText(change.to)),
    `END:${name}\r\n`,
  ].join('');
}

function stamp(clock: Ms): string {
  return wallOf(partsOfClock(clock)).replace(/[-:]/g, '');
}

function offsetText(offset: Ms): string {
  const { hour, minute, second } = partsOfClock(Math.abs(offset));
  const digits = [hour, minute, ...(second ? [second] : [])].map((value) => String(value).padStart(2, '0')).join('');
  return `${offset < 0 ? '-' : '+'}${digits}`;
}
