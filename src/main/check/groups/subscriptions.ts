/*
 * Takes a subscribed calendar from the form to the locked event card in the running window.
 * `subscriptions` puts a subscription service of its own into `frame`, whose fetch answers from a
 * string in memory, and then presses, reads the page and reports with `t.say`. The steps share the
 * state of that window and have to keep their order: `checkWayIn` opens the box that
 * `checkSubscribing` types into, `checkBox` closes it, and the rail, the grid and the read-only
 * card need the feed that was added in between. The text is changed midway to see a refresh reach
 * the grid without a press.
 */
import { built, frame } from '../../frame.ts';
import type { FetchImpl } from '../../subscriptions/fetch.ts';
import { Subscriptions } from '../../subscriptions/index.ts';
import { send } from '../../windows/push.ts';
import type { CheckTools } from '../tools.ts';
import { showCalendar } from './calendar-steps.ts';

/**
 * Typed into the form and expected back, unaltered, as the one address that was asked for. Its
 * host comes back in the box as "From calendar.test".
 */
const ADDRESS = 'https://calendar.test/team.ics';
/**
 * The tags are meant to be there: `checkRail` expects them back as text and counts `b` elements to
 * see that none was made of them.
 */
const NAME = '<b>Fixture</b> calendar';
/**
 * Markup again, for the title of an event. The plain tail "Fixture lunch" is what the later steps
 * look for, and the whole string is what they compare.
 */
const LUNCH = '<img src=x onerror=alert(1)> Fixture lunch';

/** A calendar of this month. */
function feedOf(now: Date): string {
  // `getMonth` counts from 0, hence the 1, and the padding keeps two digits: in March 2026 this is
  // 202603 and the lunch begins at 20260311T130000.
  const month = `${now.getFullYear()}${String(now.getMonth() + 1).padStart(2, '0')}`;
  // Lines of a calendar file end in CRLF, and the empty last item gives END:VCALENDAR its ending
  // too. The stand-up repeats weekly without an end from the 3rd, so even the shortest month has
  // it on the 3rd, 10th, 17th and 24th.
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    `X-WR-CALNAME:${NAME}`,
    'BEGIN:VEVENT',
    'UID:lunch@calendar.test',
    `DTSTART;TZID=Europe/London:${month}11T130000`,
    `DTEND;TZID=Europe/London:${month}11T140000`,
    `SUMMARY:${LUNCH}`,
    'END:VEVENT',
    'BEGIN:VEVENT',
    'UID:stand-up@calendar.test',
    `DTSTART;TZID=Europe/London:${month}03T091500`,
    'RRULE:FREQ=WEEKLY',
    'SUMMARY:Fixture stand-up',
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n');
}

