import type { MessageRef } from '../../../bridge/operations/shapes.ts';

/**
 * A message as the reader names it to the main process. It keeps the mailbox it was opened in: another one can be in
 * hand by the time a button is pressed.
 */
export interface ReadMessage extends MessageRef {
  accountId: number;
  threadId: string;
  subject: string;
  from: string;
  to: string | string[];
  cc?: string[];
}
