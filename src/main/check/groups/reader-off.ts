/*
 * Puts the reading pane away and brings it back, measuring the same things before, during and
 * after, so that the last look can be compared with the first. It then goes to the calendar, where
 * the handle of the day pane is worked by keyboard, and two copy commands are tried on an event
 * that is visible and on one that does not exist. The mail view is shown again at the end.
 */
import type { CheckTools } from '../tools.ts';

/** Without the reading pane the list has the window, and the calendar's handle works the other way round. */
export async function readerOff(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  // Edge is the gap between the list and the right side of the window, and side the shorter side
  // of the button, so a button that is wide but flat still fails the 20px.
  const look = () =>
    t.page(({ $ }) => ({
      widths: [$('list').offsetWidth, $('reader').offsetWidth],
      grip: $('list-grip').offsetWidth,
      edge: innerWidth - $('list').getBoundingClientRect().right,
      side: Math.min($('reader-toggle').offsetWidth, $('reader-toggle').offsetHeight),
      label: $('reader-toggle').ariaLabel ?? '',
      pressed: $('reader-toggle').ariaPressed,
    }));
  const before = await look();
  await t.press('#reader-toggle');
  const off = await look();
  t.say(off.widths[1] === 0 && off.grip === 0, 'the reading pane can be put away, and its handle with it');
  t.say(Math.abs(off.edge) <= 2, 'the list reaches the edge of the window', `${off.widths[0]}px`);
  t.say(off.pressed === 'true' && off.label === 'Show the reading pane', 'the way back says what it does', off.label);
  t.say(before.side >= 20 && off.side >= 20, 'and can be hit, there and back', `${off.side}px`);
  await t.photograph('reader-off.png');
  await t.press('#reader-toggle');
  const back = await look();
  // Both widths must come back to the pixel, so a width lost while the pane was away shows here.
  t.say(back.widths.join() === before.widths.join(), 'and gives both their widths back', back.widths.join(', '));
  await checkCalendar(t);
}

async function checkCalendar(t: CheckTools): Promise<void> {
  await t.press('[data-view="calendar"]');
  await t.until(({ $ }) => $('cal-grid').querySelector('.cal-chip'));
  // The pane lies to the right of its handle, so ArrowLeft has to widen it. The new width is read
  // before Home is sent, and that key has no part in the result.
  const seen = await t.page(async ({ $ }) => {
    const grip = $('cal-grip');
    const width = () => grip.parentElement?.offsetWidth ?? 0;
    const before = width();
    grip.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft', bubbles: true }));
    const after = { width: width(), words: grip.ariaValueText ?? '' };
    grip.dispatchEvent(new KeyboardEvent('keydown', { key: 'Home', bubbles: true }));
    // Climbs from the box to the root and stops at the first one that can scroll vertically.
    // Running out of parents gives false, which is what a fixed handle needs.
    const scrolls = (box: Element | null): boolean =>
      box !== null && (/auto|scroll/.test(getComputedStyle(box).overflowY) || scrolls(box.parentElement));
    // Chips may exist without being visible, so the first visible one supplies the id for the copy
    // command below.
    const chips = [...document.querySelectorAll<HTMLElement>('[data-event-id]')];
    const isFixed = !scrolls(grip.parentElement) && grip.ariaOrientation === 'vertical';
    const bounds = [Number(grip.ariaValueMin), Number(grip.ariaValueMax)] as const;
    return {
      before,
      after,
      bounds,
      isFixed,
      event: chips.find((chip) => chip.checkVisibility())?.dataset.eventId ?? '',
    };
  });
  t.say(seen.after.width > seen.before, 'the day beside the calendar is made wider to the left');
  t.say(seen.isFixed, 'its handle does not scroll away with the events');
  t.say(/^Day pane \d+ pixels wide$/.test(seen.after.words), 'its width is read out', seen.after.words);
  const [least, most] = seen.bounds;
  t.say(least > 0 && most > least, 'and how narrow and wide it can be', seen.bounds.join(' to '));

  const copied = await t.copied('event:copy-when', { kind: 'event', id: seen.event });
  // There must be a digit, but no machine form: "T09:30" inside a timestamp would fail.
  t.say(/\d/.test(copied) && !/T\d\d:\d\d/.test(copied), 'when an event is, is copied in words', copied);
  const nothing = await t.copied('event:copy-title', { kind: 'event', id: 'no-such-event' });
  t.say(nothing === '', '⛔ what is no longer on screen copies nothing', nothing);
  await t.press('[data-view="mail"]');
}
