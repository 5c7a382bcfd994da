/**
 * Repeat rules on plain calendar days, numbered from 1 January 1970. A rule never repeats within a day here, so the
 * clock and its zone come in only when a day becomes an instant.
 */
import {
  type CalendarTime,
  clockMs,
  DAY_MS,
  partsOfClock,
  readCalendarTime,
  type ZoneParts,
  zonePartsAt,
} from './zones.ts';

export interface RepeatRule {
  every: 'DAILY' | 'WEEKLY' | 'MONTHLY' | 'YEARLY';
  interval: number;
  count: number | null;
  /** A date without a time means that whole day. */
  until: CalendarTime | null;
  /** Monday is 0. `nth` 0 means each of them, -1 the last. */
  weekdays: { weekday: number; nth: number }[];
  monthDays: number[];
  months: number[];
  positions: number[];
  weekStart: number;
}

export const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU'];

/** The parts of a rule that name a time of the day. */
export const CLOCK_PARTS = { BYHOUR: 'hour', BYMINUTE: 'minute', BYSECOND: 'second' } as const;

export const isClockPart = (name: string): name is keyof typeof CLOCK_PARTS => Object.hasOwn(CLOCK_PARTS, name);

/**
 * Null for a rule that is not understood whole: half of a rule would show meetings on wrong days. Many programs repeat in
 * it at what time the series begins, which says nothing new.
 */
export function readRule(text: string, start?: ZoneParts | null): RepeatRule | null {
  const fields = new Map<string, string>();
  for (const part of text
    .trim()
    .toUpperCase()
    .replace(/^RRULE:/, '')
    .split(';')) {
    if (part.trim() === '') continue;
    const equals = part.indexOf('=');
    const name = part.slice(0, equals).trim();
    if (equals < 1 || fields.has(name)) return null;
    fields.set(name, part.slice(equals + 1).trim());
  }
  const every = fields.get('FREQ');
  if (every !== 'DAILY' && every !== 'WEEKLY' && every !== 'MONTHLY' && every !== 'YEARLY') return null;
  const rule: RepeatRule = {
    every,
    interval: 1,
    count: null,
    until: null,
    weekdays: [],
    monthDays: [],
    months: [],
    positions: [],
    weekStart: 0,
  };
  fields.delete('FREQ');
  for (const [name, value] of fields) {
    const isOwnTime = isClockPart(name) && start && wholeNumber(value, 0, 59) === start[CLOCK_PARTS[name]];
    if (!isOwnTime && !readField(rule, name, value)) return null;
  }
  const numbered = rule.weekdays.some((day) => day.nth !== 0);
  if (numbered && (every === 'DAILY' || every === 'WEEKLY')) return null;
  return rule;
}

function readField(rule: RepeatRule, name: string, value: string): boolean {
  switch (name) {
    case 'INTERVAL':
      rule.interval = wholeNumber(value, 1, 100_000) ?? 0;
      return rule.interval > 0;
    case 'COUNT':
      rule.count = wholeNumber(value, 1, Number.MAX_SAFE_INTEGER);
      return rule.count !== null;
    case 'UNTIL':
      rule.until = readCalendarTime(value);
      return rule.until !== null;
    case 'WKST':
      rule.weekStart = WEEKDAYS.indexOf(value);
      return rule.weekStart >= 0;
    case 'BYDAY':
      return readList(value, rule.weekdays, readWeekday);
    case 'BYMONTHDAY':
      return readList(value, rule.monthDays, (item) => numberButZero(item, 31));
    case 'BYMONTH':
      return readList(value, rule.months, (item) => wholeNumber(item, 1, 12));
    case 'BYSETPOS':
      return readList(value, rule.positions, (item) => numberButZero(item, 366));
    default:
      return false;
  }
}

function readList<T>(value: string, into: T[], read: (item: string) => T | null): boolean {
  // No list has more sensible entries than a year has days, and each is compared with every day looked at.
  const items = [...new Set(value.split(','))];
  if (items.length > 366) return false;
  for (const item of items) {
    const entry = read(item.trim());
    if (entry === null) return false;
    into.push(entry);
  }
  return true;
}

