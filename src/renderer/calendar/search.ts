/*
 * Turns what is typed in the calendar's search box into a list of found events. Each keystroke
 * restarts a timer, and when it runs out the text goes to the search call and the answer is
 * painted as rows. Pressing a row empties the box, moves the calendar to that event's day and
 * repaints.
 */
import type { EventSearchResult, FoundEvent } from '../../bridge/operations/calendar.ts';
import { call } from '../kit/call.ts';
import { $, emptyOnEscape, emptyPane, make } from '../kit/elements.ts';
import { dayKeyOf, labelOf } from './dates.ts';
import { goTo } from './open.ts';
import { paint, showGrid } from './paint.ts';

/** After the last key: a burst of letters is one search. */
const SEARCH_PAUSE_MS = 200;
let calSearchTimer: ReturnType<typeof setTimeout> | undefined;

const calendarQuery = $('cal-q', HTMLInputElement);
const dateFormat = { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
const foundDate = new Intl.DateTimeFormat(undefined, dateFormat);

/** Results stand in the grid's place. */
async function paintCalendarSearch(): Promise<void> {
  // Row presses and the escape handler come here without the timer, so a search still waiting is
  // dropped.
  clearTimeout(calSearchTimer);
  const results = $('cal-results');
  const typed = calendarQuery.value.trim();
  if (typed === '') {
    results.hidden = true;
    results.replaceChildren();
    return showGrid();
  }
  const nothing: EventSearchResult = { events: [], reason: 'nothing' };
  // A failed call counts as an empty answer, so it reads as no match.
  const { events, reason } = await call(vtr.searchEvents(typed)).catch(() => nothing);
  // The box may have changed during the wait, and an answer to older words must not replace newer
  // results.
  if (calendarQuery.value.trim() !== typed) return;
  const none = reason === 'too-short' ? 'Type a little more.' : `Nothing matches “${typed}”.`;
  results.replaceChildren(...(events.length > 0 ? events.map(foundRow) : [emptyPane('search', none)]));
  results.hidden = false;
  showGrid();
}

function foundRow(event: FoundEvent): HTMLButtonElement {
  const { id, summary, first_at, starts_wall, location, calendar } = event;
  // Without a first instant, the day is the front of the wall time: "2024-03-05T09:00" gives
  // "2024-03-05".
  const day = first_at === null ? starts_wall.slice(0, 10) : dayKeyOf(first_at);
  const row = make(
    'button',
    'cal-hit',
    make('span', 'cal-hit-what', summary || '(no title)'),
    make('span', 'cal-hit-when', first_at === null ? starts_wall : foundDate.format(labelOf(day))),
    make('span', 'cal-hit-where', [location, calendar].filter(Boolean).join(' · ')),
  );
  row.type = 'button';
  row.dataset.foundId = String(id);
  row.addEventListener('click', async () => {
    // Emptied first, so that the search paint below takes its empty branch and clears the results.
    calendarQuery.value = '';
    goTo(day);
    await paintCalendarSearch();
    await paint();
  });
  return row;
}

calendarQuery.addEventListener('input', () => {
  clearTimeout(calSearchTimer);
  calSearchTimer = setTimeout(() => void paintCalendarSearch(), SEARCH_PAUSE_MS);
});
emptyOnEscape(calendarQuery, paintCalendarSearch);
