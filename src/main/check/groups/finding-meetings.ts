/*
 * Adds a meeting seven months ahead, searches for it by one word, goes to its month and comes back
 * to the present one. The meeting is written straight into the calendar, while the search and both
 * moves go through the page. It is removed by its id before the return.
 */
import { built } from '../../frame.ts';
import { fill } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';
import { addMeeting, showCalendar } from './calendar-steps.ts';

/** A meeting whose date nobody remembers is found by its name, and the month goes to it. */
export async function findingMeetings(t: CheckTools): Promise<void> {
  await showCalendar(t);
  const titles = new Intl.DateTimeFormat('en-GB', { month: 'long', year: 'numeric' });
  const now = new Date();
  // Months past December roll into the next year: October plus seven is May. Noon keeps the date
  // the same when `toISOString` turns it into UTC, as long as the local offset is under twelve
  // hours.
  const far = new Date(now.getFullYear(), now.getMonth() + 7, 14, 12);
  const day = far.toISOString().slice(0, 10);
  const id = addMeeting({
    summary: 'Kayaking with the auditors',
    location: 'The lake',
    startsWall: `${day}T09:00:00`,
    endsWall: `${day}T10:00:00`,
  });
  await fill(t, '#cal-q', 'kayaking');
  await t.until(({ $ }) => $('cal-results').offsetHeight > 0);
  const found = await t.page(({ $ }) =>
    [...$('cal-results').querySelectorAll('button')].map((row) =>
      [...row.children].map(({ textContent }) => textContent).join(' | '),
    ),
  );
  t.say(found.length === 1, 'a meeting months away is found by a word of its name', found.length);
  // A row's parts were joined with " | ", so name, day and place are checked in that order. The
  // word boundaries keep 14 from matching inside a longer number.
  t.say(
    /^Kayaking with the auditors \| .*\b14\b.* \| The lake · Personal$/.test(found[0] ?? ''),
    'with its day and its place',
    found[0],
  );

  await t.pressNamed('#cal-results button', 'Kayaking');
  // Title and grid are awaited together, since the month's name may change before its meetings are
  // drawn.
  const isThere = await t.until(
    ({ $ }, title) => $('cal-title').textContent === title && $('cal-grid').textContent.includes('Kayaking'),
    titles.format(far),
  );
  const after = await t.page(({ $ }) => ({
    title: $('cal-title').textContent,
    isAway: $('cal-results').offsetHeight === 0 && $('cal-q', HTMLInputElement).value === '',
  }));
  t.say(isThere, '⭐ a press goes to its month', after.title);
  t.say(after.isAway, 'and the search is out of the way');

  built('calendar').removeEvent(id);
  await t.press('#cal-today');
  const isBack = await t.until(({ $ }, title) => $('cal-title').textContent === title, titles.format(now));
  t.say(isBack, 'Today comes back to this month');
}
