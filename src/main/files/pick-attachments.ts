import type { AttachmentChip } from '../../bridge/operations/drafts.ts';
import { askForFiles } from '../windows/file-dialogs.ts';
import { adopt } from './attach.ts';

export async function pickAttachments(): Promise<AttachmentChip[]> {
  const { canceled, filePaths } = await askForFiles({
    title: 'Attach files',
    buttonLabel: 'Attach',
    properties: ['openFile', 'multiSelections', 'dontAddToRecent'],
  });
  return canceled ? [] : adopt(filePaths);
}
