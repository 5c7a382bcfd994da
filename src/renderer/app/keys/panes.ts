import { topCard } from '../../kit/cards.ts';
import { $ } from '../../kit/elements.ts';
import { focusHome, landingIn } from '../../kit/focus.ts';
import { canHoldFocus, tabStops } from '../../kit/tab-stops.ts';
import { undoable } from '../undo.ts';

/** In reading order, which is not the order of the markup when the reader lies below. */
const PANES = ['folder-list', 'list', 'reader'];

const isDrawn = (element: HTMLElement): boolean => element.offsetHeight > 0;

/** Moves the keyboard to the next pane, or with -1 to the one before. */
export function stepPane(by: 1 | -1): void {
  const panes = PANES.map((id) => $(id)).filter(isDrawn);
  const here = panes.findIndex((pane) => pane.contains(document.activeElement));
  const pane = here === -1 ? panes[0] : panes.at((here + by) % panes.length);
  if (!pane) return;
  landingIn(pane).focus();
}

/** What the undo bar offered when Tab last led there, and from where. */
let visited: { offer: unknown; from: Element | null } | null = null;

/**
 * The undo bar stands behind everything on the page and goes soon, so Tab leads there first, once for each thing that it
 * offers. From there it goes on where it was.
 */
function tabToUndo(event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.defaultPrevented || topCard()) return;
  const at = document.activeElement;
  if ($('undo').contains(at)) {
    const from = visited?.from;
    if (from instanceof HTMLElement && from !== document.body && canHoldFocus(from)) from.focus();
    else focusHome();
    // Forward, the browser takes the next step from there.
    if (event.shiftKey) event.preventDefault();
  } else if (!event.shiftKey && isDrawn($('undo')) && visited?.offer !== undoable) {
    event.preventDefault();
    visited = { offer: undoable, from: at };
    $('undo-btn').focus();
  }
}

addEventListener('keydown', tabToUndo);

/** Moves along the lists and folders of the rail. False when the keyboard is on none of them. */
export function stepRail(by: 1 | -1): boolean {
  const entries = tabStops($('folder-list')).filter((stop) => stop.matches('.rail-item'));
  const here = entries.findIndex((entry) => entry.matches(':focus'));
  if (here !== -1) entries[here + by]?.focus();
  return here !== -1;
}
