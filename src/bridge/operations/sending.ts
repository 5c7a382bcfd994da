import type { OutboxRow } from '@veltrane/desktop-core/records';
import { type ComposedMessage, composedMessage } from './drafts.ts';
import { exactlyTrue, type MessageRef, messageRef, number, type ShapesOf, text } from './shapes.ts';

/** A message in the outbox. */
export interface SendQueued {
  id: number;
  outboxId: number;
  sendAfter: number;
  messageId: string;
  to: string[];
  subject: string;
  scheduled: boolean;
}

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

export interface WordsGivenBack {
  /** The message is not sent, and was written by the person: it is a draft again. */
  inDrafts: boolean;
}

export type Retried = { queued: true; sent: number } | { queued: false; reason: string };

export type FlushSummary = {
  /** What became of sends that were interrupted. */
  recovered: { checked: number; confirmed: number; requeued: number; unknown: number };
} & ({ sent: number; failed: number; remaining: number } | { skipped: true; reason: string });

export interface SendingOperations {
  replyDraft(accountId: number, message: MessageRef, all?: boolean): ReplyPrefill | null;
  forwardDraft(accountId: number, message: MessageRef): ForwardPrefill | null;
  /** Queues the message. A refusal's `detail` names the draft that holds its words. */
  send(accountId: number, message: ComposedMessage): SendQueued;
  /** `draftId` is the draft that is open again. */
  cancelSend(accountId: number, entryId: number): { cancelled: boolean; reason: string | null; draftId: number | null };
  outbox(accountId: number): OutboxRow[];
  /** The person has read who did not get the message. */
  clearSendNote(accountId: number, entryId: number): { cleared: boolean };
  retrySend(accountId: number, entryId: number): Retried;
  /** Only a message that was given up. */
  discardSend(accountId: number, entryId: number): { discarded: boolean; reason: string | null } & WordsGivenBack;
  flushOutbox(accountId: number): FlushSummary;
  /** "sent", "resend" or "discard". */
  resolveUnknown(accountId: number, entryId: number, outcome: string): { settled: boolean } & WordsGivenBack;
}

export const sendingOperations: ShapesOf<SendingOperations> = {
  replyDraft: [number, messageRef, exactlyTrue],
  forwardDraft: [number, messageRef],
  send: [number, composedMessage],
  cancelSend: [number, number],
  outbox: [number],
  clearSendNote: [number, number],
  retrySend: [number, number],
  discardSend: [number, number],
  flushOutbox: [number],
  resolveUnknown: [number, number, text],
};
