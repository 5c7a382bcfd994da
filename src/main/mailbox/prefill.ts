import type { Mailbox } from './index.ts';
import type { MessageRef } from './reader.ts';

export interface ForwardPrefill {
  to: string[];
  subject: string;
  text: string;
  /** The sign-off is already in the text. */
  noSignature: true;
}

export interface ReplyPrefill extends ForwardPrefill {
  cc: string[];
  inReplyTo: string | null;
  references: string | null;
  inReplyToSubject: string;
  /** The send-as address the message was written to; null for the mailbox's own. */
  fromAlias: number | null;
}

export async function replyDraft(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
  _options: { all?: boolean },
): Promise<ReplyPrefill | null> {
  throw new Error('not built yet');
}

export async function forwardDraft(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
): Promise<ForwardPrefill | null> {
  throw new Error('not built yet');
}
