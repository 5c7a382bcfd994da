import type { DoneRow } from '@veltrane/desktop-core';
import type { InboxPage } from '../../bridge/operations/reading.ts';
import { isSetAside } from './folder-use.ts';
import type { Mailbox } from './index.ts';
import { isMuted } from './mutes.ts';

export type { DoneRow, InboxPage };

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

const ROWS_ON_A_PAGE = 200;

/** The numbers are the same whichever list is asked for. */
export function inbox(mailbox: Mailbox, accountId: number, ask: InboxAsk): InboxPage {
  const { state = null, limit = ROWS_ON_A_PAGE, snoozed = false, folder = null, starred = false, sort = 'new' } = ask;
  // Whoever chooses a folder sees what is in it, Junk and Trash too.
  const where = { accountId, folder, skipFolders: folder ? [] : triageSkips(mailbox, accountId) };
  const { store } = mailbox;
  const counts = store.threadCounts(where);
  const later = store.snoozedCount(where);
  const threads = store.threads({ ...where, state, limit: limit + 1, snoozed, starred, sort });
  return {
    counts,
    later,
    threads: threads.slice(0, limit),
    capped: threads.length > limit,
    limit,
    refilling: store.refilling().lists,
  };
}

export function triageSkips(mailbox: Mailbox, accountId: number): string[] {
  const held = mailbox.store.folders({ accountId }).map(({ name }) => name);
  return held.filter(isSetAside(mailbox, accountId));
}

export function setDone(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  done: boolean,
): { changed: boolean; threadId: string; done: boolean } {
  if (!done) unmute(mailbox, accountId, threadId);
  return { changed: mailbox.store.setDone({ accountId, threadId, done }), threadId, done };
}

export function snooze(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  until: number | null,
): { changed: boolean; until: number | null } {
  if (until !== null) unmute(mailbox, accountId, threadId);
  return { changed: mailbox.store.snooze({ accountId, threadId, until }), until };
}

/** The person wants to see it again. Muted, it would be Done once more after the next fetch. */
function unmute(mailbox: Mailbox, accountId: number, threadId: string): void {
  if (isMuted(mailbox, accountId, threadId)) mailbox.setMuted(accountId, threadId, false);
}

export function recentlyDone(mailbox: Mailbox, accountId: number): DoneRow[] {
  return mailbox.store.recentlyDone({ accountId });
}