function wholeNumber(text: string, least: number, most: number): number | null {
  const value = /^[+-]?\d+$/.test(text) ? Number(text) : Number.NaN;
  return value >= least && value <= most ? value : null;
}

function numberButZero(text: string, most: number): number | null {
  return wholeNumber(text, -most, most) || null;
}

function readWeekday(text: string): { weekday: number; nth: number } | null {
  const found = /^([+-]?\d{1,2})?(MO|TU|WE|TH|FR|SA|SU)$/.exec(text);
  if (!found) return null;
  const nth = found[1] === undefined ? 0 : numberButZero(found[1], 53);
  return nth === null ? null : { weekday: WEEKDAYS.indexOf(found[2] ?? ''), nth };
}

/** What limits a walk over days, so that no rule can hold the program: days still to be looked at. Shared by many. */
export interface Patience {
  days: number;
}

/** 31 December 9999: a wall clock has four digits for its year. */
export const LAST_DAY = 2_932_896;

export interface RepeatDays {
  days: number[];
  /** `over`: the rule has no later day. `more`: there may be some beyond what was asked. `gave-up`: patience ran out. */
  end: 'over' | 'more' | 'gave-up';
}

/** The last day a rule may use, for something that begins at this wall clock in this zone. */
export function lastDayOf(until: CalendarTime | null, start: ZoneParts, zone: string, allDay: boolean): number {
  if (!until) return Number.POSITIVE_INFINITY;
  if (until.dateOnly || allDay) return dayOf(until.parts);
  const local = until.utc ? zonePartsAt(clockMs(until.parts), zone) : until.parts;
  const timeOfDay = (parts: ZoneParts) => clockMs(parts) - dayOf(parts) * DAY_MS;
  return timeOfDay(local) < timeOfDay(start) ? dayOf(local) - 1 : dayOf(local);
}

export function dayOf(parts: ZoneParts): number {
  return Math.floor(clockMs(parts) / DAY_MS);
}

/**
 * The days of a series from `from` to `to`, both included. The start always belongs to it and counts as its first day,
 * also when the rule alone would not name it.
 */
export function repeatDays(
  rule: RepeatRule,
  start: number,
  asked: { from: number; to: number; lastDay?: number; atMost?: number },
  patience: Patience,
): RepeatDays {
  const { from, lastDay = Number.POSITIVE_INFINITY, atMost = Number.POSITIVE_INFINITY } = asked;
  const to = Math.min(asked.to, LAST_DAY);
  const days: number[] = [];
  const take = (day: number) => {
    if (day >= from && day <= to) days.push(day);
  };
  take(start);
  let counted = 1;
  const filter = dayFilter(rule, start);
  // Without a count nothing depends on the days before the window, so a series from long ago costs no more.
  let period = rule.count === null ? Math.max(0, periodHolding(rule, start, from)) : 0;
  for (; ; period++) {
    if (rule.count !== null && counted >= rule.count) return { days, end: 'over' };
    const [first, next] = periodBounds(rule, start, period);
    if (first > lastDay) return { days, end: 'over' };
    if (first > to || days.length >= atMost) return { days, end: 'more' };
    if (patience.days <= 0) return { days, end: 'gave-up' };
    for (const day of atPositions(filter(first, next, patience), rule.positions)) {
      if (day <= start) continue;
      if (day > lastDay || (rule.count !== null && counted >= rule.count)) return { days, end: 'over' };
      counted++;
      take(day);
    }
  }
}

function atPositions(days: number[], positions: number[]): number[] {
  if (positions.length === 0) return days;
  return days.filter((_, index) => positions.includes(index + 1) || positions.includes(index - days.length));
}

/** The weekday of a day number, Monday 0: 1 January 1970 was a Thursday. */
export function weekdayOf(day: number): number {
  return (((day + 3) % 7) + 7) % 7;
}

function monthOf(day: number): number {
  const { year, month } = partsOfClock(day * DAY_MS);
  return year * 12 + month - 1;
}

