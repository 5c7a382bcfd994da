import type { Hash, MessageKey } from '@veltrane/desktop-core';
import { delivered } from '../../sync/engine.ts';
import { normalise } from '../../sync/normalise.ts';
import { messageOf } from '../log.ts';
import type { Mailbox } from './index.ts';

const SLICE = 25;
/** Between two slices, so that thousands of messages do not hold up every window. */
const PAUSE_MS = 40;

/**
 * Reads stored messages anew from their bytes: those of which nobody has said yet whether a file came with them, because
 * they are from before the fetch recorded it, or were misread. One run at a time.
 */
export function checkAttachmentsSoon(mailbox: Mailbox): void {
  if (!mailbox.attachmentCheck) next(mailbox, 0);
}

function next(mailbox: Mailbox, afterMs: number): void {
  mailbox.attachmentCheck = setTimeout(async () => {
    try {
      const messages = mailbox.store.attachmentsUnknown({ limit: SLICE });
      for (const message of messages) await readAnew(mailbox, message);
      if (messages.length > 0) return next(mailbox, PAUSE_MS);
    } catch (failure) {
      mailbox.log(`the attachment check stopped: ${messageOf(failure)}`);
    }
    mailbox.attachmentCheck = null;
  }, afterMs).unref();
}

async function readAnew({ store }: Mailbox, { blobHash, ...key }: MessageKey & { blobHash: Hash }): Promise<void> {
  const { accountId, folder, uidvalidity, uid } = key;
  const source = store.getBlob(blobHash);
  const read = source && (await normalise({ uid, source }));
  if (read && read.hasAttachment !== null) {
    // What only the server knows stays as it is.
    const message = { ...delivered(read), flags: null, dateUtc: null };
    const delivery = { accountId, folder, uidvalidity, messages: [message], heldBefore: [uid] };
    await store.deliver({ ...delivery, oldBelow: 0, completes: null, reread: true });
  }
  // What cannot be read has no file to offer; without an answer it would be asked about for ever.
  store.setHasAttachment(key, read?.hasAttachment ?? false);
}
