import type { Ms } from '../records.ts';
import type { Store } from './index.ts';

export interface OutboxRow {
  id: number;
  account_id: number;
  message_id: string;
  subject: string;
  to_addrs: string;
  thread_id: string | null;
  state: 'queued' | 'sending' | 'sent' | 'failed' | 'unknown';
  send_after: Ms;
  last_error: string | null;
}

export interface OutboxInvite {
  // the calendar's record; kept and given back as it is
  eventId: number;
  sequence: number;
  when: string | null;
  rescheduled: boolean;
  undo: { sequence: number | null; when: string | null; answers: { address: string; status: string }[]; sent?: number };
}

export interface Queued {
  id: number;
  sendAfter: Ms;
  outboxId: number;
} // id = outboxId

export function queueSend(
  store: Store,
  a: {
    accountId: number;
    messageId: string;
    raw: Uint8Array | string;
    to: string | string[];
    subject?: string;
    threadId?: string | null;
    envelopeTo?: string[];
    invite?: OutboxInvite | null;
    undoMs?: number;
  },
): Queued {
  throw new Error('queueSend: not built yet');
}

export function promoteDraft(
  store: Store,
  a: { accountId: number; id: number; expectRev: number; messageId: string; raw: Uint8Array; undoMs?: number },
): Queued {
  throw new Error('promoteDraft: not built yet');
}

export function outbox(store: Store, a: { accountId: number }): OutboxRow[] {
  throw new Error('outbox: not built yet');
}

export function envelopeFor(store: Store, id: number): string[] {
  throw new Error('envelopeFor: not built yet');
}

export function inviteFor(store: Store, id: number): OutboxInvite | null {
  throw new Error('inviteFor: not built yet');
}

export function claimNextSend(
  store: Store,
  a: { accountId: number; now?: Ms | null },
): (OutboxRow & { raw: Buffer }) | null {
  throw new Error('claimNextSend: not built yet');
}

export function noteHandedOver(store: Store, a: { id: number }): void {
  throw new Error('noteHandedOver: not built yet');
}

export function markSent(store: Store, a: { id: number; note?: string | null }): void {
  throw new Error('markSent: not built yet');
}

export function markSendFailed(
  store: Store,
  a: { id: number; error: string; retry: boolean; now?: Ms | null; backoffMs?: number },
): void {
  throw new Error('markSendFailed: not built yet');
}

export function markSendUnknown(store: Store, a: { id: number }): void {
  throw new Error('markSendUnknown: not built yet');
}

export function interruptedSends(
  store: Store,
  a: { accountId: number },
): { id: number; message_id: string; handed_at: Ms | null }[] {
  throw new Error('interruptedSends: not built yet');
}

export function cancelSend(store: Store, a: { accountId: number; id: number }): boolean {
  throw new Error('cancelSend: not built yet');
}

export function retrySend(store: Store, a: { accountId: number; id: number }): boolean {
  throw new Error('retrySend: not built yet');
}

export function discardSend(store: Store, a: { accountId: number; id: number }): boolean {
  throw new Error('discardSend: not built yet');
}

export function clearSendNote(store: Store, a: { accountId: number; id: number }): boolean {
  throw new Error('clearSendNote: not built yet');
}

export function resolveUnknownSend(
  store: Store,
  a: { accountId: number; id: number; outcome: 'sent' | 'resend' | 'discard' },
): { settled: boolean } {
  throw new Error('resolveUnknownSend: not built yet');
}