/** Somebody else's calendar: subscribed to, followed through a change, and never mistaken for the person's own. */
export async function subscriptions(t: CheckTools): Promise<void> {
  await showCalendar(t);
  await checkWayIn(t);

  // What was started at the start would go out to the network.
  frame.subscriptions?.stop();
  // Fills up with one address per request, which is how the check knows what would have gone out.
  const asked: string[] = [];
  // Reassigned further down. The fetch reads this variable when its body is consumed, so a later
  // refresh gets the new text from the same `fetchImpl`.
  let text = feedOf(new Date());
  const fetchImpl: FetchImpl = async (address) => {
    asked.push(address);
    const headers = new Headers({ 'content-type': 'text/calendar; charset=utf-8' });
    const body = (async function* () {
      yield new TextEncoder().encode(text);
    })();
    return { status: 200, ok: true, headers, body };
  };
  // Works on the program's own store. `onChanged` pushes to the window, and the check of a changed
  // file leans on that, for nothing here asks the page to redraw.
  const feeds = new Subscriptions({
    store: built('store'),
    fetchImpl,
    onChanged: (change) => send('vtr:calendar-changed', change),
  });
  // Has to be in place before `checkSubscribing` presses the button, or the request would not be
  // counted in `asked`.
  frame.subscriptions = feeds;

  await checkSubscribing(t);
  // Belongs before the refreshes below, which ask for the address again and would raise the count.
  t.say(asked.length === 1 && asked[0] === ADDRESS, 'one request was made, to the address that was typed', asked);
  await checkRail(t);
  await checkBox(t);
  await checkGrid(t);

  // The UID stays as it was, so this is the same event under a new title and not a second one.
  text = text.replace('Fixture stand-up', 'Fixture stand-up MOVED');
  const isMoved = () => t.page(({ $ }) => $('cal-grid').textContent.includes('Fixture stand-up MOVED'));
  // Read before the refresh, so that finding the new title afterwards proves that the refresh
  // brought it.
  const before = await isMoved();
  const id = feeds.list()[0]?.id ?? 0;
  await feeds.refresh(id);
  // The refresh is over by now, but the window hears of it through a push, so the page is given
  // time to redraw.
  const after = await t.until(({ $ }) => $('cal-grid').textContent.includes('Fixture stand-up MOVED'));
  t.say(!before && after, 'what its publisher changes shows by itself');
  // `text` has not been touched since the last refresh. `ok` is asked for as well, so that a
  // failed refresh cannot pass for an unchanged one.
  const again = await feeds.refresh(id);
  t.say(again.ok && !again.changed, '⛔ the same file once more is no change');

  await checkReadOnly(t);
}

async function checkWayIn(t: CheckTools): Promise<void> {
  // A hidden button has no width and answers with an empty string, so its text alone cannot pass
  // the check.
  const label = await t.page(({ $ }) => ($('feed-manage').offsetWidth > 0 ? $('feed-manage').textContent.trim() : ''));
  t.say(label === 'Subscribe to a calendar', 'the way to subscribe stands where subscriptions are', label);
  await t.press('#feed-manage');
  await t.until(({ $ }) => $('feed-editor').offsetHeight > 0);
  // Runs of white space are made into one space, since a line break inside the markup would
  // otherwise split the phrases looked for below.
  const seen = await t.page(({ $ }) => ({
    isOffered: $('feed-add').offsetHeight > 0,
    isOff: $('feed-off').offsetHeight > 0,
    words: $('feed-editor').textContent.replace(/\s+/g, ' '),
  }));
  t.say(seen.isOffered && !seen.isOff, 'subscribing is possible in this build');
  const isTold = seen.words.includes('address you add') && seen.words.includes('Nothing about you');
  t.say(isTold, 'the box says what will be fetched before it is');
}

async function checkSubscribing(t: CheckTools): Promise<void> {
  // The function runs in the window and cannot see the constants of this module, so the address is
  // handed over as an argument.
  await t.page(({ $ }, address) => {
    $('feed-url', HTMLInputElement).value = address;
  }, ADDRESS);
  await t.press('[data-action="add-feed"]');
  // A row alone is not enough: the button must be free again too, which keeps the count of
  // requests from being read while the form is still busy.
  await t.until(({ $ }) => $('feed-list').querySelector('.feed-row') && !$('feed-add', HTMLButtonElement).disabled);
}

async function checkRail(t: CheckTools): Promise<void> {
  // The paragraphs are joined with a space and compared whole, so a second line with words in it
  // would fail the check as much as a wrong one.
  const seen = await t.page(({ $ }) => ({
    name: $('cal-feeds').querySelector('.rail-label')?.textContent,
    elements: $('cal-feeds').querySelectorAll('b, i, img, script').length,
    locks: $('cal-feeds').querySelectorAll('.is-sub svg').length,
    lines: [...$('cal-feeds').querySelectorAll('p')].map((line) => line.textContent).join(' '),
  }));
  t.say(seen.name === NAME, 'the calendar is called what it calls itself', seen.name);
  t.say(seen.elements === 0, "⛔ a stranger's name is letters and never markup", seen.elements);
  t.say(seen.locks === 1, 'a lock marks it in the rail', seen.locks);
  t.say(seen.lines === 'Updated just now.', 'a line under it says how old the copy is', seen.lines);
}

