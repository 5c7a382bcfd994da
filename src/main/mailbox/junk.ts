import type { Mailbox } from './index.ts';

export interface Junked {
  moved: number;
  junk?: string;
  sender?: string | null;
  /** A rule for this sender was added. */
  remembered?: boolean;
}

export interface NotJunked {
  moved: number;
  sender?: string | null;
  /** The rule for this sender was removed. */
  forgotten?: boolean;
}

export async function junkThread(_mailbox: Mailbox, _accountId: number, _threadId: string): Promise<Junked> {
  throw new Error('not built yet');
}

export async function notJunkThread(_mailbox: Mailbox, _accountId: number, _threadId: string): Promise<NotJunked> {
  throw new Error('not built yet');
}
