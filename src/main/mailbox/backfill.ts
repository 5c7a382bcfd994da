import { readAside } from '../../sync/readers.ts';
import { messageOf } from '../log.ts';
import type { Mailbox } from './index.ts';

const SLICE = 25;
/** Between two slices, so that thousands of messages do not hold up every window. */
const PAUSE_MS = 40;

/** Judges stored messages from before the fetch recorded whether a file came with them. One run at a time. */
export function checkAttachmentsSoon(mailbox: Mailbox): void {
  if (!mailbox.attachmentCheck) next(mailbox, 0);
}

function next(mailbox: Mailbox, afterMs: number): void {
  mailbox.attachmentCheck = setTimeout(async () => {
    try {
      const judged = await judgeSlice(mailbox);
      if (judged > 0) return next(mailbox, PAUSE_MS);
    } catch (failure) {
      mailbox.log(`the attachment check stopped: ${messageOf(failure)}`);
    }
    mailbox.attachmentCheck = null;
  }, afterMs).unref();
}

async function judgeSlice({ store }: Mailbox): Promise<number> {
  const messages = store.attachmentsUnknown({ limit: SLICE });
  for (const { blobHash, ...key } of messages) {
    const raw = store.getBlob(blobHash);
    // What cannot be read has no file to offer; without an answer it would be asked about for ever.
    const body = raw && (await readAside(raw));
    store.setHasAttachment(key, body?.hasAttachment ?? false);
  }
  return messages.length;
}
