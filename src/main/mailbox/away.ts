import type { Mailbox } from './index.ts';

export interface AutoSettings {
  ooo: { enabled: boolean; message: string; from: string; to: string; perSenderMs: number; maxPerHour: number };
  forward: { enabled: boolean; to: string; maxPerHour: number };
}

export interface AwayWindow {
  open: boolean;
  reason: 'not-yet' | 'over' | 'away';
}

export interface AwayChoice {
  enabled: boolean;
  message: string;
  /** "YYYY-MM-DD", or empty for no edge on that side. */
  from: string;
  to: string;
  /** Null leaves forwarding as it is. */
  forwarding: { enabled: boolean; to: string } | null;
}

export interface AwaySettings extends AwayChoice {
  answering: boolean;
  why: AwayWindow['reason'];
  forwarding: { enabled: boolean; to: string };
}

export function autoSettings(_mailbox: Mailbox, _accountId: number): AutoSettings {
  throw new Error('not built yet');
}

export function awaySettings(_mailbox: Mailbox, _accountId: number): AwaySettings {
  throw new Error('not built yet');
}

export function setAwaySettings(_mailbox: Mailbox, _accountId: number, _settings: AwayChoice): AwaySettings {
  throw new Error('not built yet');
}

export function oooOpen(_days: { from: string; to: string }, _now: number): AwayWindow {
  throw new Error('not built yet');
}
