import type { Wall } from './records.ts';
import { CLOCK_PARTS, dayOf, isClockPart, type RepeatRule, readRule, WEEKDAYS, weekdayOf } from './recurrence.ts';
import { clockMs, DAY_MS, offsetAt, partsOf, partsOfClock, resolveClock, wallOf, type ZoneParts } from './zones.ts';

export interface SeriesStart {
  wall: Wall;
  /** "UTC" for whole days. */
  zone: string;
}

/**
 * The rule of a series whose start moves. What names its days and its end moves along: "every Tuesday" would else stay on
 * Tuesdays, and the last date fall behind an end that was set to the minute. A rule that no move describes, such as the
 * last working day of the month, stays as it is.
 */
export function movedRule(text: string, from: SeriesStart, to: SeriesStart): string {
  const [old, start] = [partsOf(from.wall), partsOf(to.wall)];
  const rule = readRule(text, old);
  if (!rule || (from.wall === to.wall && from.zone === to.zone)) return text;
  return text
    .split(';')
    .map((field) => {
      const name = field.slice(0, field.indexOf('=')).trim().toUpperCase();
      if (isClockPart(name)) return `${name}=${start[CLOCK_PARTS[name]]}`;
      const value = name === 'UNTIL' ? movedEnd(rule, from, to) : movedDays(rule, name, old, start);
      return value === null ? field : `${name}=${value}`;
    })
    .join(';');
}

function movedEnd({ until }: RepeatRule, from: SeriesStart, to: SeriesStart): string | null {
  if (!until) return null;
  const [old, start] = [partsOf(from.wall), partsOf(to.wall)];
  const ends = clockMs(until.parts);
  const written = (clock: number): string => wallOf(partsOfClock(clock)).replace(/[-:]/g, '');
  if (until.dateOnly) return written(ends + (dayOf(start) - dayOf(old)) * DAY_MS).slice(0, 8);
  const by = clockMs(start) - clockMs(old);
  if (!until.utc) return written(ends + by);
  return `${written(resolveClock(ends + offsetAt(ends, from.zone) + by, to.zone).at)}Z`;
}

function movedDays(rule: RepeatRule, name: string, old: ZoneParts, start: ZoneParts): string | number | null {
  const { every, weekdays, monthDays, months, positions } = rule;
  const days = dayOf(start) - dayOf(old);
  if (days === 0 || positions.length > 0) return null;
  if (name === 'BYMONTHDAY') return monthDays.length === 1 && monthDays[0] === old.day ? start.day : null;
  if (name === 'BYMONTH') return every === 'YEARLY' && months.length === 1 ? start.month : null;
  if (name !== 'BYDAY') return null;
  const [{ nth } = { nth: 0 }] = weekdays;
  if (weekdays.every((day) => day.nth === 0)) {
    return weekdays.map(({ weekday }) => WEEKDAYS[(((weekday + days) % 7) + 7) % 7]).join(',');
  }
  if (weekdays.length > 1 || (every === 'YEARLY' && months.length === 0)) return null;
  const daysLeft = dayOf({ ...start, month: start.month + 1, day: 1 }) - 1 - dayOf(start);
  const place = nth > 0 ? Math.ceil(start.day / 7) : -Math.floor(daysLeft / 7) - 1;
  return `${place}${WEEKDAYS[weekdayOf(dayOf(start))]}`;
}
