import type { Mailbox } from './index.ts';

export function muted(_mailbox: Mailbox, _accountId: number): Set<string> {
  throw new Error('not built yet');
}

export function isMuted(_mailbox: Mailbox, _accountId: number, _threadId: string): boolean {
  throw new Error('not built yet');
}

export function setMuted(_mailbox: Mailbox, _accountId: number, _threadId: string, _on: boolean): { muted: boolean } {
  throw new Error('not built yet');
}

/** Files what a fetch brought into muted conversations. */
export function applyMutes(_mailbox: Mailbox, _accountId: number): void {
  throw new Error('not built yet');
}
