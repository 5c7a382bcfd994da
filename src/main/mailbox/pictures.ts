import type { Mailbox } from './index.ts';
import type { MessageRef } from './reader.ts';

export interface AttachmentItem {
  filename: string;
  contentType: string;
  bytes: Uint8Array;
}

export interface RemotePicture {
  index: number;
  dataUri: string;
  bytes: number;
}

/** An attachment's name made safe for the file system. */
export function safeFilename(_name: string | null, _index: number): string {
  throw new Error('not built yet');
}

/** The type of a picture by its first bytes; null for anything else. */
export function imageKind(_bytes: Uint8Array): string | null {
  throw new Error('not built yet');
}

export async function attachment(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
  _index: number,
): Promise<AttachmentItem | null> {
  throw new Error('not built yet');
}

export async function inlineImage(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
  _cid: string,
): Promise<{ dataUri: string } | null> {
  throw new Error('not built yet');
}

export async function image(
  _mailbox: Mailbox,
  _accountId: number,
  _picture: MessageRef & { index: number },
): Promise<RemotePicture> {
  throw new Error('not built yet');
}
