import type { Occurrence } from '@veltrane/desktop-core/records';
import { call, why } from '../kit/call.ts';
import { dayKeyOf, labelOf, MINUTE_MS, minutesInto, wallAt } from './dates.ts';
import { sayOnGrid } from './note.ts';
import { paint, paintIfOwed } from './paint.ts';
import { cal } from './state.ts';

/** Minutes. A drag goes in such steps, and the shortest meeting it leaves is as long. */
const SNAP = 15;
/** A pointer that moved fewer pixels was a click. */
const SLOP = 4;
/** Pixels above a block's lower edge that mean "how long". */
const GRIP = 8;

/** The click that follows a drag comes at once, or not at all. */
const TRAILING_CLICK_MS = 400;

/** Measured, so that the style sheet alone says how tall an hour is. */
const minuteHeight = (column: Element): number =>
  (column.querySelector('.cal-slot')?.getBoundingClientRect().height ?? 0) / 60;

function columnAt(x: number, y: number): HTMLElement | null {
  const columns = [...document.querySelectorAll<HTMLElement>('.cal-day-col')];
  return (
    columns.find((column) => {
      const { left, right, top, bottom } = column.getBoundingClientRect();
      return x >= left && x < right && y >= top && y < bottom;
    }) ?? null
  );
}

const minutesOf = (block: HTMLElement, name: string, otherwise: number): number =>
  Number(block.style.getPropertyValue(name) || otherwise);

/** A meeting is picked up: moved to another time or day, or by its lower edge made longer or shorter. */
export function beginDrag(block: HTMLElement, occurrence: Occurrence, press: PointerEvent): void {
  const home = block.closest<HTMLElement>('.cal-day-col');
  const perMinute = home ? minuteHeight(home) : 0;
  const startDay = home?.dataset.day;
  if (!startDay || perMinute === 0) return;
  const resizes = press.clientY >= block.getBoundingClientRect().bottom - GRIP;
  const [top, length] = [minutesOf(block, '--top', 0), minutesOf(block, '--mins', 60)];
  let [day, change, isDrag] = [startDay, 0, false];
  let drawnTop = top;

  const move = ({ clientX, clientY }: PointerEvent): void => {
    isDrag ||= Math.abs(clientX - press.clientX) >= SLOP || Math.abs(clientY - press.clientY) >= SLOP;
    if (!isDrag) return;
    change = Math.round((clientY - press.clientY) / perMinute / SNAP) * SNAP;
    if (resizes) {
      block.style.setProperty('--mins', String(Math.max(SNAP, length + change)));
      return;
    }
    drawnTop = Math.max(0, top + change);
    block.style.setProperty('--top', String(drawnTop));
    const under = columnAt(clientX, clientY);
    if (!under?.dataset.day || under.dataset.day === day) return;
    day = under.dataset.day;
    under.append(block);
  };
  const release = ({ type }: Event): void => {
    block.classList.remove('is-dragging');
    for (const event of ['pointerup', 'pointercancel']) removeEventListener(event, release);
    removeEventListener('pointermove', move);
    if (!isDrag) return void paintIfOwed().catch(() => {});
    swallowNextClick();
    const movedBy = (labelOf(day) - labelOf(startDay)) / MINUTE_MS + drawnTop - top;
    const isMoved = type === 'pointerup' && (resizes ? change : movedBy) !== 0;
    const drag = resizes ? { movedBy: 0, longerBy: change } : { movedBy, longerBy: 0 };
    void (isMoved ? drop(occurrence, drag) : paint()).catch(() => {});
  };
  block.classList.add('is-dragging');
  addEventListener('pointermove', move);
  for (const event of ['pointerup', 'pointercancel']) addEventListener(event, release);
}

/** It would open what was just put down. */
function swallowNextClick(): void {
  const swallow = (event: Event): void => {
    event.stopPropagation();
    event.preventDefault();
  };
  addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => removeEventListener('click', swallow, { capture: true }), TRAILING_CLICK_MS);
}

/**
 * Times are sent as they stand on the grid's clock, counted from the meeting's own: short ones are drawn taller, and of a
 * night the second half may be what was picked up.
 */
async function drop(
  { eventId, startsAt, endsAt }: Occurrence,
  { movedBy, longerBy }: { movedBy: number; longerBy: number },
): Promise<void> {
  const day = dayKeyOf(startsAt);
  const from = minutesInto(startsAt) + movedBy;
  const lasts = (labelOf(dayKeyOf(endsAt)) - labelOf(day)) / MINUTE_MS + minutesInto(endsAt) - minutesInto(startsAt);
  const until = from + (longerBy === 0 ? lasts : Math.max(SNAP, lasts + longerBy));
  // What was said of the last one.
  sayOnGrid('');
  try {
    await call(vtr.moveEvent(eventId, { startsWall: wallAt(day, from), endsWall: wallAt(day, until), zone: cal.zone }));
  } catch (failure) {
    await paint();
    return sayOnGrid(why(failure, 'That meeting could not be moved.'));
  }
  await paint();
  await tellIfGuestsAreBehind(eventId);
}

async function tellIfGuestsAreBehind(eventId: number): Promise<void> {
  const state = await call(vtr.invitationState(eventId)).catch(() => null);
  if (!state?.told || !state.changedSince) return;
  sayOnGrid(
    state.guests > 0
      ? 'Moved. Your guests still have the old time — open the meeting to tell them.'
      : 'Moved. The people who were invited still have the old time.',
  );
}
