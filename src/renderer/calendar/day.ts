import type { Occurrence } from '@veltrane/desktop-core/records';
import { $, icon, make } from '../kit/elements.ts';
import { clockOf, type DayKey, dayKeyOf, dayKeyPlus, dayStart, dayTitle } from './dates.ts';
import { cal, calendarOf, calledOff, colourOf, occurrenceKey } from './state.ts';

const PARTIAL_NOTES: Record<string, string> = {
  unsupported: 'Repeats in a way we can’t read — only the first shows',
  truncated: 'Repeats too often for this view — some dates are missing',
};

const partialNote = ({ partialReason }: Occurrence): string =>
  PARTIAL_NOTES[partialReason ?? ''] ?? 'This view of the series is incomplete';

/** An event that ends at midnight does not reach the day that begins there. One without length lies where it starts. */
export function dayBucket(events: Occurrence[], key: DayKey): Occurrence[] {
  const [from, to] = [dayStart(key), dayStart(dayKeyPlus(key, 1))];
  return events.filter(({ startsAt, endsAt }) => startsAt < to && (endsAt > from || startsAt >= from));
}

/** A date of a meeting in words, as a person would tell it. */
export function whenTextOf(occurrence: Pick<Occurrence, 'startsAt' | 'endsAt'> & { allDay?: boolean }): string {
  const { startsAt, endsAt, allDay } = occurrence;
  return `${dayTitle(dayKeyOf(startsAt))}, ${allDay ? 'all day' : `${clockOf(startsAt)}–${clockOf(endsAt)}`}`;
}

/** The keyboard comes back to the picked day. */
export function markPickedDay(place: HTMLElement): void {
  const isPicked = place.dataset.day === cal.day;
  place.classList.toggle('picked', isPicked);
  place.ariaCurrent = isPicked ? 'true' : null;
}

/** Shows everything on one day. `keepGrid`: the grid was just drawn, with its marks. */
export function pickDay(key: DayKey, events: Occurrence[], keepGrid = false): void {
  cal.day = key;
  if (!keepGrid) {
    for (const place of document.querySelectorAll<HTMLElement>('#calendar [data-day]')) {
      markPickedDay(place);
    }
  }
  $('cal-day-title').textContent = dayTitle(key);
  const rows = events.toSorted((one, other) => one.startsAt - other.startsAt).map(dayRow);
  const list = $('cal-day-list');
  const drawn = list.cloneNode(false) as HTMLElement;
  drawn.append(...(rows.length > 0 ? rows : [make('p', 'fine', 'Nothing on.')]));
  // A step to the next month changes nothing here: the keyboard and the scroll stay, and nothing is laid out anew.
  if (!drawn.isEqualNode(list)) list.replaceChildren(...drawn.childNodes);
}

function dayRow(occurrence: Occurrence): HTMLButtonElement {
  const { allDay, startsAt, endsAt, summary, location, calendarId, skipped, partial } = occurrence;
  const when = allDay ? 'All day' : `${clockOf(startsAt)}–${clockOf(endsAt)}`;
  const row = make(
    'button',
    'cal-event',
    make('span', 'cal-event-when', when),
    make('strong', 'cal-event-what', summary || '(no title)'),
  );
  const line = (cls: string, ...content: (Node | string)[]) => row.append(make('span', cls, ...content));
  if (location) line('cal-event-where', location);
  if (cal.subscribed.has(calendarId)) {
    const name = calendarOf(calendarId)?.name;
    line('sub-tag', icon('lock'), name ? `${name} — subscribed, read only` : 'Subscribed — read only');
  }
  if (calledOff(occurrence)) line('cal-flag is-off', 'Cancelled');
  if (skipped) line('cal-flag', 'Moved — the clocks changed over this time');
  if (partial) line('cal-flag', partialNote(occurrence));
  return standsFor(row, occurrence);
}

/** Makes an element stand for one date of an event: its colour, its looks, and the key by which it is opened. */
export function standsFor(element: HTMLButtonElement, occurrence: Occurrence): HTMLButtonElement {
  const key = occurrenceKey(occurrence);
  cal.drawn.set(key, occurrence);
  element.dataset.eventId = key;
  return dressed(element, occurrence);
}

export function dressed<Kind extends HTMLElement>(element: Kind, occurrence: Occurrence): Kind {
  if (element instanceof HTMLButtonElement) element.type = 'button';
  element.style.setProperty('--colour', colourOf(occurrence.calendarId));
  element.classList.toggle('is-sub', cal.subscribed.has(occurrence.calendarId));
  element.classList.toggle('is-cancelled', calledOff(occurrence));
  return element;
}
