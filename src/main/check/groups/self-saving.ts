/*
 * Goes through Settings twice: on the alerts pane a number is changed and has to be stored without
 * a Save button, and on the identity pane a typed address has to bring up the steps for signing
 * in. Each pane is read in one page step into a plain object and judged afterwards, so the words
 * reported belong to the same moment as the verdict. The stored reminder is put back before the
 * card closes, and the new mailbox form is left by its back button.
 */
import { fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** Settings have no Save button, and a provider's own steps lead to its password. */
export async function selfSaving(t: CheckTools): Promise<void> {
  await openPane(t, 'alerts');
  const seen = await t.page(({ $ }) => ({
    buttons: [...$('settings').querySelectorAll('button')]
      .map(({ textContent }) => textContent.trim())
      .filter((words) => /^save\b/i.test(words)),
    // Even without height, a line takes the gap before it.
    gaps: [...$('pane-alerts').querySelectorAll('[role="status"]')]
      .filter((line) => line.textContent === '' && line.checkVisibility())
      .map(({ id }) => id),
    isQuietOffered: $('quiet-from').offsetHeight > 0 && $('quiet-to').offsetHeight > 0,
    isStartOffered: $('at-login').offsetHeight > 0,
  }));
  t.say(seen.buttons.length === 0, 'nothing in Settings waits for a Save', seen.buttons.join(', '));
  t.say(seen.gaps.length === 0, 'and no room is kept for one', seen.gaps.join(', '));
  t.say(seen.isQuietOffered, 'some hours can be kept quiet');
  t.say(seen.isStartOffered, 'Mail can start with this computer');
  // Asks for the stored preference and not for the text in the box, so a match shows that the
  // value got past the page.
  const lead = () => t.page(async ({ call }) => (await call(vtr.pref('remind_minutes'))).value);
  const before = await lead();
  await fill(t, '#remind-minutes', '15');
  // Without a heading that starts with Meeting the chain gives undefined, which counts as not
  // ticked yet.
  const isTicked = await t.until(({ $ }) => {
    const headings = [...$('pane-alerts').querySelectorAll('h3')];
    return headings.find(({ textContent }) => textContent.startsWith('Meeting'))?.textContent.includes('Saved');
  });
  t.say(isTicked && (await lead()) === '15', 'a changed box is saved as it is left, and its heading says so');
  await t.photograph('settings-saved-tick.png');
  // Puts the earlier value back, so that the 15 does not outlive this check.
  await t.page(({ call }, value) => call(vtr.setPref('remind_minutes', value)), before ?? '');
  t.key('Escape');
  t.say(await t.until(({ $ }) => $('settings').hidden), 'Escape closes them');

  await openPane(t, 'identity');
  await t.press('#set-add');
  await checkSteps(t);
  await t.press('#setup-back');
}

/**
 * Expects the new mailbox form to be open, and leaves it open for the caller to close.
 */
async function checkSteps(t: CheckTools): Promise<void> {
  await fill(t, '#in-email', 'robin@yahoo.com');
  await t.until(({ $ }) => $('provider-steps').offsetHeight > 0);
  const seen = await t.page(({ $ }) => {
    const password = $('in-pass', HTMLInputElement);
    password.value = 'abcd efgh ijkl mnop';
    // Setting the value fires nothing, so the paste is announced by hand. The box is read back in
    // this same step, so the listener has to take the spaces out at once: 19 characters go in and
    // 16 are left.
    password.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }));
    const steps = [...$('steps-list').children];
    return {
      first: steps[0]?.textContent ?? '',
      steps: steps.length,
      links: steps.filter((step) => step.querySelector('button')).length,
      isMailed: $('steps-mail').offsetHeight > 0,
      password: password.value,
      line: $('pass-shape').textContent,
      gap: Math.round($('pass-shape').getBoundingClientRect().top - password.getBoundingClientRect().bottom),
    };
  });
  t.say(seen.steps === 3 && /2-step verification/i.test(seen.first), 'a provider has its own steps', seen.first);
  t.say(seen.links === 1 && seen.isMailed, 'one leads to its page, and all can be sent to oneself');
  t.say(seen.password === 'abcdefghijklmnop', 'a password pasted in groups loses its spaces', seen.password);
  // The gap runs from the bottom of the box to the top of the line, so a negative number would
  // mean that the two overlap.
  t.say(seen.line.includes('Spaces taken out') && seen.gap >= 0, 'and the line below says so', seen.line);
  await t.photograph('sign-in-steps.png');
}
