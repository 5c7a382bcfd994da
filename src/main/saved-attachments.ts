import { writeFileSync } from 'node:fs';
import { join, parse, win32 } from 'node:path';
import { askForFiles } from './file-dialogs.ts';
import type { AttachmentsSaved } from './ipc/operations/files.ts';
import type { MessageRef } from './ipc/operations/shapes.ts';

interface AttachmentSource {
  open(accountId: number, message: MessageRef): Promise<{ attachments: { index: number }[] } | null>;
  attachment(
    accountId: number,
    message: MessageRef,
    index: number,
  ): Promise<{ filename: string; bytes: Uint8Array } | null>;
}

/** Saves every attachment of a message into one folder that the person picks. No file is ever replaced. */
export async function saveAllAttachments(
  mailbox: AttachmentSource,
  accountId: number,
  message: MessageRef,
): Promise<AttachmentsSaved> {
  const attachments = (await mailbox.open(accountId, message))?.attachments ?? [];
  if (attachments.length === 0) return { saved: 0, reason: 'There is nothing attached to this message.' };
  const { canceled, filePaths } = await askForFiles({
    title: 'Save all attachments into…',
    buttonLabel: 'Save here',
    properties: ['openDirectory', 'createDirectory'],
  });
  const [into] = filePaths;
  if (canceled || !into) return { saved: 0, cancelled: true };

  let saved = 0;
  for (const { index } of attachments) {
    const file = await mailbox.attachment(accountId, message, index);
    if (!file) continue;
    writeBeside(into, win32.basename(file.filename), file.bytes);
    saved++;
  }
  return { saved, into };
}

/** "scan.pdf", else "scan (2).pdf", and so on. */
function writeBeside(folder: string, filename: string, bytes: Uint8Array): void {
  const { name, ext } = parse(filename);
  for (let number = 1; ; number++) {
    try {
      // "wx" fails for a name that is taken, so nobody can take it in between.
      writeFileSync(join(folder, number === 1 ? filename : `${name} (${number})${ext}`), bytes, { flag: 'wx' });
      return;
    } catch (failure) {
      if (!(failure instanceof Error && 'code' in failure && failure.code === 'EEXIST')) throw failure;
    }
  }
}
