import { $ } from '../../kit/elements.ts';

/** In reading order, which is not the order of the markup when the reader lies below. */
const PANES = ['folder-list', 'list', 'reader'];

const USABLE = '[tabindex="0"], a, button:not([disabled]), input:not([disabled])';

const isDrawn = (element: HTMLElement): boolean => element.offsetHeight > 0;

/** Moves the keyboard to the next pane, or with -1 to the one before. */
export function stepPane(by: 1 | -1): void {
  const panes = PANES.map((id) => $(id)).filter(isDrawn);
  const here = panes.findIndex((pane) => pane.contains(document.activeElement));
  const pane = here === -1 ? panes[0] : panes.at((here + by) % panes.length);
  if (!pane) return;
  const inside = [...pane.querySelectorAll<HTMLElement>(USABLE)].find(isDrawn);
  // On a bare container the arrow keys would do nothing.
  const landing = pane.querySelector<HTMLElement>('.msg.open') ?? inside ?? pane;
  if (landing.tabIndex < 0) landing.tabIndex = -1;
  landing.focus();
}
