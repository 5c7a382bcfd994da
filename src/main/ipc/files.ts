import type { FileOperations } from '../../bridge/operations/files.ts';
import { suggestName } from '../files/archive.ts';
import { asWords } from '../files/attached-mail.ts';
import * as preview from '../files/preview.ts';
import { NOT_HERE, saveAllAttachments, saveAttachment } from '../files/saved-attachments.ts';
import { built, frame } from '../frame.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import type { HandlersOf } from './handlers.ts';

export const fileHandlers: HandlersOf<FileOperations> = {
  saveAttachment: (accountId, message, index) => saveAttachment(built('mailbox'), accountId, message, index),
  saveAllAttachments: (accountId, message) => saveAllAttachments(built('mailbox'), accountId, message),
  async previewAttachment(accountId, message, index, asker) {
    const attachment = await built('mailbox').attachment(accountId, message, index);
    if (!attachment) return { kind: 'none', reason: NOT_HERE };
    const answer = { ...preview.inline(await asWords(attachment)), size: attachment.bytes.length };
    if (answer.kind !== 'pdf') return answer;
    // It is hidden and closed with its parent.
    const asking = [...frame.messageWindows].find(({ webContents }) => webContents === asker);
    preview.openPdf(attachment, { parent: asking ?? frame.mainWindow });
    return { ...answer, opened: true };
  },

  async exportMessage(accountId, { subject, ...message }) {
    const path = await askWhereToSave({
      title: 'Save this message',
      defaultPath: suggestName(subject || 'message', 'eml'),
      filters: [{ name: 'Mail message', extensions: ['eml'] }],
    });
    if (!path) return { saved: false, cancelled: true };
    return { saved: true, ...(await built('mailbox').exportMessage(accountId, message, path)) };
  },
  async exportFolder(accountId, folder) {
    const path = await askWhereToSave({
      title: `Export ${folder}`,
      defaultPath: suggestName(folder, 'mbox'),
      filters: [{ name: 'Mail archive', extensions: ['mbox'] }],
    });
    if (!path) return { saved: false, cancelled: true };
    return { saved: true, ...(await built('mailbox').exportFolder(accountId, folder, path)) };
  },
  async importMail(accountId, folder) {
    const [file] = await askForFiles({
      title: 'Import mail from a file',
      buttonLabel: 'Import',
      filters: [{ name: 'Saved mail', extensions: ['mbox', 'eml', 'txt'] }],
      properties: ['openFile', 'dontAddToRecent'],
    });
    if (!file) return { imported: 0, cancelled: true };
    return built('mailbox').importFile(accountId, folder, file);
  },
};
