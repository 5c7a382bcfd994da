import { writeFileSync } from 'node:fs';
import { win32 } from 'node:path';
import { suggestName } from '../archive.ts';
import { askForFiles, askWhereToSave } from '../file-dialogs.ts';
import { built, frame } from '../frame.ts';
import { openExternally } from '../open-externally.ts';
import * as preview from '../preview.ts';
import { printConversation } from '../printpreview/conversation.ts';
import { saveAllAttachments } from '../saved-attachments.ts';
import { services } from '../services.ts';
import { createMessageWindow } from '../window.ts';
import type { HandlersOf } from './handlers.ts';
import type { FileOperations } from './operations/files.ts';

const NOT_HERE = 'That attachment is not on this computer.';
const LONGEST_TITLE = 120;

export const fileHandlers: HandlersOf<FileOperations> = {
  async saveAttachment(accountId, message, index) {
    const attachment = await built('mailbox').attachment(accountId, message, index);
    if (!attachment) return { saved: false, reason: NOT_HERE };
    const path = await askWhereToSave({
      title: 'Save attachment',
      defaultPath: win32.basename(attachment.filename),
    });
    if (!path) return { saved: false, cancelled: true };
    writeFileSync(path, attachment.bytes);
    return { saved: true, path };
  },
  saveAllAttachments: (accountId, message) => saveAllAttachments(built('mailbox'), accountId, message),
  async previewAttachment(accountId, message, index) {
    const attachment = await built('mailbox').attachment(accountId, message, index);
    if (!attachment) return { kind: 'none', reason: NOT_HERE };
    const answer = preview.inline(attachment);
    if (answer.kind !== 'pdf') return answer;
    preview.openPdf(attachment, { parent: frame.mainWindow });
    return { ...answer, opened: true };
  },

  async exportMessage(accountId, { subject, ...message }) {
    const path = await askWhereToSave({
      title: 'Save this message',
      defaultPath: suggestName(subject || 'message', 'eml'),
      filters: [{ name: 'Mail message', extensions: ['eml'] }],
    });
    if (!path) return { saved: false, cancelled: true };
    return { saved: true, ...built('mailbox').exportMessage(accountId, message, path) };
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
    const { canceled, filePaths } = await askForFiles({
      title: 'Import mail from a file',
      buttonLabel: 'Import',
      filters: [{ name: 'Saved mail', extensions: ['mbox', 'eml', 'txt'] }],
      properties: ['openFile', 'dontAddToRecent'],
    });
    const [file] = filePaths;
    if (canceled || !file) return { imported: 0, cancelled: true };
    return built('mailbox').importFile(accountId, folder, file);
  },

  openMessageWindow(accountId, threadId, title) {
    const window = createMessageWindow({ accountId, threadId, title: (title || 'Message').slice(0, LONGEST_TITLE) });
    frame.messageWindows.add(window);
    window.on('closed', () => frame.messageWindows.delete(window));
    // Spelling, editing, links and copying work in it. No item acts on a message.
    services.installContextMenu(window, {
      hint: () => (frame.lastContextHint.kind === 'link' ? frame.lastContextHint : null),
      openExternal: openExternally,
    });
    return { opened: true };
  },
  printMessage: printConversation,
};
