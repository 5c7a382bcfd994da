import { $, dress } from '../../kit/elements.ts';
import { folderLabel } from '../../kit/folder-names.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { inBin } from '../on-screen.ts';
import { accountId, folder } from '../state.ts';

/** It is armed for one folder of one mailbox. */
export const binArmed = new SecondPress(() => paintBinLine());

export const binOnScreen = (): string => `${accountId}/${folder}`;

/** The button that empties Trash or Junk, while one of them is on screen. */
export function paintBinLine(): void {
  const shown = inBin();
  $('bin-line').hidden = !shown;
  if (binArmed.armedFor !== null && !(shown && binArmed.armedFor === binOnScreen())) {
    binArmed.disarm();
    return;
  }
  const label = folderLabel(folder ?? '');
  const again = `Delete everything in ${label} for good — press again`;
  dress($('bin-empty'), { textContent: binArmed.armedFor ? again : `Empty ${label}` });
}
