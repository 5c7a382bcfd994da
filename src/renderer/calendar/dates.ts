import { cal } from './state.ts';

// Days and clocks as the calendar's zone counts them. A typed time never becomes an instant on the page: it goes to the
// main process as a wall clock with its zone, and what comes back as instants is only placed. A "label" is a plain date,
// held as its midnight in UTC.

/** "YYYY-MM-DD". */
export type DayKey = string;

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_LENGTH_MS = 24 * HOUR_MS;

export const WEEKDAY_NAMES = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];

const stampFormats = new Map<string, Intl.DateTimeFormat>();

/** "YYYY-MM-DDTHH:MM" on the clock of a zone, which is what a field for date and time holds. */
export function localValue(instant: number, zone: string | null = null): string {
  const timeZone = zone ?? cal.zone;
  let format = stampFormats.get(timeZone);
  if (!format) {
    const digits = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const;
    format = new Intl.DateTimeFormat('en-GB', { ...digits, year: 'numeric', hourCycle: 'h23', timeZone });
    stampFormats.set(timeZone, format);
  }
  const [, day, month, year = '', hour, minute] =
    /(\d+)\D+(\d+)\D+(\d+)\D+(\d+)\D+(\d+)/.exec(format.format(instant)) ?? [];
  return `${year.padStart(4, '0')}-${month}-${day}T${hour}:${minute}`;
}

export const dayKeyOf = (instant: number): DayKey => localValue(instant).slice(0, 10);
export const clockOf = (instant: number): string => localValue(instant).slice(11);
export const todayKey = (): DayKey => dayKeyOf(Date.now());

export function minutesInto(instant: number): number {
  const [hours = 0, minutes = 0] = clockOf(instant).split(':').map(Number);
  return hours * 60 + minutes;
}

export const labelOf = (key: DayKey): number => Date.parse(`${key}T00:00:00Z`);
export const keyOfLabel = (label: number): DayKey => new Date(label).toISOString().slice(0, 10);
export const dayKeyPlus = (key: DayKey, days: number): DayKey => keyOfLabel(labelOf(key) + days * DAY_LENGTH_MS);

/** A wall clock this many minutes past the midnight of a date. */
export const wallAt = (key: DayKey, minutes: number): string =>
  new Date(labelOf(key) + minutes * MINUTE_MS).toISOString().slice(0, 19);

const dayStarts = new Map<string, number>();

/** When a date begins in the calendar's zone. */
export function dayStart(key: DayKey): number {
  const known = dayStarts.get(`${key} ${cal.zone}`);
  if (known !== undefined) return known;
  // Zones lie up to fourteen hours before and twelve behind UTC. A few skip midnight, so the first minute is looked for.
  let before = labelOf(key) - 15 * HOUR_MS;
  let within = labelOf(key) + 13 * HOUR_MS;
  while (within - before > MINUTE_MS) {
    const middle = before + Math.floor((within - before) / 2 / MINUTE_MS) * MINUTE_MS;
    if (dayKeyOf(middle) < key) before = middle;
    else within = middle;
  }
  dayStarts.set(`${key} ${cal.zone}`, within);
  return within;
}

/** The Monday on or before a date. */
export function weekStart(label: number): number {
  const day = Math.floor(label / DAY_LENGTH_MS) * DAY_LENGTH_MS;
  return day - ((new Date(day).getUTCDay() + 6) % 7) * DAY_LENGTH_MS;
}

/** The first day of the month that lies `by` months from the one a date is in. */
export function monthStart(label: number, by = 0): number {
  const date = new Date(label);
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + by, 1);
}

/** The format is made once: that takes far longer than writing a date with it. */
function dateWriter(options: Intl.DateTimeFormatOptions): (label: number) => string {
  const format = new Intl.DateTimeFormat('en-GB', { ...options, timeZone: 'UTC' });
  return (label) => format.format(label);
}

/** "March 2026". */
export const monthTitle = dateWriter({ month: 'long', year: 'numeric' });
const weekday = dateWriter({ weekday: 'long' });
const dayAndMonth = dateWriter({ day: 'numeric', month: 'long' });
const shortMonth = dateWriter({ month: 'short' });

/** "Tuesday 24 March". */
export const dayTitle = (key: DayKey): string => `${weekday(labelOf(key))} ${dayAndMonth(labelOf(key))}`;

export function weekTitle(start: number): string {
  const end = start + 6 * DAY_LENGTH_MS;
  const [month, lastMonth] = [start, end].map((label) => shortMonth(label).slice(0, 3));
  const [day, lastDay] = [start, end].map((label) => new Date(label).getUTCDate());
  const year = new Date(end).getUTCFullYear();
  return month === lastMonth
    ? `${day}-${lastDay} ${month} ${year}`
    : `${day} ${month} - ${lastDay} ${lastMonth} ${year}`;
}
