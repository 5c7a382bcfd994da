import { LONGEST_SHOWN } from '../cut.ts';
import type { EventRow, Ms, Occurrence } from '../records.ts';
import {
  dayOf,
  LAST_DAY,
  lastDayOf,
  type Patience,
  type RepeatDays,
  type RepeatRule,
  readRule,
  repeatDays,
} from '../recurrence.ts';
import { clockMs, DAY_MS, localZone, readWall, resolveClock, zonePartsAt } from '../zones.ts';
import type { Store } from './index.ts';

/** More than anybody looks at: two and a half years of a daily event. */
const MOST_OCCURRENCES = 1_000;
/** A century for one series: 1 to 4 ms. A rule that finds nothing, or a count without end, stops here. */
const DAYS_FOR_A_SERIES = 40_000;
/** For one call over all events, some 50 ms. A feed of thousands of such rules stops here. */
const DAYS_FOR_A_CALL = 1_000_000;
/** The span of an all-day event was worked out in the zone of that day. Zones lie up to 26 hours apart. */
const SPAN_MARGIN = 26 * 3_600_000;

/** While an event is written, half a millisecond: files hold many. Enough for 27 years of a daily count. */
const DAYS_FOR_A_SPAN = 10_000;
/** The last occurrence before an end date is looked for in its last three years. */
const CLOSING_DAYS = 1_100;

export type EventTimes = Pick<EventRow, 'starts_wall' | 'ends_wall' | 'tzid' | 'all_day' | 'rrule' | 'exdates'>;

interface Series {
  zone: string;
  allDay: boolean;
  startDay: number;
  /** Milliseconds from midnight to the start, and from the start to the end, on the wall clock. */
  startClock: Ms;
  length: Ms;
  rule: RepeatRule | null;
  lastDay: number;
  /** A series has one occurrence a day at most, so the day says which one is left out. */
  excluded: Set<number>;
}

/** Null when the row holds no readable start: rows may have been written by others. */
function readSeries(row: EventTimes, home: string): Series | null {
  const start = readWall(row.starts_wall);
  if (!start) return null;
  const allDay = row.all_day === 1;
  const zone = allDay ? home : (row.tzid ?? 'UTC');
  const startDay = dayOf(start);
  const startClock = allDay ? 0 : clockMs(start) - startDay * DAY_MS;
  const end = readWall(row.ends_wall ?? '');
  const endClock = end ? clockMs(end) : 0;
  const length = allDay
    ? Math.max(Math.floor(endClock / DAY_MS) - startDay, 1) * DAY_MS
    : Math.max(endClock - startDay * DAY_MS - startClock, 0);
  const rule = row.rrule ? readRule(row.rrule, start) : null;
  const lastDay = lastDayOf(rule?.until ?? null, start, zone, allDay);
  const excluded = new Set(readExclusions(row.exdates).map((at) => exclusionDay(at, allDay ? 'UTC' : zone)));
  return { zone, allDay, startDay, startClock, length, rule, lastDay, excluded };
}

export function readExclusions(exdates: string): Ms[] {
  if (exdates === '[]') return [];
  try {
    const list: unknown = JSON.parse(exdates);
    return Array.isArray(list) ? list.filter((at): at is Ms => typeof at === 'number' && Math.abs(at) < 8e15) : [];
  } catch {
    return [];
  }
}

/** All-day events keep their exclusions as midnight UTC, so their zone here is UTC. */
export function exclusionDay(at: Ms, zone: string): number {
  return dayOf(zonePartsAt(at, zone));
}

function timesOn(series: Series, day: number): { startsAt: Ms; endsAt: Ms; skipped: boolean } {
  const clock = day * DAY_MS + series.startClock;
  const { at: startsAt, skipped } = resolveClock(clock, series.zone);
  // A meeting moved out of a gap keeps its length; everything else ends when its own clock says.
  const endsAt =
    skipped && !series.allDay ? startsAt + series.length : resolveClock(clock + series.length, series.zone).at;
  return { startsAt, endsAt: Math.max(startsAt, endsAt), skipped: skipped && !series.allDay };
}

function daysOf(
  series: Series,
  asked: { from: number; to: number; atMost?: number | undefined },
  patience: Patience,
): RepeatDays {
  const { rule, startDay, lastDay } = series;
  if (rule) return repeatDays(rule, startDay, { ...asked, lastDay }, patience);
  return { days: startDay >= asked.from && startDay <= asked.to ? [startDay] : [], end: 'over' };
}

/**
 * From the start of the first occurrence to the end of the last. `last_at` is null for a series without an end, or
 * with one too far off to look for; both are null when every occurrence has been taken out.
 */
