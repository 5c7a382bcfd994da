/*
 * Works through what the reader offers on one open message: the More menu, the pane below the
 * list, the compact list, the width of the list and turning the message into a meeting. The steps
 * share the page and its settings, so each one undoes what it switched before the next begins. The
 * meeting comes last because it covers the message with the event editor, after which the mail
 * view is shown again.
 */
import { OWN } from '../seed.ts';
import { fill } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const OFFERED = ['Star', 'Unread', 'Move', 'Save as file', 'Print', 'Junk', 'Make this a meeting'];

/** What the reader offers beyond its five words, and where its pane can stand. */
export async function readerPlaces(t: CheckTools): Promise<void> {
  await t.open('Lunch on Thursday');
  await checkMore(t);
  await checkBelow(t);
  await checkCompact(t);
  await checkWidth(t);
  await checkMeeting(t);
}

async function checkMore(t: CheckTools): Promise<void> {
  await t.press('#reader [data-action="more"]');
  await t.until(({ $ }) => $('reader').querySelector<HTMLElement>('.more-menu')?.offsetHeight);
  // The first item of the menu must have the focus, so that the keyboard can go on from there. The
  // box is compared with the window, since a menu at the edge could hang out of it.
  const seen = await t.page(({ $ }) => {
    const menu = $('reader').querySelector('.more-menu');
    const box = menu?.getBoundingClientRect();
    return {
      buttons: $('reader').querySelectorAll('.read-actions > button').length,
      items: menu?.textContent ?? '',
      hasFocus: menu?.querySelector('.more-item') === document.activeElement,
      isInside: box !== undefined && box.right <= innerWidth + 1 && box.bottom <= innerHeight + 1,
    };
  });
  t.say(seen.buttons === 6, 'the reader has five words and More', seen.buttons);
  t.say(
    OFFERED.every((words) => seen.items.includes(words)),
    'everything else is one press away',
    seen.items,
  );
  t.say(seen.hasFocus && seen.isInside, 'the menu has the keyboard, and lies within the window');
  await t.photograph('more-menu.png');
  // The same button closes the menu again, so that it does not cover what is measured next.
  await t.press('#reader [data-action="more"]');
}

/**
 * Tells where the reader stands from the two rectangles alone, not from the setting, so it also
 * shows when the layout overrules the choice. Below means under the list and level with its left
 * edge, within a pixel.
 */
const panes = (t: CheckTools) =>
  t.page(({ $ }) => {
    const [list, reader] = [$('list').closest('.list-pane'), $('reader')].map((pane) => pane?.getBoundingClientRect());
    if (!list || !reader) throw new Error('A pane is missing.');
    return {
      isBelow: reader.top >= list.bottom - 1 && Math.abs(reader.left - list.left) <= 1,
      isBeside: reader.left >= list.right - 1,
      heights: [Math.round(list.height), Math.round(reader.height), innerHeight] as const,
    };
  });

async function checkBelow(t: CheckTools): Promise<void> {
  await fill(t, '#reader-place', 'below');
  const tall = await panes(t);
  const [list, reader] = tall.heights;
  t.say(tall.isBelow, 'messages can be read below the list', tall.heights.join(', '));
  t.say(list >= 300 && reader >= 260, 'with room for both');
  await t.photograph('reader-below.png');

  // Kept so that the window can return to its size. The setting stays at "below" while the window
  // is low, which shows that the height decides here.
  const size = t.window.getSize();
  await t.resize(1280, 650);
  const low = await panes(t);
  t.say(low.isBeside, 'in a low window they stand beside it all the same', low.heights.join(', '));
  await t.resize(size[0] ?? 0, size[1] ?? 0);
  await fill(t, '#reader-place', 'right');
}

async function checkCompact(t: CheckTools): Promise<void> {
  // A toggle, so it has to be pressed an even number of times for the list to end as it began.
  const tick = () => t.press('#list-compact');
  const row = () =>
    t.page(({ $ }) => ({
      height: $('list').querySelector<HTMLElement>('.msg')?.offsetHeight ?? 0,
      preview: $('list').querySelector<HTMLElement>('.msg-preview')?.offsetHeight ?? 0,
    }));
  const before = await row();
  await tick();
  const after = await row();
  t.say(
    before.preview > 0 && after.preview === 0 && after.height < before.height,
    'a compact list leaves the first words away',
    `${before.height}, then ${after.height}px`,
  );
  await tick();
}

async function checkWidth(t: CheckTools): Promise<void> {
  // Polled, as the handle may fade and passes just when its opacity has arrived at the wanted
  // value. That value is handed over as an argument because the function runs in the page.
  const handleIs = (opacity: string) =>
    t.until(({ $ }, wanted) => getComputedStyle($('list-grip'), '::after').opacity === wanted, opacity);
  // The pointer may still rest on the list from an earlier step, so it is moved into the corner
  // first.
  t.mouse('mouseMove', 5, 5);
  const isHidden = await handleIs('0');
  // Works out the width the list should have: 26% of the window, at least 352 and at most 544, and
  // never so much that less than 420 is left beside the folders. At 1600 that is 416; at 2400 the
  // 624 is cut to 544; at 900 with folders of 200 the last limit wins with 280.
  const seen = await t.page(({ $ }) => ({
    list: $('list').offsetWidth,
    top: $('list').getBoundingClientRect().top,
    left: $('list').getBoundingClientRect().left,
    wanted: Math.min(Math.max(innerWidth * 0.26, 352), 544, innerWidth - $('folder-list').offsetWidth - 420),
  }));
  t.say(Math.abs(seen.list - seen.wanted) <= 3, 'the list takes a quarter of the window', `${seen.list}px`);
  t.mouse('mouseMove', seen.left + seen.list / 2, seen.top + 50);
  t.say(isHidden && (await handleIs('1')), 'its handle shows itself under the pointer');
  t.mouse('mouseMove', 5, 5);
}

async function checkMeeting(t: CheckTools): Promise<void> {
  await t.press('#reader [data-action="meeting"]');
  // The guests are waited for as well, since the editor may be visible before they are filled in.
  await t.until(({ $ }) => $('event-editor').offsetHeight > 0 && $('ev-guests', HTMLInputElement).value !== '');
  const seen = await t.page(({ $ }) => ({
    title: $('ev-summary', HTMLInputElement).value,
    guests: $('ev-guests', HTMLInputElement).value,
    subject: $('reader').querySelector('.read-subj')?.textContent ?? '',
  }));
  // The subject may carry a prefix that the title lacks, so just its end has to match. Every text
  // ends with an empty one, hence the separate check for a title.
  t.say(seen.title !== '' && seen.subject.endsWith(seen.title), 'a message becomes a meeting', seen.title);
  t.say(seen.guests.includes('@') && !seen.guests.includes(OWN), 'with everybody on it but oneself', seen.guests);
  await t.photograph('meeting-from-email.png');
  await t.press('#event-close');
  await t.press('[data-view="mail"]');
}
