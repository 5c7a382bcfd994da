import { type FeedEvent, type ReadFeed, readFeed, type UnfitFeed } from '../icalendar/feed.ts';
import { changesTo, eventsOf, removeEvent, writeEvent } from './calendar.ts';
import type { Store } from './index.ts';
import { inOnePiece } from './one-piece.ts';

/** A published calendar as it was fetched. Plain data, since another thread may read and write it. */
export interface FetchedFeed {
  calendarId: number;
  text: string;
}

export type FeedStored =
  | (Omit<ReadFeed, 'kind' | 'events'> & {
      kind: 'stored';
      kept: number;
      removed: number;
      /** Something of it that a person can see is another than before. */
      changed: boolean;
    })
  | UnfitFeed
  /** The calendar was removed meanwhile. */
  | { kind: 'gone' };

/** A publisher may raise the number with every export. */
const UNSEEN = new Set(['sequence', 'received_sequence']);

/** Makes a calendar what its published file says, whole or not at all. Events that stay the same are not written. */
export function storeFeed(store: Store, { calendarId, text }: FetchedFeed): FeedStored {
  const feed = readFeed(text);
  if (feed.kind === 'unfit') return feed;
  const { kind: _, events, ...said } = feed;
  const gone = eventsOf(store, calendarId);
  const written: FeedEvent[] = [];
  let changed = false;
  for (const event of events) {
    const held = gone.get(event.uid);
    gone.delete(event.uid);
    const changes = held ? changesTo(held, { ...event, calendarId }) : null;
    if (changes?.length === 0) continue;
    written.push(event);
    changed ||= !changes?.every((column) => UNSEEN.has(column));
  }
  return inOnePiece(store, (next) => {
    if (!store.sql('SELECT 1 FROM calendars WHERE id = ?').get(calendarId)) return { kind: 'gone' };
    for (const event of written) next(() => writeEvent(store, { ...event, calendarId }));
    for (const { id } of gone.values()) next(() => removeEvent(store, id));
    return { kind: 'stored', ...said, kept: events.length, removed: gone.size, changed: changed || gone.size > 0 };
  });
}
