import { type Hash, THREAD_KEY } from '@veltrane/desktop-core';
import type { RemotePicture } from '../../bridge/operations/reading.ts';
import { ImapError } from '../../sync/refusals.ts';
import { fetchImage } from '../files/remote-image.ts';
import { imageKind, safeFilename } from './file-kinds.ts';
import type { Mailbox } from './index.ts';
import { type MessageRef, storedMessage } from './reader.ts';
import { integrityOf } from './stored-body.ts';

export type { RemotePicture };

export interface AttachmentItem {
  filename: string;
  contentType: string;
  bytes: Uint8Array;
}

export async function attachment(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
  index: number,
): Promise<AttachmentItem | null> {
  const hash = storedMessage(mailbox, accountId, message)?.blob_hash;
  if (!hash) return null;
  if (integrityOf(mailbox.store, hash) !== 'ok') {
    throw new ImapError({
      code: 'CORRUPT',
      message: 'That message could not be verified, so its attachment was not opened.',
    });
  }
  const part = (await mailbox.bodies.parsed(hash)).attachments[index];
  if (!part) return null;
  const { filename, contentType, content: bytes } = part;
  return { filename: safeFilename(filename, index, contentType), contentType, bytes };
}

/** A picture that a message carries. A reply often shows one that only an older message of its conversation holds. */
export async function inlineImage(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  cid: string,
): Promise<{ dataUri: string } | null> {
  const wanted = cid.replace(/^<|>$/g, '').trim();
  if (wanted === '') return null;
  for (const hash of newestFirst(mailbox, accountId, threadId)) {
    const content = await mailbox.bodies.partNamed(hash, wanted);
    if (!content) continue;
    const type = imageKind(content);
    return type === null ? null : { dataUri: `data:${type};base64,${content.toString('base64')}` };
  }
  return null;
}

function newestFirst({ store }: Mailbox, accountId: number, threadId: string): Hash[] {
  const hashes = store
    .sql(`
      SELECT blob_hash FROM messages INDEXED BY messages_conversation
      WHERE account_id = ? AND ${THREAD_KEY} = ? AND blob_hash IS NOT NULL ORDER BY date_utc DESC`)
    .pluck()
    .all(accountId, store.presentThread({ accountId, threadId }));
  return hashes as Hash[];
}

/** Fetches one remote picture, because the person asked. The page names its place in the message, never an address. */
export async function image(
  mailbox: Mailbox,
  accountId: number,
  { index, ...message }: MessageRef & { index: number },
): Promise<RemotePicture> {
  const html = storedMessage(mailbox, accountId, message)?.html;
  if (!html) throw new Error('That message has no images.');
  const address = (await mailbox.bodies.pictures(html))[index];
  if (!address) throw new Error('That image is not part of this message.');
  const { dataUri, bytes } = await fetchImage(address);
  return { index, dataUri, bytes };
}
