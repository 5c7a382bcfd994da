import { $ } from '../../kit/elements.ts';
import { landingIn } from '../../kit/focus.ts';
import { tabStops } from '../../kit/tab-stops.ts';
import { undoable } from '../undo.ts';

/** In reading order, which is not the order of the markup when the reader lies below. */
const PANES = ['folder-list', 'list', 'reader'];

const isDrawn = (element: HTMLElement): boolean => element.offsetHeight > 0;

/** What the undo bar offered when the keyboard was last taken there, and the pane it came from. */
let visited: { offer: unknown; from: HTMLElement | undefined } | null = null;

/** Moves the keyboard to the next pane, or with -1 to the one before. The undo bar comes first, once: it goes soon. */
export function stepPane(by: 1 | -1): void {
  const panes = PANES.map((id) => $(id)).filter(isDrawn);
  const at = document.activeElement;
  const current = panes.find((pane) => pane.contains(at));
  if (isDrawn($('undo')) && visited?.offer !== undoable) {
    visited = { offer: undoable, from: current };
    $('undo-btn').focus();
    return;
  }
  const from = $('undo').contains(at) ? visited?.from : current;
  const here = from ? panes.indexOf(from) : -1;
  const pane = here === -1 ? panes[0] : panes.at((here + by) % panes.length);
  if (!pane) return;
  landingIn(pane).focus();
}

/** Moves along the lists and folders of the rail. False when the keyboard is on none of them. */
export function stepRail(by: 1 | -1): boolean {
  const entries = tabStops($('folder-list')).filter((stop) => stop.matches('.rail-item'));
  const here = entries.findIndex((entry) => entry.matches(':focus'));
  if (here !== -1) entries[here + by]?.focus();
  return here !== -1;
}