async function checkBox(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    // A missing element measures as an empty rectangle at 0, 0, so the check reports a failure
    // where it would otherwise throw.
    const box = (element: Element | null) => element?.getBoundingClientRect() ?? new DOMRect();
    const card = box($('feed-editor').querySelector('.card'));
    const row = $('feed-list').querySelector('.feed-row');
    // The buttons are on one line when their rounded tops come to one value: 120.2 and 120.4 are
    // both 120. Without buttons the set has size 0 and the check fails. One pixel of play is left
    // at the edges for fractions.
    const buttons = [...(row?.querySelectorAll('button') ?? [])].map(box);
    return {
      isInside: box(row).left >= card.left - 1 && box(row).right <= card.right + 1,
      spills: buttons.some(({ right }) => right > box(row).right + 1),
      lines: new Set(buttons.map(({ top }) => Math.round(top))).size,
      from: row?.querySelector('.feed-from')?.textContent,
    };
  });
  t.say(seen.isInside && !seen.spills && seen.lines === 1, 'what can be done to it stands on one line in the box');
  t.say(seen.from === 'From calendar.test', '⛔ of its address only the host is shown', seen.from);
  await t.photograph('subscriptions.png');
  // Closes the box that `checkWayIn` opened, now that its row has been measured and photographed.
  await t.press('#feed-close');
}

async function checkGrid(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const chips = [...$('cal-grid').querySelectorAll('.cal-chip')];
    const lunch = chips.find(({ textContent }) => textContent?.includes('Fixture lunch'));
    // Needs at least one event of the person's own in the grid. Without one, the edges would read
    // "dashed, undefined" and the check would fail.
    const own = chips.find(({ classList }) => !classList.contains('is-sub'));
    const edge = (chip: Element | undefined) => chip && getComputedStyle(chip).borderLeftStyle;
    return {
      title: lunch?.querySelector('.cal-chip-what')?.textContent,
      elements: $('cal-grid').querySelectorAll('img, script').length,
      edges: `${edge(lunch)}, ${edge(own)}`,
      standUps: chips.filter(({ textContent }) => textContent?.includes('Fixture stand-up')).length,
    };
  });
  t.say(seen.title === LUNCH && seen.elements === 0, '⛔ a title that is markup is drawn as letters', seen.title);
  t.say(seen.edges === 'dashed, solid', 'its events are told from the person’s own without colour', seen.edges);
  t.say(seen.standUps > 1, 'a series shows on each of its dates', seen.standUps);
}

async function checkReadOnly(t: CheckTools): Promise<void> {
  await t.pressNamed('.cal-cell', 'Fixture lunch');
  const tag = await t.page(({ $ }) => $('cal-day-list').querySelector('.sub-tag')?.textContent ?? '');
  t.say(/read only/i.test(tag), 'the day says that it can only be read', tag);
  await t.pressNamed('.cal-event', 'Fixture lunch');
  await t.until(({ $ }) => $('event-editor').offsetHeight > 0);
  const seen = await t.page(({ $ }) => {
    const title = $('ev-summary', HTMLInputElement);
    // A button that is missing or hidden has no height and drops out, so an empty list means that
    // none of the three is on show.
    const buttons = ['save-event', 'delete-event', 'invite-guests'].filter(
      (action) => document.querySelector<HTMLElement>(`[data-action="${action}"]`)?.offsetHeight,
    );
    return {
      title: title.value,
      isLocked: title.readOnly && $('ev-calendar', HTMLSelectElement).disabled,
      buttons: buttons.join(', '),
      why: $('ev-readonly').offsetHeight > 0 ? $('ev-readonly').textContent : '',
    };
  });
  t.say(seen.title === LUNCH && seen.isLocked, 'a subscribed event opens to be read', seen.title);
  t.say(seen.buttons === '', 'nothing is offered that it would refuse', seen.buttons);
  t.say(/subscribe/i.test(seen.why), 'one line says why', seen.why);
  await t.photograph('calendar-subscribed.png');
  await t.press('#event-close');
}
