import { type ComposedMessage, composedMessage } from './drafts.ts';
import type { SendQueued } from './identities.ts';
import { number, type ShapesOf, text } from './shapes.ts';

/** A message on its way out. Blind recipients are never among `to_addrs`. */
export interface OutboxLine {
  id: number;
  account_id: number;
  message_id: string;
  subject: string;
  to_addrs: string;
  thread_id: string | null;
  /** "failed": given up. "unknown": nobody can tell whether it went, and the person has to say. */
  state: 'queued' | 'sending' | 'sent' | 'failed' | 'unknown';
  send_after: number;
  /** Why it failed; for a sent message, who did not get it. */
  last_error: string | null;
}

export type Retried = { queued: true; sent: number } | { queued: false; reason: string };

export type FlushSummary = {
  /** What became of sends that were interrupted. */
  recovered: { checked: number; confirmed: number; requeued: number; unknown: number };
} & ({ sent: number; failed: number; remaining: number } | { skipped: true; reason: string });

export interface SendingOperations {
  /** Queues the message. A refusal's `detail` names the draft that holds its words. */
  send(accountId: number, message: ComposedMessage): SendQueued;
  /** `draftId` is the draft that is open again. */
  cancelSend(accountId: number, entryId: number): { cancelled: boolean; reason: string | null; draftId: number | null };
  outbox(accountId: number): OutboxLine[];
  /** The person has read who did not get the message. */
  clearSendNote(accountId: number, entryId: number): { cleared: boolean };
  retrySend(accountId: number, entryId: number): Retried;
  /** Only a message that was given up. */
  discardSend(accountId: number, entryId: number): { discarded: boolean; reason: string | null };
  flushOutbox(accountId: number): FlushSummary;
  /** "sent", "resend" or "discard". */
  resolveUnknown(accountId: number, entryId: number, outcome: string): { settled: boolean };
}

export const sendingOperations: ShapesOf<SendingOperations> = {
  send: [number, composedMessage],
  cancelSend: [number, number],
  outbox: [number],
  clearSendNote: [number, number],
  retrySend: [number, number],
  discardSend: [number, number],
  flushOutbox: [number],
  resolveUnknown: [number, number, text],
};
