import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { labelOf, monthStart, todayKey, weekStart } from './dates.ts';
import { refreshFeeds } from './feeds.ts';
import { paint } from './paint.ts';
import { paintCalendarList, readPalette } from './rail.ts';
import { cal, SUBSCRIBED_KIND } from './state.ts';

/** Reads everything anew that the view is drawn from. The month, the scale and the picked day stay as they were left. */
export async function openCalendar(): Promise<void> {
  const zones = await call(vtr.zones()).catch(() => null);
  if (zones) cal.zone = zones.here;
  $('cal-zone').textContent = `Times shown in ${cal.zone}`;
  await readPalette();
  cal.calendars = await call(vtr.calendars()).catch(() => []);
  cal.hidden = new Set(cal.calendars.filter(({ visible }) => !(visible ?? 1)).map(({ id }) => id));
  cal.subscribed = new Set(cal.calendars.filter(({ kind }) => kind === SUBSCRIBED_KIND).map(({ id }) => id));
  paintCalendarList();
  await refreshFeeds();
  fillPickers(zones?.zones ?? []);
  followToday();
  await paint();
}

/** Answers whether today is another day than the last time. The view goes along, unless another day was picked. */
export function followToday(): boolean {
  const [before, today] = [cal.today, todayKey()];
  if (today === before) return false;
  cal.today = today;
  if (cal.day !== before) return true;
  // Somebody may have left another month or week on screen.
  const isSteppedAway =
    before !== null && (cal.cursor !== monthStart(labelOf(before)) || cal.weekOf !== weekStart(labelOf(before)));
  if (isSteppedAway) cal.day = today;
  else goTo(today);
  return true;
}

/** Month, week and picked day together, so that either scale lands there. */
export function goTo(day: string): void {
  cal.cursor = monthStart(labelOf(day));
  cal.weekOf = weekStart(labelOf(day));
  cal.day = day;
}

function fillPickers(zones: string[]): void {
  const calendars = cal.calendars.map(({ id, name, kind }) => {
    const theirs = kind === SUBSCRIBED_KIND;
    const option = new Option(theirs ? `${name} (subscribed)` : name, String(id));
    option.disabled = theirs;
    return option;
  });
  // While the card is open, what was chosen there stays chosen.
  const picker = $('ev-calendar', HTMLSelectElement);
  const chosen = picker.value;
  picker.replaceChildren(...calendars);
  if (chosen) picker.value = chosen;
  if ($('ev-zone').childElementCount > 0) return;
  $('ev-zone').append(...zones.map((zone) => new Option(zone, zone)));
}
