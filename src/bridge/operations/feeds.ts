import type { Ms } from '@veltrane/desktop-core/records';
import { number, record, type ShapesOf, text, textOrNull } from './shapes.ts';

/** A subscribed calendar: a copy of somebody else's published file. Its id is the calendar's. */
export interface FeedRecord {
  id: number;
  name: string;
  colour: string;
  url: string;
  visible: boolean;
  refreshMs: number;
  /** The pace that the feed itself asks for. */
  hintedMs: number | null;
  /** It is still called what the feed calls itself. */
  adoptName: boolean;
  lastTryAt: Ms | null;
  lastOkAt: Ms | null;
  lastErrorAt: Ms | null;
  lastError: string | null;
  failures: number;
  events: number;
  /** Events that could not be read. */
  dropped: number;
  /** Series of which only the first date shows. */
  flattened: number;
  createdAt: Ms;
  /** 0: now. */
  dueAt: Ms;
}

export interface FeedsStatus {
  /** Whether calendars can be subscribed to at all. */
  available: boolean;
  /** Why not. */
  reason: string | null;
  /** They are fetched by themselves. */
  running: boolean;
  feeds: number;
  list: FeedRecord[];
}

export type FeedRefreshResult =
  | {
      ok: true;
      code: 'OK';
      kept: number;
      removed: number;
      flattened: number;
      dropped: number;
      /** Events that the file names, readable or not. */
      declared: number;
      /** Something would be drawn differently. */
      changed: boolean;
      redirects: number;
      bytes: number;
    }
  /** The last good copy stays. */
  | { ok: false; code: string; detail: string };

export interface NewFeed {
  url: string;
  name?: string;
  colour?: string | null;
  /** Nothing: the usual pace. */
  refreshMs?: number | null;
}

export interface FeedAdded {
  id: number;
  url: string;
  /** The address typed began with "webcal". */
  rewritten: boolean;
  /** The subscription stays even when its first fetch fails. */
  refresh: FeedRefreshResult;
}

export interface FeedOperations {
  feeds(): FeedsStatus;
  subscribe(feed: NewFeed): FeedAdded;
  /** Takes the calendar and its events along. */
  unsubscribe(id: number): { removed: number };
  renameFeed(id: number, name: string): { changed: 1 };
  /** Answers the pace that is kept, which has a least and a most. */
  feedRefreshEvery(id: number, milliseconds: number): { refreshMs: number };
  refreshFeed(id: number): FeedRefreshResult;
}

export const feedOperations: ShapesOf<FeedOperations> = {
  feeds: [],
  subscribe: [
    record<NewFeed>({ url: text, name: text, colour: textOrNull, refreshMs: (value) => Number(value) || null }),
  ],
  unsubscribe: [number],
  renameFeed: [number, text],
  feedRefreshEvery: [number, number],
  refreshFeed: [number],
};
