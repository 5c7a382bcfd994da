import { $ } from '../kit/elements.ts';
import { labelOf, MINUTE_MS, minutesInto, monthStart, todayKey, weekStart } from './dates.ts';
import { goTo, hasTravelled, openCalendar } from './open.ts';
import { paint } from './paint.ts';
import { cal } from './state.ts';

let lastToday = todayKey();

/** People leave the calendar open all day and over night, and take it along on journeys. */
export async function followClock(): Promise<void> {
  const isShown = !$('calendar').hidden;
  if (isShown && (await hasTravelled())) await openCalendar();
  const today = todayKey();
  if (today === lastToday) return;
  if (cal.day === lastToday) pickToday(today);
  lastToday = today;
  if (isShown) await paint();
}

/** Nobody has picked another day. Somebody may still have left another month or week on screen. */
function pickToday(today: string): void {
  const before = labelOf(lastToday);
  if (cal.cursor === monthStart(before) && cal.weekOf === weekStart(before)) goTo(today);
  else cal.day = today;
}

setInterval(() => {
  void followClock().catch(() => {});
  const now = document.querySelector<HTMLElement>('.cal-now');
  now?.style.setProperty('--top', String(minutesInto(Date.now())));
}, MINUTE_MS);
