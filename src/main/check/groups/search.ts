/*
 * Takes the search box from rest, through two conditions added by buttons, and back to empty,
 * reading the box's own text to see what each press wrote. The steps build on one another: the
 * date condition has to join the one that is already in the box. What is seen of the buttons at
 * three moments is kept and judged together after the box is cleared. The last wait lets the full
 * list return before the function ends.
 */
import type { CheckTools } from '../tools.ts';

/** Searching needs no words that have to be known: buttons write them. */
export async function search(t: CheckTools): Promise<void> {
  const isAtRest = await t.page(({ $ }) => {
    // Read before the focus call below, because focus is what brings the buttons up.
    const hidden = $('q-buttons').offsetHeight === 0;
    $('q').focus();
    return hidden;
  });
  const isOffered = await t.until(({ $ }) => $('q-buttons').offsetHeight > 0);
  const words = await t.page(({ $ }) =>
    [...$('q-buttons').querySelectorAll('[data-action]')].map(({ textContent }) => textContent.trim()).join(', '),
  );
  t.say(words === 'From, Has attachment, Date, Folder', 'they cover what people look for', words);

  const query = () => t.page(({ $ }) => $('q', HTMLInputElement).value);
  await t.press('[data-action="q-attach"]');
  // Both halves are needed: Invoice could be in the list before the filter takes hold, so Lunch
  // has to be gone too.
  await t.until(({ $ }) => $('list').textContent.includes('Invoice') && !$('list').textContent.includes('Lunch'));
  const pressed = await t.page(({ $ }) => $('q-buttons').querySelector('[data-action="q-attach"]')?.ariaPressed);
  t.say((await query()) === 'has:attachment' && pressed === 'true', 'a press is a search', await query());
  await t.photograph('search-buttons.png');

  await t.press('[data-action="q-date"]');
  await t.until(({ $ }) => $('q-buttons').querySelector('.more-menu:not([hidden]) .more-item'));
  await t.page(({ $ }) => {
    const items = [...$('q-buttons').querySelectorAll<HTMLElement>('.more-item')];
    items.find(({ textContent }) => textContent.trim() === 'Last 7 days')?.click();
  });
  await t.until(({ $ }) => $('q', HTMLInputElement).value.includes('after:'));
  const both = await query();
  t.say(both.includes('has:attachment') && both.includes('after:7d'), 'one condition is added to another', both);

  await t.page(({ $ }) => {
    const box = $('q', HTMLInputElement);
    // A value set by script fires no event, so the input event is sent by hand. The box is then
    // focused first, since blur does nothing to an element without focus.
    box.value = '';
    box.dispatchEvent(new Event('input', { bubbles: true }));
    box.focus();
    box.blur();
  });
  const isPutAway = await t.until(({ $ }) => $('q-buttons').offsetHeight === 0);
  t.say(isAtRest && isOffered && isPutAway, 'the buttons are there while one searches, and only then');
  await t.until(({ $ }) => $('list').textContent.includes('Lunch'));
}
