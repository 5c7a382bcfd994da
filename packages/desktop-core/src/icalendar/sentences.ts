/*
 * Turns a parsed invitation into the English a reader sees: one sentence for when it takes place
 * and one for how it repeats. Times go from the organiser's wall clock to an instant and from
 * there to this computer's clock, while all-day dates and floating times are not moved between
 * zones. Repeat rules are parsed first and then worded by frequency, with gaps such as a missing
 * weekday filled from the start. A null travels up from the helpers whenever a rule says more than
 * the sentence could, so a reader gets no half-true description.
 */
import type { ParsedInvite, ParsedWhen } from '../records.ts';
import { dayOf, type RepeatRule, readRule, weekdayOf } from '../recurrence.ts';
import { type CalendarTime, clockMs, localZone, partsOf, readWall, type ZoneParts, zonePartsAt } from '../zones.ts';
import { instantOf, zoneOf } from './published-times.ts';

/**
 * Monday comes first because weekdayOf counts from 0 for Monday; the weekday test in daysText
 * relies on the same order.
 */
const WEEKDAY_NAMES = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];
const MONTH_NAMES = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

/** When a meeting is, in this computer's clock, and in the organiser's where that one shows another time. */
export function inviteWhen(invite: ParsedInvite): string {
  const { start, end } = invite;
  if (start.wall === '') return '';
  if (start.allDay) return datesText(start, end);
  const from = partsOf(start.wall);
  // Null when the end cannot be read as a wall clock; timesText then tells the beginning alone.
  const to = readWall(end.wall);
  // The clock of a zone nobody knows cannot be turned into ours.
  if (!start.floating && start.zone === null) return `${timesText(from, to)} ${invite.startTzid ?? ''}`.trim();

  const startsAt = instantOf(start);
  // The end takes its zone and floating flag from the start, so both walls are read on one clock.
  const endsAt = instantOf({ ...start, wall: end.wall });
  if (startsAt === null) return '';
  const home = localZone();
  const here = zonePartsAt(startsAt, home);
  const times = timesText(here, endsAt === null ? null : zonePartsAt(endsAt, home));
  // The clocks are compared, not the zone names: a home in Accra shows the same 14:00 as UTC, so
  // nothing is added. The organiser's date is put in front of their time only when it is another
  // day there.
  if (clockMs(here) === clockMs(from)) return times;
  const theirDate = dayOf(here) === dayOf(from) ? '' : `${dateText(from)}, `;
  return `${times} (your time) – ${theirDate}${clockText(from)} ${zoneOf(start)}`;
}

function timesText(from: ZoneParts, to: ZoneParts | null): string {
  const begins = `${dateText(from)}, ${clockText(from)}`;
  // An end that is missing, equal to the start or before it is left out, since "to" would then
  // tell nothing or something absurd.
  if (!to || clockMs(to) <= clockMs(from)) return begins;
  return `${begins} to ${dayOf(to) === dayOf(from) ? '' : `${dateText(to)}, `}${clockText(to)}`;
}

function datesText(start: ParsedWhen, end: ParsedWhen): string {
  const first = partsOf(start.wall);
  const next = readWall(end.wall);
  // The end of an all-day event is the first day after it. From the 12th to the 13th is a
  // difference of 1 and so a single day; from the 12th to the 15th is 3 and needs a range.
  if (!next || dayOf(next) - dayOf(first) < 2) return dateText(first);
  // One millisecond before the exclusive end falls on the last day itself, which also works across
  // a month or year boundary. UTC is used because clockMs counts the wall clock as if it were UTC.
  return `${dateText(first)} to ${dateText(zonePartsAt(clockMs(next) - 1, 'UTC'))}`;
}

function dateText(parts: ZoneParts): string {
  return `${WEEKDAY_NAMES[weekdayOf(dayOf(parts))]} ${plainDate(parts)}`;
}

function plainDate({ year, month, day }: ZoneParts): string {
  return `${day} ${MONTH_NAMES[month - 1]} ${year}`;
}

function clockText({ hour, minute }: ZoneParts): string {
  return `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`;
}

/** Null when there is no rule, or none that one plain sentence can hold. */
export function describeRecurrence(rrule: string | null, start?: ParsedWhen): string | null {
  const begins = start ? readWall(start.wall) : null;
  const rule = rrule ? readRule(rrule, begins) : null;
  // Everything hangs on this part: if the days cannot be worded, the count and the last date are
  // not given either.
  const days = rule && daysText(rule, begins);
  if (!rule || !days) return null;
  const times = rule.count === null ? '' : `, ${rule.count === 1 ? 'once' : `${rule.count} times`}`;
  return `${days}${times}${rule.until ? `, until ${untilText(rule.until, start)}` : ''}`;
}

