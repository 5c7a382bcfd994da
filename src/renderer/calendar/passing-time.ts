import { $ } from '../kit/elements.ts';
import { MINUTE_MS, minutesInto } from './dates.ts';
import { followToday, hasTravelled, openCalendar } from './open.ts';
import { paint } from './paint.ts';

/** People leave the calendar open all day and over night, and take it along on journeys. */
export async function followClock(): Promise<void> {
  const isShown = !$('calendar').hidden;
  if (isShown && (await hasTravelled())) await openCalendar();
  if (followToday() && isShown) await paint();
}

setInterval(() => {
  void followClock().catch(() => {});
  const now = document.querySelector<HTMLElement>('.cal-now');
  now?.style.setProperty('--top', String(minutesInto(Date.now())));
}, MINUTE_MS);
