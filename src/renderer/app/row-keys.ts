import type { Conversation } from '../kit/neighbours.ts';
import { accountId, type Row, unified } from './state.ts';

type Identified = Pick<Row, 'accountId' | 'threadId' | 'folder' | 'uidvalidity' | 'uid'>;

/** Names a conversation across refreshes of the list. */
export function rowKeyOf(row: Identified | null | undefined): string | null {
  if (!row) return null;
  const mailbox = row.accountId === undefined ? '' : `${row.accountId}/`;
  if (row.threadId) return `${mailbox}t:${row.threadId}`;
  return `${mailbox}m:${row.folder}:${row.uidvalidity}:${row.uid}`;
}

/** The mailbox to act in. One conversation in two mailboxes has one thread id. */
export const acctOf = (row: { accountId?: number } | null | undefined): number => row?.accountId ?? accountId ?? 0;

export const pickKeyOf = (row: Conversation): string =>
  row.accountId === undefined ? row.threadId : `${row.accountId}:${row.threadId}`;

export function unpickKey(key: string): { account: number; threadId: string } {
  const [, mailbox, threadId] = /^(\d+):(.*)$/s.exec(key) ?? [];
  if (!unified() || mailbox === undefined || threadId === undefined) return { account: accountId ?? 0, threadId: key };
  return { account: Number(mailbox), threadId };
}

/** The key of a conversation, which needs no more than its id. */
export const conversationKey = (row: Conversation): string | null =>
  rowKeyOf({ folder: '', uidvalidity: 0, uid: 0, ...row });
