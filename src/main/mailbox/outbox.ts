import type { Mailbox, SmtpSession } from './index.ts';

export interface FlushSummary {
  sent: number;
  failed: number;
  /** Still queued afterwards. */
  remaining: number;
  /** What became of sends that were interrupted. */
  recovered: { checked: number; confirmed: number; requeued: number; unknown: number };
}

export type Retried = { queued: true; sent: number } | { queued: false; reason: string };

export async function openSmtp(_mailbox: Mailbox, _accountId: number): Promise<SmtpSession> {
  throw new Error('not built yet');
}

export async function flushOutbox(
  _mailbox: Mailbox,
  _accountId: number,
  _options: { now?: number },
): Promise<FlushSummary> {
  throw new Error('not built yet');
}

export function cancelSend(
  _mailbox: Mailbox,
  _accountId: number,
  _id: number,
): { cancelled: boolean; reason: string | null } {
  throw new Error('not built yet');
}

export async function retrySend(_mailbox: Mailbox, _accountId: number, _id: number): Promise<Retried> {
  throw new Error('not built yet');
}

export function discardSend(
  _mailbox: Mailbox,
  _accountId: number,
  _id: number,
): { discarded: boolean; reason: string | null } {
  throw new Error('not built yet');
}

export function resolveUnknown(
  _mailbox: Mailbox,
  _accountId: number,
  _id: number,
  _outcome: 'sent' | 'resend' | 'discard',
): { settled: boolean } {
  throw new Error('not built yet');
}
