/*
 * Saves one reply through the settings and another from a message being written, then opens a new
 * message and expects both in its menu. Choosing the first must put its words into the body. The
 * two replies live in a preference, which is emptied at the end so that they do not stay behind.
 */
import { closeCard, fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const NAME = 'Directions';
const WORDS = 'Second floor, by the lifts.';
const WRITTEN = 'Thanks, got it.';

/** Words that are written again and again are written once. */
export async function savedReplies(t: CheckTools): Promise<void> {
  await openPane(t, 'identity');
  await fill(t, '#saved-name', NAME);
  await fill(t, '#saved-text', WORDS);
  await t.press('#saved-add');
  await t.until(({ $ }) => $('saved-list').querySelector('li'));
  const listed = await t.page(({ $ }) => $('saved-list').textContent);
  t.say(listed.includes(NAME), 'a reply is written once, in Settings', listed);
  await closeCard(t);

  // The recipient and subject are left empty, since the body is all that gets saved.
  await t.write({ to: '', subject: '', body: WRITTEN });
  await openMenu(t);
  await t.press('[data-action="save-reply"]');
  t.say(
    await t.until(({ $ }) => $('composer-error').textContent.includes('Saved')),
    'words can be saved from the message they stand in',
  );
  await t.press('#composer-close');

  await t.press('#btn-write');
  await openMenu(t);
  const menu = await t.page(({ $ }) => {
    // Measures the menu and its button. It counts as opening upward if it ends at most one pixel
    // below the button's top, say at 601 for a button at 600, and does not start above the window.
    const [box, button] = ['.more-menu', '[data-action="saved-replies"]'].map((part) =>
      $('saved-slot').querySelector(part)?.getBoundingClientRect(),
    );
    return {
      items: [...$('saved-slot').querySelectorAll('[data-saved]')].map(({ textContent }) => textContent.trim()),
      isAbove: box !== undefined && button !== undefined && box.bottom <= button.top + 1 && box.top >= 0,
    };
  });
  const isOffered = menu.items.includes(NAME) && menu.items.includes(WRITTEN);
  t.say(isOffered, 'the next message offers both', menu.items.join(', '));
  t.say(menu.isAbove, 'the menu opens upward, within the window');
  await t.photograph('saved-replies.png');

  // The item is found by its trimmed label, and the name is handed over as an argument because the
  // function runs in the page, where this file's constants do not exist.
  await t.page(({ $ }, name) => {
    const items = [...$('saved-slot').querySelectorAll<HTMLElement>('[data-saved]')];
    items.find(({ textContent }) => textContent.trim() === name)?.click();
  }, NAME);
  await t.until(({ $ }) => $('c-body').textContent !== '');
  const body = await t.page(({ $ }) => $('c-body').textContent);
  t.say(body.includes(WORDS), 'a press puts its words into the message', body.slice(0, 60));
  // Discarding takes two presses here; the wait after it makes sure that the composer has closed.
  for (let press = 0; press < 2; press++) await t.press('#composer-discard');
  await t.until(({ $ }) => $('composer').offsetHeight === 0);
  await t.page(({ call }) => call(vtr.setPref('saved_replies', '')));
}

/**
 * Opens the menu and waits until its saving entry has a height. A missing entry gives `undefined`
 * and a hidden one 0, and both keep the wait going.
 */
async function openMenu(t: CheckTools): Promise<void> {
  await t.press('[data-action="saved-replies"]');
  await t.until(({ $ }) => $('saved-slot').querySelector<HTMLElement>('[data-action="save-reply"]')?.offsetHeight);
}
