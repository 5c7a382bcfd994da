/*
 * Checks the week view by measuring it: columns, the line at the present time, blocks drawn to
 * scale, drags, meetings that clash and a press on an empty hour. `blockOf` turns the pixels of a
 * block into minutes of its day, and `drag` turns minutes back into pixels for the mouse.
 * `checkDrags` then compares what is drawn with what `dentist` reads as stored. The checks run in
 * one open week, so the meetings added for the clash are removed again, and the month is brought
 * back at the end.
 */
import { localZone, zonePartsAt } from '@veltrane/desktop-core';
import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';
import { addMeeting, dentist, showCalendar } from './calendar-steps.ts';
import { movedMeeting } from './moved-meeting.ts';

/** The week draws time to scale, and what is dragged there ends up where it was put. */
export async function week(t: CheckTools): Promise<void> {
  await showCalendar(t);
  await t.press('#cal-today');
  await t.press('#cal-week');
  // The grid can be there before its events are, so a first block is waited for too.
  await t.until(({ $ }) => $('cal-week-grid').offsetHeight > 0 && $('cal-week-body').querySelector('.cal-block'));
  await checkGrid(t);
  await checkToday(t);
  await checkDrags(t);
  await checkSideBySide(t);
  await checkEmptyHour(t);
  await t.page(({ VtrCalendar }) => VtrCalendar.sayOnGrid(''));
  // Called for its scrolling alone, which brings the meeting into the photograph. The mouse then
  // goes to the corner so that nothing is drawn as hovered.
  await blockOf(t, 'Dentist');
  t.mouse('mouseMove', 0, 0);
  await t.photograph('calendar-week.png');
  await t.press('#cal-month');
  await t.until(({ $ }) => $('cal-grid').offsetHeight > 0);
}

// Which leaves a meeting whose guests have been told.
week.after = [movedMeeting];

async function checkGrid(t: CheckTools): Promise<void> {
  // Columns and headings are paired by position, and the widest gap between two left edges counts.
  // The scroll position is turned into an hour: 280 pixels down a body of 960 is 280 / 960 × 24 =
  // 7.
  const seen = await t.page(({ $ }) => {
    const all = (selector: string) => [...$('cal-week-grid').querySelectorAll<HTMLElement>(selector)];
    const columns = all('.cal-day-col').map((column) => column.getBoundingClientRect().left);
    const headings = all('.cal-week-day').map((heading) => heading.getBoundingClientRect().left);
    return {
      isMonthAway: $('cal-grid').offsetHeight === 0,
      title: $('cal-title').textContent,
      columns: columns.length,
      hours: all('.cal-hour-label').length,
      apart: Math.max(...columns.map((left, day) => Math.abs(left - (headings[day] ?? 0)))),
      scrolled: Math.round(($('cal-week-body').scrollTop / $('cal-week-body').scrollHeight) * 24),
      spill: document.documentElement.scrollWidth - innerWidth,
    };
  });
  t.say(seen.isMonthAway, 'the week takes the place of the month');
  t.say(/^\d+.* \d{4}$/.test(seen.title), 'its title says which week', seen.title);
  t.say(seen.columns === 7 && seen.hours === 24, 'seven days with all their hours', `${seen.columns}, ${seen.hours}`);
  t.say(seen.apart <= 2, 'each heading stands over its own day', `${seen.apart}px`);
  t.say(seen.scrolled === 7, 'it opens on the working day', seen.scrolled);
  t.say(seen.spill <= 0, 'the week does not spill off the side', seen.spill);
}

async function checkToday(t: CheckTools): Promise<void> {
  // Answers null when the column, the heading or the line is missing, and the comparisons with
  // `seen?.` below then fail without throwing.
  const seen = await t.page(({ $ }) => {
    const [column, heading] = ['.cal-day-col.today', '.cal-week-day.today'].map((part) =>
      $('cal-week-grid').querySelector(part),
    );
    const lines = $('cal-week-grid').querySelectorAll('.cal-now');
    const [line] = lines;
    if (!column || !heading || !line) return null;
    // The middle of the line is measured from the top of the day and divided by the height of a
    // minute. In a day 960 pixels tall, 385 pixels down is 577.5 minutes, about 9:37.
    const [day, now] = [column, line].map((part) => part.getBoundingClientRect()) as [DOMRect, DOMRect];
    return {
      column: getComputedStyle(column).backgroundColor,
      heading: getComputedStyle(heading).backgroundColor,
      lines: lines.length,
      isInside: column.contains(line),
      minutes: ((now.top + now.bottom) / 2 - day.top) / (day.height / 1440),
      width: now.width / day.width,
      isInTheWay: getComputedStyle(line).pointerEvents !== 'none',
    };
  });
  // The clock is read after the line was drawn, so a difference of less than three minutes is
  // accepted.
  const { hour, minute } = zonePartsAt(Date.now(), localZone());
  t.say(
    seen?.column === 'rgba(0, 0, 0, 0)' && seen.heading !== seen.column,
    'today is marked once, at the top',
    `${seen?.heading} over ${seen?.column}`,
  );
  t.say(
    seen?.lines === 1 && seen.isInside && seen.width > 0.8 && !seen.isInTheWay,
    'a line goes across today, and is never what is pressed',
  );
  t.say(Math.abs((seen?.minutes ?? 0) - hour * 60 - minute) < 3, 'it stands at the time it is', seen?.minutes);
}

