import type { Ms } from './records.ts';

export interface MboxMessage {
  raw: Uint8Array | string;
  from: string;
  date: Ms;
}

export function mboxEntry(m: MboxMessage): Buffer {
  throw new Error('mboxEntry: not built yet');
}

export function buildMbox(messages: MboxMessage[]): string {
  throw new Error('buildMbox: not built yet');
}

export function parseMbox(text: string): { raw: string; envelopeFrom: string }[] {
  throw new Error('parseMbox: not built yet');
}
