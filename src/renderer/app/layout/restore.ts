import { GRIPS, paneWidthNow, prefOf, sayWhereTheGripIs, setSplit } from '../../kit/grips.ts';
import { readPref } from '../../kit/preferences.ts';
import { isSoloWindow } from '../state.ts';
import { setRailAsked } from './rail-width.ts';
import { drawReader } from './reading-pane.ts';

/** Brings back what was chosen for the rail, the panes and their widths. The start does not wait for it. */
export function restoreLayout(): void {
  void readPref('rail_narrow').then((narrow) => setRailAsked(narrow !== ''));
  if (!isSoloWindow()) void restoreReadingPane();
  for (const grip of GRIPS) void restoreWidth(grip);
}

async function restoreReadingPane(): Promise<void> {
  const [off, place, compact] = await Promise.all([
    readPref('reader_off'),
    readPref('reader_place'),
    readPref('list_compact'),
  ]);
  drawReader({ off: off !== '', place: place === 'below' ? 'below' : 'right', compact: compact !== '' });
}

async function restoreWidth(grip: HTMLElement): Promise<void> {
  const width = Number(await readPref(prefOf(grip)));
  if (width > 0) setSplit(grip, width);
  else sayWhereTheGripIs(paneWidthNow(grip), grip);
}
