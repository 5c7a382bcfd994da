import type { Mailbox } from './index.ts';

export function forget(_mailbox: Mailbox, _accountId: number): true {
  throw new Error('not built yet');
}
