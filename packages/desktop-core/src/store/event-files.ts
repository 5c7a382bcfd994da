import { fromFile } from '../icalendar/from-file.ts';
import { parseIcsFeed } from '../icalendar/read.ts';
import { eventByUid, getEvent, occurrences, removeEvent, writeEvent } from './calendar.ts';
import type { Store } from './index.ts';
import { movedDates, occurrenceOn } from './moved-dates.ts';
import { inOnePiece } from './one-piece.ts';

/** A calendar file that the person brings in. Plain data, since another thread may read and write it. */
export interface EventFile {
  text: string;
  /** Where events go that are not here yet. */
  calendarId: number;
}

export interface EventsImported {
  /** What the file calls itself; empty when it does not say. */
  name: string;
  /** Also what has no uid or no start that can be read, which is left out. */
  found: number;
  unreadable: number;
  added: number;
}

/**
 * All or nothing: a file that was read in part could not be told from one that was read whole. Events are known again by
 * their uid, so that the same file, or a corrected one, doubles nothing.
 */
export function importEvents(store: Store, { text, calendarId }: EventFile): EventsImported {
  const { name = '', events, unreadable } = parseIcsFeed(text) ?? { events: [], unreadable: 0 };
  const subscribed = store.sql("SELECT 1 FROM calendars WHERE id = ? AND kind = 'subscribed'");
  const added = inOnePiece(store, (next) => {
    let written = 0;
    for (const event of events) {
      next(() => {
        const held = eventByUid(store, event.uid);
        // A second copy of a subscribed event would go with the next refresh, or leave two under one uid.
        if (held && subscribed.get(held.calendar_id)) return;
        const id = writeEvent(store, {
          ...fromFile(event),
          // Guests may hold this number already.
          sequence: Math.max(event.sequence, held?.sequence ?? 0),
          calendarId: held?.calendar_id ?? calendarId,
        });
        if (held) dropMovedBack(store, id);
        written += 1;
      });
    }
    return written;
  });
  return { name, found: events.length + unreadable, unreadable, added };
}

/** A changed date that the corrected series holds itself again would stand there twice. */
function dropMovedBack(store: Store, id: number): void {
  const series = getEvent(store, id);
  if (!series?.rrule) return;
  for (const date of movedDates(store, series)) {
    const startsAt = occurrenceOn(series, date.at);
    const there = occurrences(store, { from: startsAt, to: startsAt + 1, calendarIds: [series.calendar_id] });
    if (there.some((one) => one.eventId === id && one.startsAt === startsAt)) removeEvent(store, date.id);
  }
}
