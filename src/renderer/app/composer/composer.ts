import type { MessageRef } from '../../../main/ipc/operations/shapes.ts';

/** What a composer opens with. A list of addresses may be a text. */
export interface ComposerPrefill {
  to?: string | string[];
  cc?: string | string[];
  bcc?: string | string[];
  subject?: string;
  /** Quoted lines begin with ">". */
  text?: string;
  inReplyTo?: string | null;
  references?: string | null;
  threadId?: string | null;
  /** The text carries its sign-off already. */
  noSignature?: boolean;
  fromAccount?: number | null;
  fromAlias?: number | null;
  draftKind?: string;
  draftId?: number | null;
}

/** A message, with its mailbox in All mailboxes. */
export type Answerable = MessageRef & { accountId?: number; threadId?: string | null };

export function openComposer(_prefill: ComposerPrefill = {}): void {}

/** Keeps the message in Drafts. */
export function closeComposer(): void {}

export async function replyTo(_ref: Answerable, _threadId: string | null = null, _all = false): Promise<void> {}

export async function forwardFrom(_ref: Answerable): Promise<void> {}
