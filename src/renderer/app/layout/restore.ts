import { readPref } from '../preferences.ts';
import { isSoloWindow } from '../state.ts';
import { GRIPS, paneWidthNow, sayWhereTheGripIs, setSplit } from './grips.ts';
import { setRailAsked } from './rail-width.ts';
import { drawReader } from './reading-pane.ts';

/** Brings back what was chosen for the rail, the panes and their widths. The start does not wait for it. */
export function restoreLayout(): void {
  void readPref('rail_narrow').then((narrow) => setRailAsked(narrow !== ''));
  if (!isSoloWindow()) void restoreReadingPane();
  for (const grip of GRIPS) void restoreWidth(grip);
}

async function restoreReadingPane(): Promise<void> {
  const [off, place, compact] = await Promise.all(['reader_off', 'reader_place', 'list_compact'].map(readPref));
  drawReader({ off: off !== '', place: place === 'below' ? 'below' : 'right', compact: compact !== '' });
}

async function restoreWidth(grip: HTMLElement): Promise<void> {
  const width = Number(await readPref(grip.dataset.pref ?? ''));
  if (width > 0) setSplit(grip, width);
  else sayWhereTheGripIs(paneWidthNow(grip), grip);
}