export function eventSpan(row: EventTimes): { first_at: Ms | null; last_at: Ms | null } {
  // Asking for the computer's zone takes longer than all the rest, and files hold thousands of events.
  const series = readSeries(row, row.all_day === 1 ? localZone() : 'UTC');
  if (!series) return { first_at: null, last_at: null };
  const patience = { days: DAYS_FOR_A_SPAN };
  const kept = (day: number) => !series.excluded.has(day);
  // A count has to be walked through; otherwise the two ends are enough.
  const counted = typeof series.rule?.count === 'number';
  const atMost = counted ? undefined : series.excluded.size + 1;
  const opening = daysOf(series, { from: series.startDay, to: LAST_DAY, atMost }, patience);
  const first = opening.days.find(kept);
  if (opening.end === 'over') {
    const last = opening.days.findLast(kept);
    if (first === undefined || last === undefined) return { first_at: null, last_at: null };
    return { first_at: timesOn(series, first).startsAt, last_at: timesOn(series, last).endsAt };
  }
  const first_at = timesOn(series, first ?? series.startDay).startsAt;
  if (counted || series.lastDay > LAST_DAY) return { first_at, last_at: null };
  const closing = daysOf(series, { from: series.lastDay - CLOSING_DAYS, to: series.lastDay }, patience);
  return { first_at, last_at: timesOn(series, closing.days.findLast(kept) ?? series.lastDay).endsAt };
}

type OccurrenceSource = EventTimes &
  Pick<EventRow, 'id' | 'calendar_id' | 'summary' | 'location' | 'status' | 'reminder_minutes'>;

// A person's own calendars come first: strangers' rules must not use up what theirs need.
const IN_WINDOW = `
  SELECT e.id, e.calendar_id, substr(e.summary, 1, ${LONGEST_SHOWN}) AS summary,
         substr(e.location, 1, ${LONGEST_SHOWN}) AS location, e.status, e.reminder_minutes,
         e.starts_wall, e.ends_wall, e.tzid, e.all_day, e.rrule, e.exdates
    FROM events e JOIN calendars c ON c.id = +e.calendar_id
   WHERE e.first_at <= ? AND (e.last_at >= ? OR e.last_at IS NULL)
     AND CASE WHEN ? IS NULL THEN c.visible ELSE c.id IN (SELECT value FROM json_each(?)) END
   ORDER BY c.kind = 'subscribed', e.id`;

export function occurrences(store: Store, a: { from: Ms; to: Ms; calendarIds?: number[] | null }): Occurrence[] {
  const chosen = a.calendarIds ? JSON.stringify(a.calendarIds) : null;
  const rows = store.sql(IN_WINDOW).all(a.to + SPAN_MARGIN, a.from - SPAN_MARGIN, chosen, chosen) as OccurrenceSource[];
  const home = localZone();
  const patience = { days: DAYS_FOR_A_CALL };
  const found: Occurrence[] = [];
  for (const row of rows) for (const occurrence of occurrencesOf(row, a, home, patience)) found.push(occurrence);
  return found.sort((one, other) => one.startsAt - other.startsAt || one.eventId - other.eventId);
}

function occurrencesOf(row: OccurrenceSource, window: { from: Ms; to: Ms }, home: string, all: Patience): Occurrence[] {
  const series = readSeries(row, home);
  if (!series) return [];
  const atMost = MOST_OCCURRENCES + series.excluded.size + 3;
  const own = { days: Math.min(DAYS_FOR_A_SERIES, all.days) };
  const allowed = own.days;
  const { days, end } = daysOf(
    series,
    {
      from: Math.floor((window.from - series.length) / DAY_MS) - 2,
      to: Math.floor(window.to / DAY_MS) + 1,
      atMost,
    },
    own,
  );
  all.days -= allowed - own.days;

  const met = days
    .filter((day) => !series.excluded.has(day))
    .map((day) => timesOn(series, day))
    .filter(({ startsAt, endsAt }) => startsAt < window.to && (endsAt > window.from || startsAt >= window.from));
  const truncated = end === 'gave-up' || days.length >= atMost || met.length > MOST_OCCURRENCES;
  const partialReason = row.rrule && !series.rule ? 'unsupported' : truncated ? 'truncated' : null;
  return met.slice(0, MOST_OCCURRENCES).map(({ startsAt, endsAt, skipped }) => ({
    eventId: row.id,
    calendarId: row.calendar_id,
    startsAt,
    endsAt,
    summary: row.summary,
    location: row.location,
    allDay: series.allDay,
    status: row.status,
    reminderMinutes: row.reminder_minutes,
    skipped,
    partial: partialReason !== null,
    partialReason,
  }));
}