function untilText(until: CalendarTime, start: ParsedWhen | undefined): string {
  // A limit in UTC is told as a date in the start's zone, which may be the day before or after.
  // All-day events, and rules described without a start, keep the date as written.
  const inZone = until.utc && start && !start.allDay && start.wall !== '';
  return plainDate(inZone ? zonePartsAt(clockMs(until.parts), zoneOf(start)) : until.parts);
}

function daysText(rule: RepeatRule, start: ZoneParts | null): string | null {
  const { every, interval, weekdays, monthDays, months, positions } = rule;
  // BYSETPOS picks some of the matching days, which none of the phrases below can express.
  if (positions.length > 0) return null;
  const one = interval === 1;
  switch (every) {
    case 'DAILY':
      if (weekdays.length + monthDays.length + months.length > 0) return null;
      return one ? 'Every day' : `Every ${interval} days`;
    case 'WEEKLY': {
      if (monthDays.length + months.length > 0) return null;
      // The default sort compares as text, which is right here because weekdays are single digits.
      // It sorts the new array from map, so the rule itself stays as it was.
      const named = weekdays.map((day) => day.weekday).sort();
      if (named.length === 0 && start) named.push(weekdayOf(dayOf(start)));
      if (named.length === 0) return one ? 'Every week' : `Every ${interval} weeks`;
      // Monday to Friday, in whatever order the rule gave them, become "weekday" once sorted.
      const list = named.join() === '0,1,2,3,4' ? 'weekday' : listed(named.map((day) => WEEKDAY_NAMES[day] ?? ''));
      return one ? `Every ${list}` : `Every ${interval} weeks on ${list === 'weekday' ? 'weekdays' : list}`;
    }
    case 'MONTHLY': {
      if (months.length > 0) return null;
      const place = placeInMonth(rule, start);
      return place === null ? null : `${one ? 'Every month' : `Every ${interval} months`}${place}`;
    }
    case 'YEARLY': {
      if (weekdays.length + monthDays.length + months.length > 0 && !namesItsStart(rule, start)) return null;
      const on = start ? ` on ${start.day} ${MONTH_NAMES[start.month - 1]}` : '';
      return `${one ? 'Every year' : `Every ${interval} years`}${on}`;
    }
  }
}

/** Many programs spell out the date that the start says already. */
function namesItsStart({ weekdays, monthDays, months }: RepeatRule, start: ZoneParts | null): boolean {
  // Joining makes the comparison strict: with a start in August, "8" matches, while "8,9" and an
  // empty list do not. A yearly rule with weekdays or with a month day but no month is therefore
  // left undescribed.
  if (!start || weekdays.length > 0 || months.join() !== String(start.month)) return false;
  return monthDays.length === 0 || monthDays.join() === String(start.day);
}

const ORDINALS = new Map([
  [1, 'first'],
  [2, 'second'],
  [3, 'third'],
  [4, 'fourth'],
  [5, 'fifth'],
  [-1, 'last'],
]);

/**
 * Three outcomes: a phrase to append, an empty string when there is no start or day to name, and
 * null when the place cannot be said in one phrase.
 */
function placeInMonth({ weekdays, monthDays }: RepeatRule, start: ZoneParts | null): string | null {
  const [weekday, ...moreWeekdays] = weekdays;
  // A rule that names no day falls on the day of its start, so a start on the 12th gives "on the
  // 12th".
  const [monthDay, ...moreDays] = monthDays.length + weekdays.length === 0 && start ? [start.day] : monthDays;
  if (moreWeekdays.length + moreDays.length > 0 || (weekday && monthDay)) return null;
  if (monthDay) return monthDay > 0 ? ` on the ${ordinal(monthDay)}` : monthDay === -1 ? ' on the last day' : null;
  if (!weekday) return '';
  // A weekday whose number is not in the map gives null, which drops the whole sentence.
  const nth = ORDINALS.get(weekday.nth);
  return nth ? ` on the ${nth} ${WEEKDAY_NAMES[weekday.weekday]}` : null;
}

function ordinal(day: number): string {
  // 11, 12 and 13 take "th" although they end in 1, 2 and 3. Otherwise the last digit decides: 22
  // gives "nd", and digits from 4 up run past the list and fall back to "th".
  const ending = day > 10 && day < 14 ? 'th' : (['th', 'st', 'nd', 'rd'][day % 10] ?? 'th');
  return `${day}${ending}`;
}

function listed(names: string[]): string {
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}
