import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { MINUTE_MS, minutesInto } from './dates.ts';
import { followToday, openCalendar } from './open.ts';
import { paint } from './paint.ts';
import { cal } from './state.ts';

/** People leave the calendar open all day and over night, and take it along on journeys. */
export async function followClock(): Promise<void> {
  const isShown = !$('calendar').hidden;
  // The main process is asked: an engine that has just started can miss the change.
  const zones = isShown ? await call(vtr.zones()).catch(() => null) : null;
  if (zones && zones.here !== cal.zone) await openCalendar();
  if (followToday() && isShown) await paint();
}

setInterval(() => {
  void followClock().catch(() => {});
  const now = document.querySelector<HTMLElement>('.cal-now');
  now?.style.setProperty('--top', String(minutesInto(Date.now())));
}, MINUTE_MS);