interface Block {
  /** Minutes past midnight, as drawn. */
  from: number;
  /**
   * Minutes too, and also as drawn: a very short meeting can come out longer here than it is
   * stored.
   */
  lasts: number;
  /** On the page. */
  x: number;
  top: number;
  bottom: number;
  /**
   * How many pixels a minute takes, a day's height divided by 1440. `drag` multiplies by it.
   */
  minute: number;
}

/** Where the first block of that name is drawn, once it has been brought into view. */
const blockOf = (t: CheckTools, title: string): Promise<Block> =>
  t.page(({ $ }, wanted) => {
    // Goes by part of the text, so of a series that repeats within the week the first block in the
    // page is taken.
    const block = [...$('cal-week-body').querySelectorAll('.cal-block')].find(({ textContent }) =>
      textContent.includes(wanted),
    );
    if (!block) throw new Error(`"${wanted}" is not in this week.`);
    // Must come before the measuring: the rectangles are relative to the visible window, and the
    // mouse is sent to those same coordinates.
    block.scrollIntoView({ block: 'center' });
    const day = block.closest('.cal-day-col')?.getBoundingClientRect() ?? new DOMRect();
    const { left, width, top, bottom } = block.getBoundingClientRect();
    const minute = day.height / 1440;
    return {
      from: Math.round((top - day.top) / minute),
      lasts: Math.round((bottom - top) / minute),
      x: left + width / 2,
      ...{ top, bottom, minute },
    };
  }, title);

/** Picks a block up near its upper or lower edge and puts it down that much later. Answers what the grid says then. */
async function drag(t: CheckTools, title: string, edge: 'top' | 'bottom', minutes: number): Promise<string> {
  // Empties the note first, so that the wait at the end is met by what this drag brings up and not
  // by the words of an earlier one.
  await t.page(({ VtrCalendar }) => VtrCalendar.sayOnGrid(''));
  const block = await blockOf(t, title);
  // Six pixels below the top picks up the whole block to move it, while three above the bottom
  // takes hold of the edge that changes its length.
  const y = edge === 'top' ? block.top + 6 : block.bottom - 3;
  t.mouse('mouseDown', block.x, y);
  // Sixty minutes in a day 960 pixels tall are 60 × 960 / 1440 = 40 pixels down.
  t.mouse('mouseMove', block.x, y + minutes * block.minute);
  t.mouse('mouseUp', block.x, y + minutes * block.minute);
  await t.until(({ $ }) => $('cal-note').offsetHeight > 0);
  return t.page(({ $ }) => $('cal-note').textContent);
}

async function checkDrags(t: CheckTools): Promise<void> {
  // Asks the store afresh at each call. Characters 11 to 16 of a time such as 2026-09-01T09:00:00
  // are 09:00.
  const stored = () => {
    const { starts_wall, ends_wall } = dentist();
    return `${starts_wall.slice(11, 16)}-${ends_wall?.slice(11, 16)}`;
  };
  // The comparisons below need a meeting that starts on the hour and lasts one hour. It must start
  // at nine or later, because `hour + 1` is written without a leading zero.
  const hour = Number(stored().slice(0, 2));
  const before = await blockOf(t, 'Dentist');
  t.say(
    before.from === hour * 60 && before.lasts === 60,
    '⭐ a meeting is drawn at its time and as long as it is',
    `${stored()}, drawn at ${before.from} for ${before.lasts}`,
  );
  const said = await drag(t, 'Dentist', 'top', 60);
  const moved = await blockOf(t, 'Dentist');
  t.say(
    moved.from === before.from + 60 && moved.lasts === 60 && stored() === `${hour + 1}:00-${hour + 2}:00`,
    '⛔ dragged an hour down, it is an hour later and no longer',
    stored(),
  );
  t.say(said.includes('still have the old time'), 'and the grid says that its guests do not know', said);
  // The upper edge stays where the first drag left it, and 60 minutes become 90.
  await drag(t, 'Dentist', 'bottom', 30);
  const longer = await blockOf(t, 'Dentist');
  t.say(
    longer.from === moved.from && longer.lasts === 90 && stored() === `${hour + 1}:00-${hour + 2}:30`,
    'dragged by its lower edge, it is longer',
    stored(),
  );

  const series = await blockOf(t, 'Standup');
  // Drawn strictly to scale it would measure 15, so 18 shows the least height that a block is
  // given.
  t.say(series.lasts === 18, 'a quarter of an hour is drawn tall enough to be pressed', series.lasts);
  const refused = await drag(t, 'Standup', 'top', 60);
  const after = await blockOf(t, 'Standup');
  t.say(after.from === series.from && refused.includes('repeats'), '⛔ a series does not move, and says why', refused);
  // Asked after all three drags, the refused one included, since a plain press on the grid does
  // open the card.
  const isOpen = await t.page(({ $ }) => $('event-editor').offsetHeight > 0);
  t.say(!isOpen, '⛔ no drag opens what it moves');
}

