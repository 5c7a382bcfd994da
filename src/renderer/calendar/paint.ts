import type { Occurrence } from '@veltrane/desktop-core/records';
import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { counted } from '../kit/words.ts';
import { type DayKey, dayKeyPlus, dayStart, labelOf, monthStart, todayKey, weekStart } from './dates.ts';
import { dayBucket, pickDay } from './day.ts';
import { drawMonth, shownMonth } from './month.ts';
import { cal } from './state.ts';
import { drawWeek, shownWeek } from './week.ts';

/** What the grid on screen was drawn from. */
let shownEvents: Occurrence[] = [];
let paints = 0;
/** One was held back: what the mouse holds would have gone from under it. */
let isOwed = false;

/** Puts the grid of the present scale on screen, or nothing while search results stand in its place. */
export function showGrid(): void {
  const searching = !$('cal-results').hidden;
  for (const part of ['cal-weekdays', 'cal-grid']) $(part).hidden = searching || cal.scale !== 'month';
  $('cal-week-grid').hidden = searching || cal.scale !== 'week';
}

/** Reads and redraws the month or the week. Only the newest of several draws. */
export async function paint(): Promise<void> {
  const mine = ++paints;
  const month = cal.cursor ?? monthStart(labelOf(todayKey()));
  const week = cal.weekOf ?? weekStart(labelOf(todayKey()));
  cal.weekOf = week;
  const { scale, day } = cal;
  const keys = scale === 'month' ? shownMonth(month) : shownWeek(week);
  // The picked day keeps its list, also when the grid shows another time.
  const [events, dayAlone] = await Promise.all([eventsOn(keys), day && !keys.includes(day) ? eventsOn([day]) : null]);
  if (mine !== paints) return;
  // Somebody has picked another day meanwhile.
  if (day !== cal.day) return paint();
  isOwed = document.querySelector('.is-dragging') !== null;
  if (isOwed) return;
  shownEvents = events;
  cal.drawn.clear();
  showGrid();
  // First, since the grid measures what it has drawn, and the page is laid out once for both.
  if (day) pickDay(day, dayBucket(dayAlone ?? events, day), true);
  if (scale === 'month') drawMonth(month, events);
  else drawWeek(week, events);
  void showUnreadable();
}

/** The mouse has let go of what it held. */
export async function paintIfOwed(): Promise<void> {
  if (isOwed) await paint();
}

/** Nobody may think that a meeting was called off because it cannot be read. */
async function showUnreadable(): Promise<void> {
  const count = await call(vtr.unreadableEvents()).catch(() => 0);
  $('cal-unreadable').textContent = `${counted(count, 'event')} could not be read.`;
  $('cal-unreadable').hidden = count === 0;
}

/** Unreadable means none: the grid is drawn empty. */
async function eventsOn(keys: DayKey[]): Promise<Occurrence[]> {
  const [first, last] = [keys[0], keys.at(-1)];
  const visible = cal.calendars.filter(({ id }) => !cal.hidden.has(id)).map(({ id }) => id);
  if (!first || !last || visible.length === 0) return [];
  const until = dayStart(dayKeyPlus(last, 1)) - 1;
  return call(vtr.occurrences(dayStart(first), until, visible)).catch(() => []);
}

/** A day of the grid on screen was pressed. */
export const pickShownDay = (key: DayKey): void => pickDay(key, dayBucket(shownEvents, key));
