import type { Ms } from '../records.ts';
import type { Store } from './index.ts';
import type { MessageRow } from './messages.ts';

export interface CourtCounts {
  yours: number;
  theirs: number;
  none: number;
}

export interface FolderRow {
  name: string;
  total: number;
  unread: number;
}

export interface ThreadRow {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  preview: string;
  date: Ms | null;
  unread: boolean;
  outbound: boolean;
  starred: boolean;
  snoozedUntil: Ms | null;
  waitingMs: number | null;
  messages: number; // how many messages it has (name ours)
  folder: string;
  uidvalidity: number;
  uid: number; // key of the newest message
}

export interface DoneRow {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  date: Ms | null;
  outbound: boolean;
  doneAt: Ms;
}

export interface ListAsk {
  accountId: number;
  folder?: string | null;
  skipFolders?: string[];
}

export function folders(store: Store, a: { accountId: number }): FolderRow[] {
  throw new Error('folders: not built yet');
}

export function threadCounts(store: Store, a: ListAsk): CourtCounts {
  throw new Error('threadCounts: not built yet');
}

export function snoozedCount(store: Store, a: ListAsk): number {
  throw new Error('snoozedCount: not built yet');
}

export function threads(
  store: Store,
  a: ListAsk & {
    state?: 'yours' | 'theirs' | 'none' | null;
    limit: number;
    snoozed?: boolean;
    starred?: boolean;
    sort?: string;
  },
): ThreadRow[] {
  throw new Error('threads: not built yet');
}

export function threadMessages(store: Store, a: { accountId: number; threadId: string }): MessageRow[] {
  throw new Error('threadMessages: not built yet');
}

export function recentlyDone(store: Store, a: { accountId: number }): DoneRow[] {
  throw new Error('recentlyDone: not built yet');
}

export function setDone(store: Store, a: { accountId: number; threadId: string; done: boolean; at?: Ms }): boolean {
  throw new Error('setDone: not built yet');
}

export function setStarred(store: Store, a: { accountId: number; threadId: string; starred?: boolean }): boolean {
  throw new Error('setStarred: not built yet');
}

export function snooze(store: Store, a: { accountId: number; threadId: string; until: Ms | null }): boolean {
  throw new Error('snooze: not built yet');
}
