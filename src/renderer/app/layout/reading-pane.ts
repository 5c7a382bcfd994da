import { $ } from '../../kit/elements.ts';
import { clampListWidth } from '../../kit/grips.ts';
import { savePref } from '../../kit/preferences.ts';
import { isSoloWindow } from '../state.ts';

interface ReadingPane {
  /** Put away. Where it sits is remembered meanwhile. */
  off: boolean;
  place: 'right' | 'below';
  /** Rows without their preview line. */
  compact: boolean;
}

let readingPane: ReadingPane = { off: false, place: 'right', compact: false };

const asPref = (on: boolean): string => (on ? '1' : '');

/** A one-message window has no other pane, so there none of this applies. */
export function drawReader(changed: Partial<ReadingPane> = {}): void {
  if (isSoloWindow()) return;
  readingPane = { ...readingPane, ...changed };
  const { off, place, compact } = readingPane;
  document.body.classList.toggle('reader-off', off);
  document.body.classList.toggle('reader-below', place === 'below');
  document.body.classList.toggle('list-compact', compact);
  $('reader-place', HTMLSelectElement).value = off ? 'off' : place;
  $('list-compact', HTMLInputElement).checked = compact;
  const label = off ? 'Show the reading pane' : 'Hide the reading pane';
  const button = $('reader-toggle');
  button.ariaPressed = String(off);
  button.ariaLabel = label;
  button.title = `${label} (F8)`;
}

export function toggleReader(): void {
  if (isSoloWindow()) return;
  drawReader({ off: !readingPane.off });
  savePref('reader_off', asPref(readingPane.off));
  clampListWidth();
}

function choosePlace(chosen: string): void {
  if (chosen !== 'right' && chosen !== 'below' && chosen !== 'off') return;
  drawReader(chosen === 'off' ? { off: true } : { off: false, place: chosen });
  savePref('reader_off', asPref(readingPane.off));
  savePref('reader_place', readingPane.place);
  clampListWidth();
}

$('reader-toggle').addEventListener('click', toggleReader);
$('reader-toggle').hidden = isSoloWindow();
$('reader-place').addEventListener('change', () => choosePlace($('reader-place', HTMLSelectElement).value));
$('list-compact').addEventListener('change', () => {
  drawReader({ compact: $('list-compact', HTMLInputElement).checked });
  savePref('list_compact', asPref(readingPane.compact));
});
