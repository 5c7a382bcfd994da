import type { Occurrence } from '@veltrane/desktop-core/records';
import { $, make } from '../kit/elements.ts';
import {
  clockOf,
  DAY_LENGTH_MS,
  type DayKey,
  dayKeyPlus,
  dayStart,
  dayTitle,
  keyOfLabel,
  monthTitle,
  todayKey,
  WEEKDAY_NAMES,
  weekStart,
} from './dates.ts';
import { dressed, markPickedDay } from './day.ts';
import { calledOff } from './state.ts';

/** Six weeks in every month, so that the grid never jumps. */
const CELLS = 42;
const CHIPS = 3;

export const shownMonth = (cursor: number): DayKey[] =>
  Array.from({ length: CELLS }, (_, index) => keyOfLabel(weekStart(cursor) + index * DAY_LENGTH_MS));

export function drawMonth(cursor: number, events: Occurrence[]): void {
  const keys = shownMonth(cursor);
  const byDay = onDays(keys, events);
  $('cal-title').textContent = monthTitle(cursor);
  $('cal-weekdays').replaceChildren(...WEEKDAY_NAMES.map((name) => make('span', 'cal-weekday', name)));
  const month = keyOfLabel(cursor).slice(0, 7);
  const today = todayKey();
  const cells = keys.map((key, index) => {
    const number = make('span', 'cal-num', String(Number(key.slice(8))));
    number.ariaLabel = dayTitle(key);
    const cell = make('button', 'cal-cell', number, ...chipsOf(byDay[index] ?? []));
    cell.type = 'button';
    cell.dataset.day = key;
    cell.classList.toggle('other-month', !key.startsWith(month));
    cell.classList.toggle('today', key === today);
    markPickedDay(cell);
    return cell;
  });
  $('cal-grid').replaceChildren(...cells);
  // In a low window the weeks scroll.
  $('cal-grid').querySelector('.picked')?.scrollIntoView({ block: 'nearest' });
}

/** Each event under every day it covers. The days are in order, so an event is placed without asking for its date. */
function onDays(keys: DayKey[], events: Occurrence[]): Occurrence[][] {
  const starts = [...keys, dayKeyPlus(keys.at(-1) ?? '', 1)].map(dayStart);
  const byDay: Occurrence[][] = keys.map(() => []);
  for (const event of events) {
    const after = starts.findIndex((start) => start > event.startsAt);
    const first = after === -1 ? keys.length : Math.max(after - 1, 0);
    for (let day = first; day < keys.length && (day === first || event.endsAt > (starts[day] ?? 0)); day += 1) {
      byDay[day]?.push(event);
    }
  }
  return byDay;
}

/** What was called off never takes the place of what goes on. */
function chipsOf(events: Occurrence[]): HTMLElement[] {
  const shown = new Set([...events.filter((event) => !calledOff(event)), ...events.filter(calledOff)].slice(0, CHIPS));
  const chips = events.filter((event) => shown.has(event)).map(monthChip);
  if (events.length > CHIPS) chips.push(make('span', 'cal-more', `+${events.length - CHIPS} more`));
  return chips;
}

function monthChip(event: Occurrence): HTMLElement {
  const chip = make(
    'span',
    event.allDay ? 'cal-chip all-day' : 'cal-chip',
    make('span', 'cal-chip-time', event.allDay ? '' : clockOf(event.startsAt)),
    make('span', 'cal-chip-what', event.summary || '(no title)'),
  );
  return dressed(chip, event);
}
