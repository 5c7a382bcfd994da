import type { Imported } from '../../bridge/operations/files.ts';
import * as archive from '../files/archive.ts';
import { messageOf } from '../log.ts';
import { withImap } from './connect.ts';
import type { Mailbox } from './index.ts';

export interface ImportOptions {
  onProgress?: (progress: { done: number; total: number }) => void;
}

export type { Imported };

/** Through the server, never straight into the store: the messages come back as ordinary mail with the next fetch. */
export async function importFile(
  mailbox: Mailbox,
  accountId: number,
  folder: string,
  file: string,
  { onProgress }: ImportOptions,
): Promise<Imported> {
  const messages = archive.read(file);
  const total = messages.length;
  if (total === 0) return { imported: 0, failed: 0, total };
  const refusals: string[] = [];
  await withImap(mailbox, accountId, async (client) => {
    for (const [index, { raw }] of messages.entries()) {
      try {
        await client.appendMessage(folder, Buffer.from(raw, 'latin1'));
      } catch (failure) {
        refusals.push(messageOf(failure));
      }
      onProgress?.({ done: index + 1, total });
    }
  });
  const failed = refusals.length;
  return { imported: total - failed, failed, total, folder, reason: refusals[0] ?? null };
}
