import { call } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { folderLabel } from '../../kit/folder-names.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { inBin } from '../on-screen.ts';
import { binArmed, binOnScreen } from '../rail/bin-line.ts';
import { accountId, folder } from '../state.ts';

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
