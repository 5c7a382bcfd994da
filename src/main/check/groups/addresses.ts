/*
 * Drives the composer in the running page to check that known people are suggested and that the
 * blind copy row starts hidden. Text goes in through type, which sets a field and fires an input
 * event; suggested then waits for the list beside that field and reads the addresses in it. The
 * steps share one open composer and so depend on their order, and the last ones empty both fields
 * and close it.
 */
import type { CheckTools } from '../tools.ts';

/** People who have written before are offered by name, and a blind copy waits until it is asked for. */
export async function addresses(t: CheckTools): Promise<void> {
  await t.press('#btn-write');
  await type(t, 'c-to', 'ac');
  const people = await suggested(t, 'c-to');
  t.say(people.length > 0, 'two letters are enough to find somebody', people.length);
  t.say(people[0]?.includes('@') === true, 'with the address', people[0]);

  // The heights are read before the click and returned after it, because the click itself changes
  // what they measure.
  const before = await t.page(({ $ }) => {
    const waited = $('c-bcc').offsetHeight === 0 && $('c-bcc-ask').offsetHeight > 0;
    $('c-bcc-ask').click();
    return waited;
  });
  const after = await t.page(({ $ }) => ({
    isOpen: $('c-bcc').offsetHeight > 0 && $('c-bcc-ask').offsetHeight === 0,
    hasFocus: document.activeElement === $('c-bcc'),
    words: $('c-bcc-row').querySelector('small')?.textContent.replace(/\s+/g, ' ') ?? '',
  }));
  t.say(before, 'a message begins without a blind copy');
  t.say(after.isOpen && after.hasFocus, 'its word opens the row and puts the cursor there');
  t.say(/nobody|cannot see|see that they/i.test(after.words), 'the row says what a blind copy is', after.words);
  await type(t, 'c-bcc', 'ac');
  t.say((await suggested(t, 'c-bcc')).length > 0, 'people are offered there too');

  await type(t, 'c-to', '');
  await type(t, 'c-bcc', '');
  await t.page(({ $ }) => $('c-subject').focus());
  await t.until(() => [...document.querySelectorAll<HTMLElement>('.ac-list')].every((list) => list.hidden));
  await t.photograph('composer-addresses.png');
  await t.press('#composer-close');
}

const type = (t: CheckTools, id: string, text: string): Promise<void> =>
  t.page(
    ({ $ }, field, value) => {
      $(field).focus();
      $(field, HTMLTextAreaElement).value = value;
      // Setting value from a script fires no input event, so one is sent by hand, bubbling so that
      // a listener on an ancestor hears it too.
      $(field).dispatchEvent(new Event('input', { bubbles: true }));
    },
    id,
    text,
  );

async function suggested(t: CheckTools, id: string): Promise<string[]> {
  // A missing item gives undefined and one that is not laid out gives 0, so either keeps the wait
  // going until something can be seen.
  await t.until(({ $ }, field) => $(field).parentElement?.querySelector<HTMLElement>('.ac-item')?.offsetHeight, id);
  return t.page(
    ({ $ }, field) =>
      [...($(field).parentElement?.querySelectorAll('.ac-item .ac-addr') ?? [])].map(({ textContent }) => textContent),
    id,
  );
}
