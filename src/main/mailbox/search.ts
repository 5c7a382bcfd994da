import type { Mailbox } from './index.ts';
import type { MessageSummary } from './reader.ts';

export interface SearchResult {
  hits: MessageSummary[];
  capped: boolean;
  limit: number;
  /** For a query about attachments: stored messages not yet judged, which it cannot find. Otherwise 0. */
  unchecked: number;
}

/** Sizes are bytes of raw messages. */
export interface SpaceReport {
  bytes: number;
  emails: number;
  mailboxes: {
    id: number;
    email: string;
    bytes: number;
    folders: { folder: string; count: number; bytes: number }[];
  }[];
  biggest: {
    accountId: number;
    folder: string;
    subject: string;
    fromAddr: string;
    date: number | null;
    bytes: number;
    threadId: string;
  }[];
}

export function search(_mailbox: Mailbox, _accountId: number, _query: string): SearchResult {
  throw new Error('not built yet');
}

export function space(_mailbox: Mailbox, _options: { biggest?: number }): SpaceReport {
  throw new Error('not built yet');
}
