import { calendarFile, Refusal } from '@veltrane/desktop-core';
import type { CalendarImportResult, EventSearchResult, FoundEvent } from '../../bridge/operations/calendar.ts';
import { asWritten } from './events.ts';
import type { Calendar } from './index.ts';
import { versionOf } from './series.ts';

/** One letter would find most of a diary. */
const SHORTEST_SEARCH = 2;
const MOST_FOUND = 50;

/** Hidden and subscribed calendars too: hiding one takes it off the grid, not out of the diary. */
export function search(
  { store }: Pick<Calendar, 'store'>,
  words: string,
  { limit }: { limit?: number },
): EventSearchResult {
  const typed = words.trim();
  if (typed.length < SHORTEST_SEARCH) return { events: [], reason: 'too-short' };
  const pattern = `%${typed.replace(/[!%_]/g, '!$&')}%`;
  const events = store
    .sql(`
      SELECT e.id, e.uid, e.summary, e.location, e.starts_wall, e.ends_wall, e.tzid, e.all_day, e.rrule, e.status,
             e.first_at, c.name AS calendar, e.calendar_id
        FROM events e JOIN calendars c ON c.id = e.calendar_id
       WHERE e.summary LIKE @pattern ESCAPE '!' OR e.location LIKE @pattern ESCAPE '!'
          OR e.description LIKE @pattern ESCAPE '!'
       ORDER BY e.first_at DESC LIMIT @limit`)
    .all({ pattern, limit: limit || MOST_FOUND }) as FoundEvent[];
  return { events, reason: events.length > 0 ? 'ok' : 'nothing' };
}

export interface EventFile {
  uid: string;
  summary: string;
  ics: string;
}

/** One event to keep or hand on, also of a subscribed calendar. It invites nobody. */
export function fileForEvent({ store }: Calendar, id: number): EventFile {
  const event = store.getEvent(id);
  if (!event) throw new Refusal('NO_EVENT', 'That event is not here any more.');
  const { uid, summary, organiser } = event;
  const ics = calendarFile({
    ...asWritten(event),
    // Wherever the file is read, the organiser's next message must be newer.
    sequence: versionOf(event),
    organiser: organiser ? { address: organiser } : null,
    status: event.status || 'CONFIRMED',
  });
  return { uid, summary, ics };
}

export interface ImportOptions {
  /** Nothing: the first of the person's own. */
  calendarId?: number | null;
}

export async function importFile(
  calendar: Calendar,
  text: string,
  { calendarId }: ImportOptions,
): Promise<CalendarImportResult> {
  const target = calendarId ?? calendar.writableCalendar();
  calendar.refuseIfSubscribed(target, 'importing events');
  const { name, found, unreadable, added } = await calendar.store.importEvents({ text, calendarId: target });
  if (found === 0) throw new Refusal('NO_EVENTS', 'That file did not have any events in it.');
  const skipped = found - added;
  calendar.log(`imported ${added} event(s)${skipped > 0 ? `, left ${skipped} alone` : ''}`);
  return { added, skipped, ...(unreadable > 0 && { unreadable }), name };
}
