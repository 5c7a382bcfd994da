/*
 * Measures what is drawn in the mail view: the row that is open, the buttons, and the handle that
 * sets the width of the list. The mail view is chosen first, because all three checks read
 * elements as they stand on the page. Sizes come from layout or computed style and are compared
 * with fixed limits, while the handle is moved by key events and asked what it announces.
 */
import type { CheckTools } from '../tools.ts';

/** Buttons keep their sizes, the open row is told from all others, and the list's handle says where it is. */
export async function sizes(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await checkOpenRow(t);
  await checkButtons(t);
  await checkGrip(t);
}

async function checkButtons(t: CheckTools): Promise<void> {
  const seen = await t.page(() => {
    const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
    // Hidden buttons have no height and would say nothing about size, so they are left out before
    // measuring.
    const small = all('.btn-sm:not(.btn-icon)').filter(({ offsetHeight }) => offsetHeight > 0);
    // These are not filtered by visibility, so their minimum height is read from the style, which
    // holds for hidden ones too. A minimum that is no number counts as 0 and fails.
    const primary = all('.btn:not(.btn-sm, .btn-icon)');
    return {
      small: small.length,
      tallest: Math.max(...small.map(({ offsetHeight }) => offsetHeight)),
      padding: small[0] && getComputedStyle(small[0]).paddingLeft,
      rail: all('.rail-button')
        .map(({ offsetHeight }) => offsetHeight)
        .find((height) => height > 0),
      primary: primary.length,
      lowest: Math.min(...primary.map((button) => Number.parseFloat(getComputedStyle(button).minHeight) || 0)),
    };
  });
  // The count guards the measure: with no buttons at all the largest height would be minus
  // infinity, which is under any limit.
  t.say(seen.small >= 5 && seen.tallest <= 32, 'small buttons are small', `${seen.small}, up to ${seen.tallest}px`);
  t.say(seen.padding === '12px', 'with room beside their words', seen.padding);
  t.say(seen.rail === 34, 'those of the rail have their height', `${seen.rail}px`);
  // Here too the count matters, as the smallest of nothing is infinity and would pass.
  t.say(seen.primary > 0 && seen.lowest >= 44, 'the others can be hit with a finger', `from ${seen.lowest}px`);
}

async function checkOpenRow(t: CheckTools): Promise<void> {
  // Opens a message so that there is an open row to compare, and lets the page settle before its
  // style is read.
  await t.open('Invoice 8841');
  await t.settled();
  const seen = await t.page(({ $ }) => {
    const rows = [...$('list').querySelectorAll<HTMLElement>('.msg')];
    const open = rows.filter((row) => row.classList.contains('open'));
    // Any row that is not open will do as the plain one to compare with.
    const other = rows.find((row) => !open.includes(row));
    // Its colour changes over a moment.
    for (const change of $('list').getAnimations({ subtree: true })) change.finish();
    const looks = [open[0], other].map((row) => row && getComputedStyle(row));
    return {
      open: open.length,
      current: open[0]?.ariaCurrent,
      isTinted: looks[0]?.backgroundColor !== looks[1]?.backgroundColor,
      isBarred: looks[0]?.boxShadow.includes('inset') === true,
    };
  });
  t.say(seen.open === 1 && seen.current === 'true', 'one row is the open one, for screen readers too', seen.open);
  t.say(seen.isTinted && seen.isBarred, 'it shows by more than its colour');
}

async function checkGrip(t: CheckTools): Promise<void> {
  const seen = await t.page(async ({ $ }) => {
    const grip = $('list-grip');
    // Read afresh at each call, so that the values before, after and back are three separate
    // moments.
    const read = () => ({
      now: Number(grip.ariaValueNow),
      least: Number(grip.ariaValueMin),
      most: Number(grip.ariaValueMax),
      words: grip.ariaValueText ?? '',
    });
    // Sent straight to the handle, so the check does not depend on where the focus is.
    const press = (key: string): unknown => grip.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    const before = read();
    press('ArrowRight');
    const after = read();
    press('Home');
    // It is told with the next frame, when the usual width holds again.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    return { before, after, back: read() };
  });
  const { before, after, back } = seen;
  t.say(before.now > 0 && before.least > 0 && before.most > before.least, 'the handle tells where it is', before.now);
  t.say(after.now > before.now && /pixels wide$/.test(after.words), 'and where a key has moved it', after.words);
  // Home goes to the usual width, so this holds only if the handle stood there when the check
  // began.
  t.say(back.now === before.now, 'Home puts it back, and says so', back.now);
}
