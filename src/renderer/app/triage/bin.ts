import { call } from '../call.ts';
import { $, onPress } from '../elements.ts';
import { wentWrong } from '../failure.ts';
import { inBin } from '../list/arrangement.ts';
import { refreshList } from '../list/refresh.ts';
import { said } from '../notices.ts';
import { folderLabel } from '../rail/folder-names.ts';
import { accountId, folder } from '../state.ts';
import { SecondPress } from './second-press.ts';

/** It is armed for one folder of one mailbox. */
const binArmed = new SecondPress(() => paintBinLine());

const binOnScreen = (): string => `${accountId}/${folder}`;

/** The button that empties Trash or Junk, while one of them is on screen. */
export function paintBinLine(): void {
  const shown = inBin();
  $('bin-line').hidden = !shown;
  if (binArmed.armedFor !== null && !(shown && binArmed.armedFor === binOnScreen())) {
    binArmed.disarm();
    return;
  }
  const label = folderLabel(folder ?? '');
  $('bin-empty').textContent = binArmed.armedFor
    ? `Delete everything in ${label} for good — press again`
    : `Empty ${label}`;
}

/** Nothing deleted here comes back. */
export async function emptyBin(name: string): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const button = $('bin-empty', HTMLButtonElement);
  const label = folderLabel(name);
  button.disabled = true;
  try {
    const { deleted } = await call(vtr.emptyFolder(mailbox, name));
    said(`${label} emptied — ${deleted} deleted for good.`);
  } catch (failure) {
    wentWrong(`Could not empty ${label}.`, failure);
  }
  button.disabled = false;
  await refreshList().catch(() => {});
}

onPress($('bin-empty'), () => {
  if (inBin() && folder !== null && binArmed.press(binOnScreen())) void emptyBin(folder);
});
