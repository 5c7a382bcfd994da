import type { Migration, Store } from '@veltrane/desktop-core';
import type { FeedRecord } from '../../bridge/operations/feeds.ts';
import { dueAt } from './schedule.ts';

/** What the store's `calendars` has no columns for: a row for each subscribed one. Its address stands only there. */
export const FEED_MIGRATIONS: Migration[] = [
  `CREATE TABLE calendar_feeds (
     calendar_id INTEGER PRIMARY KEY,
     refresh_ms INTEGER NOT NULL,
     hinted_ms INTEGER,
     adopt_name INTEGER NOT NULL DEFAULT 1,
     last_try_at INTEGER,
     last_ok_at INTEGER,
     last_error TEXT,
     last_error_at INTEGER,
     failures INTEGER NOT NULL DEFAULT 0,
     events INTEGER NOT NULL DEFAULT 0,
     dropped INTEGER NOT NULL DEFAULT 0,
     flattened INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL
   )`,
];

type Stored = Omit<FeedRecord, 'visible' | 'adoptName' | 'dueAt'> & { visible: 0 | 1; adoptName: 0 | 1 };

const FEEDS = `
  SELECT c.id, c.name, c.colour, c.url, c.visible, f.refresh_ms AS refreshMs, f.hinted_ms AS hintedMs,
         f.adopt_name AS adoptName, f.last_try_at AS lastTryAt, f.last_ok_at AS lastOkAt, f.last_error AS lastError,
         f.last_error_at AS lastErrorAt, f.failures, f.events, f.dropped, f.flattened, f.created_at AS createdAt
    FROM calendars c JOIN calendar_feeds f ON f.calendar_id = c.id
   WHERE c.kind = 'subscribed' ORDER BY c.id`;

export function feeds(store: Store): FeedRecord[] {
  const rows = store.sql(FEEDS).all() as Stored[];
  return rows.map((row) => ({
    ...row,
    visible: row.visible === 1,
    adoptName: row.adoptName === 1,
    dueAt: dueAt(row),
  }));
}
