import { why } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import type { Occurrence } from '../kit/neighbours.ts';
import { beginDrag } from './drag.ts';
import { openEvent } from './editor.ts';
import { sayOnGrid } from './note.ts';
import { pickShownDay } from './paint.ts';
import { cal } from './state.ts';

// One listener for each press: what it is on is drawn anew with every change.

const openOrSay = (...given: Parameters<typeof openEvent>): Promise<void> =>
  openEvent(...given).catch((failure) => sayOnGrid(why(failure, 'That meeting could not be opened.')));

const drawnUnder = (
  target: EventTarget | null,
): { element: HTMLElement; occurrence: Occurrence | undefined } | null => {
  const element = target instanceof Element ? target.closest<HTMLElement>('[data-event-id]') : null;
  return element && { element, occurrence: cal.drawn.get(element.dataset.eventId ?? '') };
};

$('calendar').addEventListener('click', ({ target }) => {
  const drawn = drawnUnder(target);
  if (drawn) return drawn.occurrence && void openOrSay(drawn.occurrence);
  const day = target instanceof Element ? target.closest<HTMLElement>('[data-day]')?.dataset.day : undefined;
  if (day === undefined || !(target instanceof HTMLElement)) return;
  if (target.dataset.hour !== undefined) void openOrSay(null, { at: { key: day, hour: Number(target.dataset.hour) } });
  else pickShownDay(day);
});

$('cal-week-body').addEventListener('pointerdown', (event) => {
  const block = event.target instanceof Element ? event.target.closest<HTMLElement>('.cal-block') : null;
  const occurrence = cal.drawn.get(block?.dataset.eventId ?? '');
  // What somebody else publishes does not move.
  if (event.button === 0 && block && occurrence && !block.classList.contains('is-sub')) {
    beginDrag(block, occurrence, event);
  }
});

$('cal-new').addEventListener('click', () => void openOrSay(null));
