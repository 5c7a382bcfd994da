import { type FeedEvent, type ReadFeed, readFeed, type UnfitFeed } from '../icalendar/feed.ts';
import { changesTo, eventsOf } from './calendar.ts';
import type { Store } from './index.ts';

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
  return givingWay(store, (next) => {
    if (!store.sql('SELECT 1 FROM calendars WHERE id = ?').get(calendarId)) return { kind: 'gone' };
    for (const event of written) next(() => store.writeEvent({ ...event, calendarId }));
    for (const { id } of gone.values()) next(() => store.removeEvent(id));
    return { kind: 'stored', ...said, kept: events.length, removed: gone.size, changed: changed || gone.size > 0 };
  });
}

/** Somebody may be writing all the time, and a feed must be stored in the end. */
const MOST_TRIES = 10;
const ASKED = new Error('Another thread waits for its turn.');

/**
 * One transaction, which for a large feed takes half a second: no window can wait that long. When one wants to write,
 * what was written so far is taken back, and all of it done again afterwards.
 */
function givingWay<Answer>(store: Store, write: (next: (step: () => unknown) => void) => Answer): Answer {
  for (let left = MOST_TRIES; ; left -= 1) {
    try {
      return store.transaction(() =>
        write((step) => {
          if (left > 1 && store.isAsked()) throw ASKED;
          step();
        }),
      );
    } catch (failure) {
      if (failure !== ASKED) throw failure;
    }
  }
}