/** The first day of a month counted from year 0. */
function monthStart(month: number): number {
  const parts = { year: Math.floor(month / 12), month: (month % 12) + 1, day: 1, hour: 0, minute: 0, second: 0 };
  return dayOf(parts);
}

/** Where the rule's first period begins (a day or a month), and how long one step to the next is. */
function periodSteps(rule: RepeatRule, start: number): { inMonths: boolean; first: number; length: number } {
  switch (rule.every) {
    case 'DAILY':
      return { inMonths: false, first: start, length: 1 };
    case 'WEEKLY':
      return { inMonths: false, first: start - ((weekdayOf(start) - rule.weekStart + 7) % 7), length: 7 };
    case 'MONTHLY':
      return { inMonths: true, first: monthOf(start), length: 1 };
    case 'YEARLY':
      return { inMonths: true, first: Math.floor(monthOf(start) / 12) * 12, length: 12 };
  }
}

function periodHolding(rule: RepeatRule, start: number, day: number): number {
  const { inMonths, first, length } = periodSteps(rule, start);
  return Math.floor(((inMonths ? monthOf(day) : day) - first) / (length * rule.interval));
}

function periodBounds(rule: RepeatRule, start: number, period: number): [first: number, next: number] {
  const { inMonths, first, length } = periodSteps(rule, start);
  const begins = first + period * rule.interval * length;
  return inMonths ? [monthStart(begins), monthStart(begins + length)] : [begins, begins + length];
}

/** Finds the days from `first` up to `next` that meet all of the rule's BY parts; the start stands in for absent ones. */
function dayFilter(rule: RepeatRule, start: number): (first: number, next: number, patience: Patience) => number[] {
  const { month: startMonth, day: startMonthDay } = partsOfClock(start * DAY_MS);
  const plain = rule.weekdays.length === 0 && rule.monthDays.length === 0;
  const byMonth = rule.every === 'MONTHLY' || rule.every === 'YEARLY';
  const monthDays = plain && byMonth ? [startMonthDay] : rule.monthDays;
  const months = plain && rule.every === 'YEARLY' && rule.months.length === 0 ? [startMonth] : rule.months;
  const weekdays =
    rule.every === 'WEEKLY' && rule.weekdays.length === 0 ? [{ weekday: weekdayOf(start), nth: 0 }] : rule.weekdays;
  const nthOfYear = rule.every === 'YEARLY' && rule.months.length === 0;

  let month = { first: 0, next: 0, allowed: false, scopeFirst: 0, scopeNext: 0 };
  const openMonth = (day: number) => {
    const index = monthOf(day);
    const january = index - (index % 12);
    month = {
      first: monthStart(index),
      next: monthStart(index + 1),
      allowed: months.length === 0 || months.includes((index % 12) + 1),
      scopeFirst: monthStart(nthOfYear ? january : index),
      scopeNext: monthStart(nthOfYear ? january + 12 : index + 1),
    };
  };
  return (first, next, patience) => {
    const found: number[] = [];
    for (let day = first; day < next; day++) {
      patience.days--;
      if (day < month.first || day >= month.next) openMonth(day);
      if (!month.allowed) {
        day = month.next - 1;
        continue;
      }
      const onMonthDay =
        monthDays.length === 0 || monthDays.includes(day - month.first + 1) || monthDays.includes(day - month.next);
      if (onMonthDay && (weekdays.length === 0 || onWeekday(weekdays, day, month.scopeFirst, month.scopeNext)))
        found.push(day);
    }
    return found;
  };
}

function onWeekday(weekdays: RepeatRule['weekdays'], day: number, scopeFirst: number, scopeNext: number): boolean {
  const weekday = weekdayOf(day);
  const fromFirst = Math.floor((day - scopeFirst) / 7) + 1;
  const fromLast = -Math.floor((scopeNext - 1 - day) / 7) - 1;
  return weekdays.some(
    (one) => one.weekday === weekday && (one.nth === 0 || one.nth === fromFirst || one.nth === fromLast),
  );
}
