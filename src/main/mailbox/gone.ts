import { GONE, type MessageBrief, THREAD_KEY } from '@veltrane/desktop-core';
import { refused } from '../../sync/refusals.ts';
import type { Mailbox } from './index.ts';

/** Kept on this computer alone: the server no longer has it. */
export const isGone = (message: Pick<MessageBrief, 'absent'>): boolean => message.absent === GONE;

/** What a deed on the server reaches. Refuses when that is nothing; `instead` tells what can be done. */
export function onServer(messages: MessageBrief[], instead: string): MessageBrief[] {
  const there = messages.filter((message) => !isGone(message));
  if (there.length > 0 || messages.length === 0) return there;
  throw refused('GONE_FROM_SERVER', `This is no longer on your mail server, only on this computer. ${instead}`);
}

/** The server has nothing of this conversation. */
export function isOnlyHere({ store }: Mailbox, accountId: number, threadId: string): boolean {
  const other = store.sql(
    `SELECT 1 FROM messages WHERE account_id = ? AND ${THREAD_KEY} = ? AND absent < ${GONE} LIMIT 1`,
  );
  return other.get(accountId, threadId) === undefined;
}
