import { win32 } from 'node:path';
import type { AttachmentSaved, AttachmentsSaved } from '../../bridge/operations/files.ts';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import { writeBeside, writeWhole } from './write-whole.ts';

export const NOT_HERE = 'That attachment is not on this computer.';

interface AttachmentSource {
  open(accountId: number, message: MessageRef): Promise<{ attachments: { index: number }[] } | null>;
  attachment(
    accountId: number,
    message: MessageRef,
    index: number,
  ): Promise<{ filename: string; bytes: Uint8Array } | null>;
}

/** Saves one attachment where the person says. */
export async function saveAttachment(
  mailbox: Pick<AttachmentSource, 'attachment'>,
  accountId: number,
  message: MessageRef,
  index: number,
): Promise<AttachmentSaved> {
  const attachment = await mailbox.attachment(accountId, message, index);
  if (!attachment) return { saved: false, reason: NOT_HERE };
  const path = await askWhereToSave({ title: 'Save attachment', defaultPath: win32.basename(attachment.filename) });
  if (!path) return { saved: false, cancelled: true };
  await writeWhole(path, attachment.bytes, { downloaded: true });
  return { saved: true, path };
}

/** Saves every attachment of a message into one folder that the person picks. No file is ever replaced. */
export async function saveAllAttachments(
  mailbox: AttachmentSource,
  accountId: number,
  message: MessageRef,
): Promise<AttachmentsSaved> {
  const attachments = (await mailbox.open(accountId, message))?.attachments ?? [];
  if (attachments.length === 0) return { saved: 0, reason: 'There is nothing attached to this message.' };
  const [into] = await askForFiles({
    title: 'Save all attachments into…',
    buttonLabel: 'Save here',
    properties: ['openDirectory', 'createDirectory'],
  });
  if (!into) return { saved: 0, cancelled: true };

  let saved = 0;
  for (const { index } of attachments) {
    const file = await mailbox.attachment(accountId, message, index);
    if (!file) continue;
    await writeBeside(into, win32.basename(file.filename), file.bytes, { downloaded: true });
    saved++;
  }
  return { saved, into };
}
