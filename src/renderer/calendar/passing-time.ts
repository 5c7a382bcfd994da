import { $ } from '../kit/elements.ts';
import { labelOf, MINUTE_MS, minutesInto, monthStart, todayKey, weekStart } from './dates.ts';
import { goTo, hasTravelled, openCalendar } from './open.ts';
import { paint } from './paint.ts';
import { cal } from './state.ts';

/** People leave the calendar open all day and over night, and take it along on journeys. */
export async function followClock(): Promise<void> {
  const isShown = !$('calendar').hidden;
  if (isShown && (await hasTravelled())) await openCalendar();
  const [before, today] = [cal.today, todayKey()];
  if (before === null || today === before) return;
  cal.today = today;
  if (cal.day === before) pickToday(today, labelOf(before));
  if (isShown) await paint();
}

/** Nobody has picked another day. Somebody may still have left another month or week on screen. */
function pickToday(today: string, before: number): void {
  if (cal.cursor === monthStart(before) && cal.weekOf === weekStart(before)) goTo(today);
  else cal.day = today;
}

setInterval(() => {
  void followClock().catch(() => {});
  const now = document.querySelector<HTMLElement>('.cal-now');
  now?.style.setProperty('--top', String(minutesInto(Date.now())));
}, MINUTE_MS);
