import { $ } from '../../kit/elements.ts';
import { clampListWidth, cssPx } from '../../kit/grips.ts';
import { savePref } from '../../kit/preferences.ts';

/** A window this wide or narrower leaves no room for the words of the rail. */
const RAIL_COLLAPSE_AT = cssPx('--mail-rail-collapse-at', 900);

/** The person's own choice. It outlives a window too small for anything else. */
let railAsked = false;

const isForced = (): boolean => innerWidth <= RAIL_COLLAPSE_AT;

export function drawRail(): void {
  const forced = isForced();
  const narrow = forced || railAsked;
  document.body.classList.toggle('rail-narrow', narrow);
  const button = $('rail-narrow', HTMLButtonElement);
  const label = narrow ? 'Widen the sidebar' : 'Narrow the sidebar';
  button.ariaPressed = String(narrow);
  button.disabled = forced;
  button.ariaLabel = label;
  button.title = forced ? 'The sidebar is narrow because the window is small' : `${label} (Ctrl+\\)`;
}

export function setRailAsked(asked: boolean): void {
  railAsked = asked;
  drawRail();
}

function toggleRail(): void {
  setRailAsked(!railAsked);
  savePref('rail_narrow', railAsked ? '1' : '');
  clampListWidth();
}

$('rail-narrow').addEventListener('click', toggleRail);
document.addEventListener('keydown', (event) => {
  if (!event.ctrlKey || event.key !== '\\' || isForced()) return;
  event.preventDefault();
  toggleRail();
});
// The rail first: the room for the list depends on it.
addEventListener('resize', () => {
  drawRail();
  clampListWidth();
});
