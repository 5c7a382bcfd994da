import type { Mailbox } from './index.ts';
import type { MessageRef } from './reader.ts';

export interface AutoPass {
  replies: number;
  forwards: number;
  skipped: { kind: 'ooo' | 'forward'; subject: string; reason: string }[];
}

export async function autoSend(_mailbox: Mailbox, _accountId: number, _options: { now?: number }): Promise<AutoPass> {
  throw new Error('not built yet');
}

export async function headersOf(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
): Promise<Record<string, string>> {
  throw new Error('not built yet');
}
