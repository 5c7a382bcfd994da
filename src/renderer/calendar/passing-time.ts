import { $ } from '../kit/elements.ts';
import { MINUTE_MS, minutesInto, todayKey } from './dates.ts';
import { paint } from './paint.ts';

// People leave the calendar open all day, and over night.

let lastToday = todayKey();

setInterval(() => {
  const today = todayKey();
  if (!$('calendar').hidden) {
    if (today !== lastToday) void paint().catch(() => {});
    const now = document.querySelector<HTMLElement>('.cal-now');
    now?.style.setProperty('--top', String(minutesInto(Date.now())));
  }
  lastToday = today;
}, MINUTE_MS);
