import { GONE, type MessageRow } from '@veltrane/desktop-core';
import { refused } from '../../sync/refusals.ts';

/** Kept on this computer alone: the server no longer has it. */
export const isGone = (message: Pick<MessageRow, 'absent'>): boolean => message.absent === GONE;

/** What a deed on the server reaches. Refuses when that is nothing; `instead` tells what can be done. */
export function onServer(messages: MessageRow[], instead: string): MessageRow[] {
  const there = messages.filter((message) => !isGone(message));
  if (there.length > 0 || messages.length === 0) return there;
  throw refused('GONE_FROM_SERVER', `This is no longer on your mail server, only on this computer. ${instead}`);
}
