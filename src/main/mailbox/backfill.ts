import type { Mailbox } from './index.ts';

export function checkAttachmentsSoon(_mailbox: Mailbox): void {
  throw new Error('not built yet');
}
