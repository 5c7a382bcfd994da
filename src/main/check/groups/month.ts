/*
 * Opens the calendar and judges the drawn month from what the page really shows: sizes, computed
 * styles and text, not the data behind them. Each step takes one snapshot inside the page and
 * compares it out here, so nothing can change between two readings of the same step. All of them
 * rely on the calendar having been opened first, and they change nothing.
 */
import { localZone, wallOf, zonePartsAt } from '@veltrane/desktop-core';
import type { CheckTools } from '../tools.ts';

/** The month holds every day, every meeting and what was called off, and says whose clock it is. */
export async function month(t: CheckTools): Promise<void> {
  await t.press('[data-view="calendar"]');
  // The steps below read the grid once without waiting, so a first meeting has to be drawn before
  // they start.
  await t.until(({ $ }) => $('cal-grid').querySelector('.cal-chip'));
  await checkDays(t);
  await checkMeetings(t);
  await checkRail(t);
}

async function checkDays(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => ({
    title: $('cal-title').textContent,
    days: [...$('cal-grid').querySelectorAll<HTMLElement>('.cal-cell')].filter((cell) => cell.offsetHeight > 8).length,
    weekdays: [...$('cal-weekdays').children].map(({ textContent }) => textContent).join(' '),
    today: [...$('cal-grid').querySelectorAll<HTMLElement>('.today')].map(({ dataset }) => dataset.day).join(' '),
    spill: document.documentElement.scrollWidth - innerWidth,
  }));
  const now = Date.now();
  const title = new Intl.DateTimeFormat('en-GB', { month: 'long', year: 'numeric' }).format(now);
  t.say(seen.title === title, 'the calendar opens on this month', seen.title);
  // Six weeks of seven days make 42. Cells of 8 pixels or less were left out of the count, so a
  // row squeezed flat fails here.
  t.say(seen.days === 42, 'every month has six whole weeks', seen.days);
  t.say(seen.weekdays === 'Mon Tue Wed Thu Fri Sat Sun', 'under the names of the days', seen.weekdays);
  // The marked days were joined, so none gives an empty text and two give two dates; neither
  // equals the ten characters of today's date.
  t.say(seen.today === wallOf(zonePartsAt(now, localZone())).slice(0, 10), 'one of them is today', seen.today);
  // The page's width less the window's: 1290 in a window of 1280 gives 10 and fails.
  t.say(seen.spill <= 0, 'nothing spills off the side', seen.spill);
}

async function checkMeetings(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const titles = [...$('cal-grid').querySelectorAll('.cal-chip-what')];
    const named = (name: string) => titles.filter(({ textContent }) => textContent === name);
    const looksOf = (name: string) => {
      const [title] = named(name);
      // A missing meeting gets words of its own, since an empty answer could not be told from one
      // without a line. It fails both checks on the looks.
      return title ? getComputedStyle(title).textDecorationLine : 'not there';
    };
    return { off: looksOf('Budget review'), on: looksOf('Dentist'), weekly: named('Standup').length };
  });
  t.say(seen.off === 'line-through', 'a meeting that was called off stays, struck through', seen.off);
  t.say(seen.on === 'none', '⛔ and one that takes place is not', seen.on);
  t.say(seen.weekly > 1, 'a series is there on each of its dates', seen.weekly);
}

async function checkRail(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const rows = [...$('cal-list').children];
    // Either may be undefined when its element is missing, and the comparison with true further
    // down then fails. One pixel is allowed for rounding: in a rail from 200 to 440, a button from
    // 199 to 441 still counts as inside.
    const [rail, file] = ['#calendar .rail', '#cal-import'].map((part) =>
      document.querySelector(part)?.getBoundingClientRect(),
    );
    return {
      zone: $('cal-zone').textContent,
      calendars: rows.map((row) => row.querySelector('.rail-label')?.textContent).join(', '),
      colours: new Set(rows.map((row) => getComputedStyle(row.querySelector('.cal-dot') ?? row).backgroundColor)).size,
      isFileInside: file && rail && file.width > 0 && file.left >= rail.left - 1 && file.right <= rail.right + 1,
      file: $('cal-import').textContent.trim(),
      subscribe: $('feed-manage').textContent.trim(),
    };
  });
  t.say(seen.zone === `Times shown in ${localZone()}`, 'it says whose clock it shows', seen.zone);
  t.say(seen.calendars === 'Personal, Work', 'the calendars are listed', seen.calendars);
  // Counted as a set of the dots' colours, so two calendars of the same colour would give 1.
  t.say(seen.colours === 2, 'each with a colour of its own', seen.colours);
  t.say(seen.isFileInside === true, 'a calendar file can be opened from there');
  t.say(
    /file/i.test(seen.file) && /subscribe/i.test(seen.subscribe),
    '⛔ taking a copy once and keeping in step for ever do not read alike',
    `${seen.file} | ${seen.subscribe}`,
  );
}
