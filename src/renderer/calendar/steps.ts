/*
 * Wires the buttons that move the calendar and switch between month and week. Each handler changes
 * the shared calendar state first and then repaints from it, and a repaint that fails is ignored
 * here.
 */
import { $ } from '../kit/elements.ts';
import { DAY_LENGTH_MS, labelOf, monthStart, todayKey, weekStart } from './dates.ts';
import { goTo } from './open.ts';
import { paint } from './paint.ts';
import { cal } from './state.ts';

const repaint = (): void => void paint().catch(() => {});

/** One month or one week along. The picked day stays. */
function stepCalendar(by: 1 | -1): void {
  const today = labelOf(todayKey());
  // Where no week is set yet, the step counts from the current one: back from it is seven days
  // before this week's start.
  if (cal.scale === 'week') cal.weekOf = (cal.weekOf ?? weekStart(today)) + by * 7 * DAY_LENGTH_MS;
  else cal.cursor = monthStart(cal.cursor ?? today, by);
  repaint();
}

function showScale(scale: 'month' | 'week'): void {
  cal.scale = scale;
  // The week follows the picked day. With none picked, the week last shown is kept.
  if (scale === 'week' && cal.day) cal.weekOf = weekStart(labelOf(cal.day));
  for (const tab of document.querySelectorAll<HTMLElement>('#calendar [data-scale]')) {
    tab.classList.toggle('on', tab.dataset.scale === scale);
    tab.ariaPressed = String(tab.dataset.scale === scale);
  }
  repaint();
}

$('cal-prev').addEventListener('click', () => stepCalendar(-1));
$('cal-next').addEventListener('click', () => stepCalendar(1));
$('cal-today').addEventListener('click', () => {
  goTo(todayKey());
  repaint();
});
$('cal-month').addEventListener('click', () => showScale('month'));
$('cal-week').addEventListener('click', () => showScale('week'));
