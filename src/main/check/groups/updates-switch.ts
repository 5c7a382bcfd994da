/*
 * Checks that the switch for new versions starts out on, stands above the update button, and
 * changes what `autoOn` answers in the main process. The window is made to look like Windows
 * before the pane opens and is changed back at the end. The switch is pressed twice, which leaves
 * it on as it was found.
 */
import { autoOn } from '../../updates/waiting.ts';
import { closeCard, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** New versions go in by themselves until the person says otherwise, and the program obeys at once. */
export async function updatesSwitch(t: CheckTools): Promise<void> {
  // Only on Windows do versions go in from here.
  const pretend = (isWindows: boolean) =>
    t.page((_page, wanted) => {
      // The new property lies on `navigator` itself and covers the inherited one. Being
      // configurable, it can be deleted again, and the real value shows through.
      if (wanted) Object.defineProperty(navigator, 'userAgent', { value: 'Windows', configurable: true });
      else Reflect.deleteProperty(navigator, 'userAgent');
    }, isWindows);
  await pretend(true);
  await openPane(t, 'about');
  const seen = await t.page(({ $ }) => {
    const box = $('update-auto', HTMLInputElement);
    const label = box.labels?.[0];
    label?.scrollIntoView({ block: 'center' });
    return {
      isOn: box.checked,
      words: label?.offsetHeight ? label.textContent.trim() : '',
      isAbove: box.getBoundingClientRect().top < $('set-update').getBoundingClientRect().top,
    };
  });
  t.say(seen.isOn && seen.isAbove, 'new versions go in by themselves unless somebody minds');
  t.say(seen.words === 'Install new versions by itself', 'and the switch says so', seen.words);
  await t.photograph('batch11-updates-switch.png');

  await t.press('#update-auto');
  // The press is made in the window and the setting is read here, so the answer is given a moment
  // to arrive.
  t.say(await t.soon(() => !autoOn()), '⛔ switched off, none does any more');
  await t.press('#update-auto');
  t.say(await t.soon(autoOn), 'until it is switched on again');
  await pretend(false);
  await closeCard(t);
}
