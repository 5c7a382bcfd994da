import type { Ms } from './records.ts';

export interface AutoMessage {
  from: string | null;
  to: string | string[] | null;
  cc: string | string[] | null;
  subject: string | null;
  headers: Record<string, string>;
}

export type AutoVerdict = { send: true } | { send: false; reason: string };

export function shouldAutoReply(a: {
  message: AutoMessage;
  self: string[];
  now: Ms;
  settings: { enabled: boolean; message: string; from: string; to: string; perSenderMs: number; maxPerHour: number };
  ledger: { lastRepliedTo(address: string): { at: Ms } | null | undefined; sentInLastHour(): number };
}): AutoVerdict {
  throw new Error('shouldAutoReply: not built yet');
}

export function shouldForward(a: {
  message: AutoMessage;
  self: string[];
  to: string;
  now: Ms;
  settings: { enabled: boolean; to: string; maxPerHour: number };
  ledger: { sentInLastHour(): number };
  ownAddresses: string[];
}): AutoVerdict {
  throw new Error('shouldForward: not built yet');
}

export function autoHeaders(kind: 'reply' | 'forward'): Record<string, string> {
  throw new Error('autoHeaders: not built yet');
}
