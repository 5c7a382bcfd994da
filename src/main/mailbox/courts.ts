import type { CourtCounts, DoneRow, ThreadRow } from '@veltrane/desktop-core';
import type { Mailbox } from './index.ts';

export type { DoneRow } from '@veltrane/desktop-core';

export interface InboxAsk {
  /** Null: every court together. */
  state?: 'yours' | 'theirs' | 'none' | null;
  limit?: number;
  /** The Later list. */
  snoozed?: boolean;
  folder?: string | null;
  starred?: boolean;
  sort?: string;
}

export interface InboxPage {
  counts: CourtCounts;
  /** Postponed conversations. */
  later: number;
  threads: ThreadRow[];
  /** There are more than these. */
  capped: boolean;
  limit: number;
}

export function inbox(_mailbox: Mailbox, _accountId: number, _ask: InboxAsk): InboxPage {
  throw new Error('not built yet');
}

export function triageSkips(_mailbox: Mailbox, _accountId: number): string[] {
  throw new Error('not built yet');
}

export function setDone(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
  _done: boolean,
): { changed: boolean; threadId: string; done: boolean } {
  throw new Error('not built yet');
}

export function snooze(
  _mailbox: Mailbox,
  _accountId: number,
  _threadId: string,
  _until: number | null,
): { changed: boolean; until: number | null } {
  throw new Error('not built yet');
}

export function recentlyDone(_mailbox: Mailbox, _accountId: number): DoneRow[] {
  throw new Error('not built yet');
}
