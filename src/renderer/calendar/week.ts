/*
 * Draws the week on screen: a heading for each day, a strip of all-day events and a column of
 * hours per day. The same day keys feed all three, so headings, cells and columns line up. Timed
 * events are laid out in lanes and then placed by CSS properties counted in minutes from midnight.
 * The first draw that has a height also scrolls to the working day, and the shared state remembers
 * it.
 */
import type { Occurrence } from '@veltrane/desktop-core/records';
import { $, make } from '../kit/elements.ts';
import {
  clockOf,
  DAY_LENGTH_MS,
  type DayKey,
  dayKeyPlus,
  dayStart,
  keyOfLabel,
  minutesInto,
  todayKey,
  WEEKDAY_NAMES,
  weekTitle,
} from './dates.ts';
import { dayBucket, markPickedDay, standsFor } from './day.ts';
import { laneOut, type PlacedBlock } from './lanes.ts';
import { cal } from './state.ts';

/** The whole day: a window of working hours would hide the early flight. */
const HOURS = Array.from({ length: 24 }, (_, hour) => hour);
const DAY_MINUTES = 24 * 60;
/** A shorter meeting could be neither read nor pressed. */
const LEAST_DRAWN_MINUTES = 18;
/** In a shorter one, time and title share a line. */
const TWO_LINES_MINUTES = 36;
/** Seven in the morning. */
const WORKING_DAY = 7 / 24;
/**
 * Pixels taken off the scroll: a body 1200 high goes to 1200 × 7 / 24 - 8 = 342.
 */
const HALF_A_LINE = 8;

/**
 * Counts on from the Monday label in steps of one day's length, so the last key is six steps on.
 */
export const shownWeek = (weekOf: number): DayKey[] =>
  WEEKDAY_NAMES.map((_, day) => keyOfLabel(weekOf + day * DAY_LENGTH_MS));

export function drawWeek(weekOf: number, events: Occurrence[]): void {
  const keys = shownWeek(weekOf);
  const today = todayKey();
  $('cal-title').textContent = weekTitle(weekOf);
  const headings = keys.map((key, index) => {
    // The key ends in the day of the month: "2024-03-05" gives "05", and the number drops the
    // zero.
    const [name = '', number] = [WEEKDAY_NAMES[index], String(Number(key.slice(8)))];
    const heading = make('button', 'cal-week-day', make('span', 'cal-week-dow', name), make('span', 'cal-num', number));
    heading.type = 'button';
    return marked(heading, key, today);
  });
  $('cal-week-head').replaceChildren(make('span', 'cal-gutter-head'), ...headings);
  drawAllDay(keys, events, today);

  const body = $('cal-week-body');
  // Midnight gets an empty label, and hour 7 gets "07:00".
  const axis = HOURS.map((hour) => make('span', 'cal-hour-label', hour ? `${String(hour).padStart(2, '0')}:00` : ''));
  body.replaceChildren(make('div', 'cal-axis', ...axis), ...keys.map((key) => dayColumn(key, events, today)));
  // A height of zero means that the view is not laid out. The flag stays unset, so a later draw
  // can still scroll.
  if (cal.scrolled || body.scrollHeight === 0) return;
  // An hour's name stands half above its line.
  body.scrollTop = body.scrollHeight * WORKING_DAY - HALF_A_LINE;
  cal.scrolled = true;
}

function marked<Kind extends HTMLElement>(element: Kind, key: DayKey, today: DayKey): Kind {
  element.dataset.day = key;
  element.classList.toggle('today', key === today);
  markPickedDay(element);
  return element;
}

function drawAllDay(keys: DayKey[], events: Occurrence[], today: DayKey): void {
  const allDay = events.filter((event) => event.allDay);
  const strip = $('cal-week-allday');
  strip.hidden = allDay.length === 0;
  const cells = keys.map((key) => {
    // An event must cover more than half of the day. One from 01:00 to 01:00 covers 23 hours of
    // the first date and one of the second, so it gets a chip on the first alone.
    const chips = allDay
      .filter((event) => mostlyOn(event, dayStart(key), dayStart(dayKeyPlus(key, 1))))
      .map((event) => standsFor(make('button', 'cal-allday-chip', event.summary || '(no title)'), event));
    const cell = make('div', 'cal-allday-cell', ...chips);
    cell.classList.toggle('today', key === today);
    return cell;
  });
  strip.replaceChildren(make('span', 'cal-allday-label', 'All day'), ...cells);
}

/** A day that spills an hour over midnight, as another zone's days do, is drawn on its own date only. */
const mostlyOn = ({ startsAt, endsAt }: Occurrence, from: number, to: number): boolean =>
  Math.min(endsAt, to) - Math.max(startsAt, from) > (to - from) / 2;

function dayColumn(key: DayKey, events: Occurrence[], today: DayKey): HTMLElement {
  const slots = HOURS.map((hour) => {
    const slot = make('button', 'cal-slot');
    slot.type = 'button';
    // The 168 slots of a week stay out of the Tab order, which would otherwise run through each of
    // them.
    slot.tabIndex = -1;
    slot.dataset.hour = String(hour);
    slot.ariaLabel = `New event at ${String(hour).padStart(2, '0')}:00`;
    return slot;
  });
  // All-day events have their strip, and here they would take up lanes beside the meetings.
  const timed = dayBucket(events, key).filter(({ allDay }) => !allDay);
  const column = make('div', 'cal-day-col', ...slots, ...laneOut(timed).map((block) => drawBlock(block, key)));
  if (key === today) {
    const now = make('div', 'cal-now');
    now.ariaHidden = 'true';
    // Set when the column is drawn, so the line moves on with the next draw.
    now.style.setProperty('--top', String(minutesInto(Date.now())));
    column.append(now);
  }
  return marked(column, key, today);
}

function drawBlock({ occurrence, column, columns }: PlacedBlock, key: DayKey): HTMLElement {
  const { startsAt, endsAt, summary } = occurrence;
  const block = make(
    'button',
    'cal-block',
    make('span', 'cal-block-time', clockOf(startsAt)),
    make('span', 'cal-block-what', summary || '(no title)'),
  );
  // An event from an earlier day starts at the top of this column.
  const top = startsAt < dayStart(key) ? 0 : minutesInto(startsAt);
  // Midnight at the end counts as 1440, not as 0. An event from 23:00 to 01:00 gets 1380 to 1440
  // on its first day and 0 to 60 on the next.
  const bottom = endsAt >= dayStart(dayKeyPlus(key, 1)) ? DAY_MINUTES : minutesInto(endsAt);
  // A meeting from 10:00 to 10:10 has top 600 and bottom 610, and is drawn 18 minutes tall.
  const placed = { top, mins: Math.max(bottom - top, LEAST_DRAWN_MINUTES), lane: column, lanes: columns };
  block.classList.toggle('is-short', placed.mins < TWO_LINES_MINUTES);
  // The names become --top, --mins, --lane and --lanes, so renaming a key here breaks the style
  // sheet's side.
  for (const [name, value] of Object.entries(placed)) block.style.setProperty(`--${name}`, String(value));
  return standsFor(block, occurrence);
}