async function checkSideBySide(t: CheckTools): Promise<void> {
  // The day comes from the page's own calendar, so the meetings are added where the open week can
  // show them.
  const today = await t.page(({ VtrCalendar }) => VtrCalendar.state.day);
  const at = (from: string, to: string) => ({ startsWall: `${today}T${from}:00`, endsWall: `${today}T${to}:00` });
  // Added behind the page's back, which is why it has to paint afterwards. The ids are kept to
  // remove them with.
  const added = [
    addMeeting({ summary: 'Clash A', ...at('10:00', '11:00') }),
    addMeeting({ summary: 'Clash B', ...at('10:00', '11:00') }),
    addMeeting({ summary: 'Bank holiday', ...at('00:00', '23:00'), allDay: true }),
  ];
  const paint = () => t.page(({ VtrCalendar }) => VtrCalendar.paint());
  await paint();
  const seen = await t.page(({ $ }) => {
    // The overlap is the smaller right edge minus the larger left one: 100–148 beside 150–198
    // gives -2, a gap. If a block is missing the overlap reads 0, but `isInside` is then undefined
    // and the check still fails.
    const blocks = [...$('cal-week-body').querySelectorAll('.cal-block')];
    const [one, other] = ['Clash A', 'Clash B'].map((name) =>
      blocks.find(({ textContent }) => textContent.includes(name))?.getBoundingClientRect(),
    );
    const day = $('cal-week-body').querySelector('.today')?.getBoundingClientRect();
    return {
      isLevel: one !== undefined && one.top === other?.top,
      isInside: day && one && other && Math.max(one.right, other.right) <= day.right,
      overlap: one && other ? Math.min(one.right, other.right) - Math.max(one.left, other.left) : 0,
      allDay: $('cal-week-allday').offsetHeight > 0 ? $('cal-week-allday').textContent : '',
    };
  });
  t.say(
    seen.isLevel && seen.isInside === true && seen.overlap <= 1,
    'two meetings at once stand side by side',
    `${seen.overlap}px shared`,
  );
  // Heading and title are separate elements, and `textContent` puts them together without a space.
  t.say(seen.allDay === 'All dayBank holiday', 'what lasts all day stands above the hours', seen.allDay);
  for (const id of added) built('calendar').removeEvent(id);
  await paint();
}

async function checkEmptyHour(t: CheckTools): Promise<void> {
  // The third column, counted from 0. The slot is scrolled into view before it is measured, for
  // the same reason as in `blockOf`.
  const { x, y } = await t.page(({ $ }) => {
    // Nobody has anything at four in the morning.
    const slot = $('cal-week-body').querySelectorAll('.cal-day-col')[2]?.querySelector('[data-hour="4"]');
    slot?.scrollIntoView({ block: 'center' });
    const { left, top, width, height } = slot?.getBoundingClientRect() ?? new DOMRect();
    return { x: left + width / 2, y: top + height / 2 };
  });
  // Down and up at the same point, with no move between them, so that it counts as a press and not
  // as a drag.
  t.mouse('mouseDown', x, y);
  t.mouse('mouseUp', x, y);
  await t.until(({ $ }) => $('event-editor').offsetHeight > 0);
  const card = await t.page(({ $ }) => {
    // A value such as 2026-09-01T04:00 leaves 04:00 from character 11 on. The end an hour later is
    // filled in by the program.
    const [starts, ends] = ['ev-start', 'ev-end'].map((id) => $(id, HTMLInputElement).value.slice(11));
    return `${$('event-title').textContent} ${starts}-${ends}`;
  });
  t.say(card === 'New event 04:00-05:00', 'a press on an empty hour begins an event of that hour', card);
  await t.press('#event-close');
}
