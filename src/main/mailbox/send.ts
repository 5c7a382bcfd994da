import type { OutboxInvite, Queued } from '@veltrane/desktop-core';
import type { CalendarPart } from '../../send/compose.ts';
import type { Mailbox } from './index.ts';

/** Recipients may carry display names; each text may hold several, separated by commas. */
export interface SendRequest {
  to: string | string[];
  cc?: string | string[];
  /** They stand in the envelope only. */
  bcc?: string | string[];
  subject?: string;
  text: string;
  /** Null: a plain message. */
  html?: string | null;
  inReplyTo?: string | null;
  references?: string | null;
  threadId?: string | null;
  /** How long to hold the message; absent: the usual undo window. */
  undoMs?: number;
  /** When to send it, instead of after an undo window. */
  sendAt?: number | null;
  headers?: Record<string, string> | null;
  attachmentIds?: string[] | null;
  calendar?: CalendarPart | null;
  /** The composer's draft, which becomes this message. */
  draft?: { id: number; rev: number } | null;
  /** Null: the mailbox's own address. */
  aliasId?: number | null;
  /** What the calendar must put back when this message never leaves. */
  invite?: OutboxInvite | null;
}

export interface SendQueued extends Queued {
  messageId: string;
  to: string[];
  subject: string;
  scheduled: boolean;
}

export async function send(_mailbox: Mailbox, _accountId: number, _request: SendRequest): Promise<SendQueued> {
  throw new Error('not built yet');
}
