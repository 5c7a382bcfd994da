import { topCard } from './cards.ts';
import { canHoldFocus, firstTabStop, tabStops } from './tab-stops.ts';

// Whoever works by keyboard goes on where they were. A control that is pressed often goes away with what it did, and the
// browser would then begin at the top of the page.

/** Beyond these nothing is near any more. */
const PLACES = '[data-home], .cover, .spine > *, body';

/** What held the keyboard last in each pane that is a home. */
const heldLast = new WeakMap<Element, HTMLElement>();

/** The pane of the view on screen that has the keyboard when nothing else does. */
const homePane = (): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>('[data-home]')].find(canHoldFocus);

/** Where the keyboard lands in a pane, its rows before the buttons between them: on a bare container the arrow keys do nothing. */
export function landingIn(pane: HTMLElement): HTMLElement {
  const stops = tabStops(pane).filter((stop) => stop !== pane && stop.tagName !== 'SUMMARY');
  return (
    stops.find(({ ariaSelected }) => ariaSelected === 'true') ??
    stops.find(({ ariaCurrent }) => ariaCurrent === 'true') ??
    stops.find((stop) => stop.hasAttribute('tabindex')) ??
    stops[0] ??
    pane
  );
}

/** Puts the keyboard where the person's work is: into the topmost card, else where it was last in the view's main pane. */
export function focusHome(): void {
  const pane = topCard() ?? homePane();
  if (!pane) return;
  const last = heldLast.get(pane);
  const landing = last && pane.contains(last) && canHoldFocus(last) ? last : landingIn(pane);
  landing.focus({ preventScroll: true });
}

/** What stands around a control, from the nearest: behind it, before it, then around its surroundings. */
function surroundings(control: Element): Element[] {
  const around: Element[] = [];
  for (let inner = control; !inner.matches(PLACES) && inner.parentElement; inner = inner.parentElement) {
    if (inner.parentElement === document.body) break;
    const siblings = [...inner.parentElement.children];
    const place = siblings.indexOf(inner);
    around.push(...siblings.slice(place + 1), ...siblings.slice(0, place).reverse());
  }
  return around;
}

function goOnNearby(around: Element[]): void {
  for (const element of around) {
    if (element.matches('[data-home]')) break;
    const stop = element.isConnected && firstTabStop(element);
    // A "Why?" between the lines is nobody's work.
    if (!stop || stop.tagName === 'SUMMARY') continue;
    stop.focus({ preventScroll: true });
    return;
  }
  focusHome();
}

/** A button that is locked while it works gets the keyboard back, unless the person has gone on meanwhile. */
function waitFor(control: HTMLElement, around: Element[]): void {
  const holder = control.parentElement?.closest<HTMLElement>('[tabindex="-1"]');
  holder?.focus({ preventScroll: true });
  const held = document.activeElement;
  const watch = new MutationObserver(() => {
    const isLocked = control.checkVisibility() && !canHoldFocus(control);
    if (isLocked && document.activeElement === held) return;
    watch.disconnect();
    if (document.activeElement !== held) return;
    if (canHoldFocus(control)) control.focus({ preventScroll: true });
    else goOnNearby(around);
  });
  watch.observe(document.body, { subtree: true, childList: true, attributeFilter: ['hidden', 'disabled', 'inert'] });
}

addEventListener('focusin', ({ target }) => {
  const home = target instanceof HTMLElement && target.closest('[data-home]');
  if (home && home !== target) heldLast.set(home, target);
});

addEventListener('focusout', ({ target, relatedTarget }) => {
  if (relatedTarget || !(target instanceof HTMLElement)) return;
  // It may be on its way out: now it still has its place.
  const around = surroundings(target);
  const wasTakenAway = !canHoldFocus(target);
  // Whoever took it away can put the keyboard somewhere of their own first.
  setTimeout(() => {
    if (document.activeElement !== document.body) return;
    if (canHoldFocus(target)) {
      // A button can be locked for less than a moment. Else the person pressed beside everything, or went to another window.
      if (wasTakenAway) target.focus({ preventScroll: true });
    } else if (target.checkVisibility()) waitFor(target, around);
    else goOnNearby(around);
  });
});
