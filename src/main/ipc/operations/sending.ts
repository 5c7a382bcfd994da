import type { OutboxRow } from '@veltrane/desktop-core/records';
import { type ComposedMessage, composedMessage } from './drafts.ts';
import type { SendQueued } from './identities.ts';
import { number, type ShapesOf, text } from './shapes.ts';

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
  outbox(accountId: number): OutboxRow[];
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
