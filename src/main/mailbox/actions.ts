import type { ImapSession } from '../../sync/imap.ts';
import type { OneClickOptions, OneClickResult } from '../../sync/list-unsubscribe.ts';
import type { Mailbox } from './index.ts';
import type { MessageRef } from './reader.ts';

/** How many messages, and whether the server took it. */
export interface FlagsChanged {
  changed: number;
  server?: boolean;
}

export type ListLeft = Omit<OneClickResult, 'why'> & {
  why?: OneClickResult['why'] | 'missing' | 'not-one-click';
  host?: string | null;
};

/** Takes a message that the server no longer has at this place out of the local copy. */
export function dropLocal(_mailbox: Mailbox, _accountId: number, _message: MessageRef): void {
  throw new Error('not built yet');
}

export async function binsOf(_client: Pick<ImapSession, 'findTrash' | 'findJunk'>): Promise<Set<string>> {
  throw new Error('not built yet');
}

export async function deleteThread(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
): Promise<{ moved: number; trash?: string }> {
  throw new Error('not built yet');
}

export async function moveThread(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
  _target: string,
): Promise<{ moved: number; folder?: string }> {
  throw new Error('not built yet');
}

export async function deleteForever(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
): Promise<{ deleted: number }> {
  throw new Error('not built yet');
}

export async function markUnread(_mailbox: Mailbox, _accountId: number, _threadId: string): Promise<FlagsChanged> {
  throw new Error('not built yet');
}

export async function markThreadRead(_mailbox: Mailbox, _accountId: number, _threadId: string): Promise<FlagsChanged> {
  throw new Error('not built yet');
}

export async function setStarred(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
  _starred: boolean,
): Promise<{ changed: boolean; starred: boolean; server: boolean }> {
  throw new Error('not built yet');
}

export function doneFromSender(_mailbox: Mailbox, _accountId: number, _address: string): { threadIds: string[] } {
  throw new Error('not built yet');
}

export async function leaveList(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
  _options: OneClickOptions = {},
): Promise<ListLeft> {
  throw new Error('not built yet');
}
