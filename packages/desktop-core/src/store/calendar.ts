/*
 * Stores calendars, their events and the guests of those events, and turns wall-clock input into
 * rows that can be searched by instant. A write finds the row it belongs to, builds the new row
 * from the input and what was stored, works out the span from the finished times, and then inserts
 * or updates; guests follow if any were given. The comparison in changesTo builds its row the same
 * way, so it names what a write would alter without writing. Exclusions, answers and cancellations
 * skip that path and update their own columns. Steps that must stand or fall together run inside
 * store.atomic.
 */
import type { AttendeeRow, CalendarRow, EventRow, Hash, Ms, Wall } from '../records.ts';
import { dayOf } from '../recurrence.ts';
import { Refusal } from '../refusal.ts';
import { clockMs, DAY_MS, localZone, readWall, resolveClock, wallOf } from '../zones.ts';
import type { Store } from './index.ts';
import { type EventTimes, eventSpan, exclusionDay, readExclusions } from './occurrences.ts';

export { occurrences } from './occurrences.ts';

/**
 * Describes a whole event, not a patch. Absent exdates, receivedSequence, reminderMinutes and
 * attendees keep what is stored; other absent optional fields fall back to a default, so leaving
 * out the location empties it.
 */
export interface PutEvent {
  calendarId: number;
  /**
   * Together with calendarId this finds the row to replace when no id is given.
   */
  uid: string;
  summary: string;
  startsWall: Wall;
  /**
   * Null, absent or empty means that the event has no end of its own.
   */
  endsWall?: Wall | null;
  /**
   * Dropped for an all-day event, which belongs to a date and not to a zone.
   */
  tzid?: string | null;
  /**
   * Names the row to write even if it sits in another calendar, which is how an event is moved. An
   * id that no row has falls back to the uid.
   */
  id?: number;
  sequence?: number;
  /**
   * The organiser's number, kept apart from `sequence` because cancelEvent measures against it.
   */
  receivedSequence?: number | null;
  location?: string;
  description?: string;
  allDay?: boolean;
  rrule?: string | null;
  /**
   * Either instants or the JSON text as it stands in a row, so a stored value can be handed
   * straight back.
   */
  exdates?: Ms[] | string;
  organiser?: string | null;
  status?: string;
  rawIcs?: string | null;
  reminderMinutes?: number | null;
  /**
   * Replaces the list as a whole; an empty array clears it.
   */
  attendees?: { address: string; name?: string | null; status?: string | null }[];
  now?: Ms;
}

const CALENDAR_COLUMNS = 'id, name, colour, kind, url, read_only, visible, last_sync_at';

/**
 * The rows read with this list are cast to EventRow unchecked, so a column left out here would be
 * undefined while its type says otherwise. changesTo compares against these columns too.
 */
const EVENT_COLUMNS = `id, calendar_id, uid, sequence, received_sequence, summary, location, description, starts_wall,
  ends_wall, tzid, all_day, rrule, exdates, organiser, status, raw_ics, reminder_minutes, invited_sequence,
  invited_when, asked_sequence, first_at, last_at`;

export function calendars(store: Store): CalendarRow[] {
  return store.sql(`SELECT ${CALENDAR_COLUMNS} FROM calendars ORDER BY id`).all() as CalendarRow[];
}

export function addCalendar(
  store: Store,
  a: { name: string; colour: string; kind?: string; url?: string | null; readOnly?: boolean; now?: Ms },
): number {
  // SQLite has no boolean, so the flag goes in as 0 or 1.
  const added = store
    .sql('INSERT INTO calendars (name, colour, kind, url, read_only) VALUES (?, ?, ?, ?, ?)')
    .run(a.name, a.colour, a.kind ?? 'local', a.url ?? null, a.readOnly ? 1 : 0);
  return Number(added.lastInsertRowid);
}

/**
 * An absent field goes in as null, and COALESCE then keeps the column. The result is 1 for a
 * calendar that exists, even if nothing differs, and 0 otherwise.
 */
export function updateCalendar(
  store: Store,
  id: number,
  patch: { name?: string; colour?: string; visible?: boolean; last_sync_at?: Ms },
): number {
  // False has to become 0 and not null, or hiding a calendar would read as "leave it alone".
  const visible = patch.visible === undefined ? null : Number(patch.visible);
  return store
    .sql(
      `UPDATE calendars SET name = COALESCE(?, name), colour = COALESCE(?, colour), visible = COALESCE(?, visible),
         last_sync_at = COALESCE(?, last_sync_at) WHERE id = ?`,
    )
    .run(patch.name ?? null, patch.colour ?? null, visible, patch.last_sync_at ?? null, id).changes;
}

export function removeCalendar(store: Store, id: number): number {
  return store.atomic(() => {
    // The guests go first, because they are found through the events that the next statement
    // deletes.
    store.sql('DELETE FROM event_attendees WHERE event_id IN (SELECT id FROM events WHERE calendar_id = ?)').run(id);
    store.sql('DELETE FROM events WHERE calendar_id = ?').run(id);
    return store.sql('DELETE FROM calendars WHERE id = ?').run(id).changes;
  });
}

export function getEvent(store: Store, id: number): (EventRow & { attendees: AttendeeRow[] }) | null {
  const row = eventRow(store, id);
  return row && { ...row, attendees: attendeesOf(store, id) };
}

function eventRow(store: Store, id: number): EventRow | null {
  return (store.sql(`SELECT ${EVENT_COLUMNS} FROM events WHERE id = ?`).get(id) as EventRow | undefined) ?? null;
}

function attendeesOf(store: Store, eventId: number): AttendeeRow[] {
  // Rowid order is the order in which the guests were written, which replaceAttendees takes from
  // the caller.
  return store
    .sql('SELECT address, name, partstat FROM event_attendees WHERE event_id = ? ORDER BY rowid')
    .all(eventId) as AttendeeRow[];
}

/**
 * The same uid may stand in several calendars; the row with the lowest id wins.
 */
export function eventByUid(store: Store, uid: string): EventRow | null {
  const row = store.sql(`SELECT ${EVENT_COLUMNS} FROM events WHERE uid = ? ORDER BY id LIMIT 1`).get(uid);
  return (row as EventRow | undefined) ?? null;
}

/** Opens its own transaction. */
export function putEvent(store: Store, e: PutEvent): number {
  return store.transaction(() => writeEvent(store, e));
}

/**
 * For callers that write many events inside a transaction of their own. Gives the id of the row
 * written, which stays the same when an event is replaced.
 */
export function writeEvent(store: Store, e: PutEvent): number {
  return store.atomic(() => {
    // This can already delete a row that stands in the way, so it has to share the atomic step
    // with the write.
    const stored = storedFor(store, e);
    const said = rowOf(e, stored);
    // The span is worked out from the row as it will be stored, after exclusions have moved and
    // the zone is settled.
    const row = { ...said, ...eventSpan(said) };
    const id = stored ? replaceRow(store, stored.id, row) : insertRow(store, row);
    // An empty array is truthy, so it gets here and clears the list; undefined leaves the guests
    // alone.
    if (e.attendees) replaceAttendees(store, id, e.attendees);
    return id;
  });
}

/** All but the span, which follows from the times. */
function rowOf(e: PutEvent, stored: EventRow | null): Omit<WrittenEvent, 'first_at' | 'last_at'> {
  return {
    ...timesToWrite(e, stored),
    calendar_id: e.calendarId,
    uid: e.uid,
    sequence: e.sequence ?? 0,
    received_sequence: e.receivedSequence === undefined ? (stored?.received_sequence ?? null) : e.receivedSequence,
    summary: e.summary,
    location: e.location ?? '',
    description: e.description ?? '',
    organiser: e.organiser ?? null,
    status: e.status ?? 'CONFIRMED',
    raw_ics: e.rawIcs ?? null,
    // A null is an answer of its own here ("follow the setting"), so only an absent one keeps what a person chose.
    reminder_minutes: e.reminderMinutes === undefined ? (stored?.reminder_minutes ?? null) : e.reminderMinutes,
  };
}

export type StoredEvent = EventRow & { attendees: AttendeeRow[] };

/** Every event of a calendar, by its uid. */
export function eventsOf(store: Store, calendarId: number): Map<string, StoredEvent> {
  // Two queries for the whole calendar rather than one for the guests of each event.
  const rows = store.sql(`SELECT ${EVENT_COLUMNS} FROM events WHERE calendar_id = ?`).all(calendarId) as EventRow[];
  const guests = store
    .sql(
      `SELECT event_id, address, name, partstat FROM event_attendees
        WHERE event_id IN (SELECT id FROM events WHERE calendar_id = ?) ORDER BY rowid`,
    )
    .all(calendarId) as (AttendeeRow & { event_id: number })[];
  const byEvent = Map.groupBy(guests, ({ event_id }) => event_id);
  // An event without guests has no group, hence the empty list.
  return new Map(rows.map((row) => [row.uid, { ...row, attendees: byEvent.get(row.id) ?? [] }]));
}

/** What a write would change of an event. */
export function changesTo(stored: StoredEvent, e: PutEvent): string[] {
  // Plain comparison is enough because each value is a string, a number or null; exclusions are
  // compared as their JSON text. The span is left out, as it follows from the times.
  const changes = Object.entries(rowOf(e, stored)).filter(
    ([column, value]) => value !== stored[column as keyof EventRow],
  );
  const guests = e.attendees && guestsOf(e.attendees);
  // Guests that weren't given would be kept by a write, so they count as unchanged.
  const same = !guests || sameGuests(guests, stored.attendees);
  return [...changes.map(([column]) => column), ...(same ? [] : ['attendees'])];
}

/** The row a write goes to. One with the same uid that stands where a moved event arrives gives way to it. */
function storedFor(store: Store, e: PutEvent): EventRow | null {
  const there = store.sql('SELECT id FROM events WHERE calendar_id = ? AND uid = ?').pluck().get(e.calendarId, e.uid);
  const idThere = typeof there === 'number' ? there : null;
  const named = e.id === undefined ? null : eventRow(store, e.id);
  // Without this the move would leave two rows with one uid in the same calendar.
  if (named && idThere !== null && idThere !== named.id) removeEvent(store, idThere);
  return named ?? (idThere === null ? null : eventRow(store, idThere));
}

function timesToWrite(e: PutEvent, stored: EventRow | null): EventTimes {
  const start = readWall(e.startsWall);
  const end = e.endsWall ? readWall(e.endsWall) : null;
  // A date that doesn't exist, such as 30 February, is refused here, before anything is built from
  // it.
  if (!start || (e.endsWall && !end)) throw new Refusal('BAD_TIME', 'That is not a date and time of the calendar.');
  const allDay = e.allDay ?? false;
  const tzid = allDay ? null : (e.tzid ?? null);
  const given = typeof e.exdates === 'string' ? readExclusions(e.exdates) : e.exdates;
  // Exclusions name occurrences by their start. When a series moves to another hour they move along, or the dates
  // that were taken out would come back.
  const startClock = allDay ? 0 : clockMs(start) - dayOf(start) * DAY_MS;
  // For a meeting in London moved from 09:00 to 15:00, an exclusion at 08:00 UTC on 22 October is
  // first reduced to its day there, the 22nd. Fifteen hours are added as clock time, and resolving
  // that in London gives 14:00 UTC. An all-day event uses UTC and a clock of 0, so its exclusions
  // are UTC midnights.
  const zone = tzid ?? 'UTC';
  const exdates = (given ?? readExclusions(stored?.exdates ?? '[]')).map(
    (at) => resolveClock(exclusionDay(at, zone) * DAY_MS + startClock, zone).at,
  );
  // Two exclusions on one day become the same instant after the move, and the Set keeps one of
  // them.
  return {
    starts_wall: wallOf(start),
    ends_wall: end && wallOf(end),
    tzid,
    all_day: allDay ? 1 : 0,
    rrule: e.rrule ?? null,
    exdates: JSON.stringify([...new Set(exdates)]),
  };
}

/**
 * The columns left out are not touched by a write. A column added here has to go into both
 * statements below as well.
 */
type WrittenEvent = Omit<EventRow, 'id' | 'invited_sequence' | 'invited_when' | 'asked_sequence'>;

const INSERT_EVENT = `
  INSERT INTO events (calendar_id, uid, sequence, received_sequence, summary, location, description, starts_wall,
    ends_wall, tzid, all_day, rrule, exdates, organiser, status, raw_ics, reminder_minutes, first_at, last_at)
  VALUES (@calendar_id, @uid, @sequence, @received_sequence, @summary, @location, @description, @starts_wall,
    @ends_wall, @tzid, @all_day, @rrule, @exdates, @organiser, @status, @raw_ics, @reminder_minutes, @first_at, @last_at)`;

/**
 * Updates in place, so the id holds and the columns about invitations sent or asked for keep their
 * values.
 */
const REPLACE_EVENT = `
  UPDATE events SET calendar_id = @calendar_id, uid = @uid, sequence = @sequence,
    received_sequence = @received_sequence, summary = @summary, location = @location, description = @description,
    starts_wall = @starts_wall, ends_wall = @ends_wall, tzid = @tzid, all_day = @all_day, rrule = @rrule,
    exdates = @exdates, organiser = @organiser, status = @status, raw_ics = @raw_ics,
    reminder_minutes = @reminder_minutes, first_at = @first_at, last_at = @last_at
  WHERE id = @id`;

function insertRow(store: Store, row: WrittenEvent): number {
  return Number(store.sql(INSERT_EVENT).run(row).lastInsertRowid);
}

function replaceRow(store: Store, id: number, row: WrittenEvent): number {
  store.sql(REPLACE_EVENT).run({ ...row, id });
  return id;
}

function replaceAttendees(store: Store, eventId: number, attendees: NonNullable<PutEvent['attendees']>): void {
  store.sql('DELETE FROM event_attendees WHERE event_id = ?').run(eventId);
  const add = store.sql('INSERT INTO event_attendees (event_id, address, name, partstat) VALUES (?, ?, ?, ?)');
  for (const guest of guestsOf(attendees)) add.run(eventId, guest.address, guest.name, guest.partstat);
}

/**
 * Used both for storing and for comparing, so that "accepted" from a caller equals the stored
 * ACCEPTED.
 */
const guestsOf = (attendees: NonNullable<PutEvent['attendees']>): AttendeeRow[] =>
  attendees.map(({ address, name, status }) => ({ address, name: name ?? '', partstat: partstat(status) }));

/** In any order. */
function sameGuests(some: AttendeeRow[], others: AttendeeRow[]): boolean {
  const told = (guests: AttendeeRow[]) =>
    guests
      .map(({ address, name, partstat }) => `${address}\n${name}\n${partstat}`)
      .sort()
      .join('\n');
  return some.length === others.length && told(some) === told(others);
}

/**
 * Blank counts as no answer, which is why this tests with || and not ??. " accepted " becomes
 * ACCEPTED.
 */
function partstat(status: string | null | undefined): string {
  return status?.trim().toUpperCase() || 'NEEDS-ACTION';
}

export function removeEvent(store: Store, id: number): boolean {
  return store.atomic(() => {
    store.sql('DELETE FROM event_attendees WHERE event_id = ?').run(id);
    return store.sql('DELETE FROM events WHERE id = ?').run(id).changes > 0;
  });
}

/**
 * Gives false if the event is gone or that day is already out. The span stays as it is;
 * refreshEventSpan brings it up to date.
 */
export function excludeOccurrence(store: Store, id: number, startsAt: Ms): boolean {
  const row = eventRow(store, id);
  if (!row) return false;
  const allDay = row.all_day === 1;
  const zone = allDay ? 'UTC' : (row.tzid ?? 'UTC');
  // An all-day occurrence starts at local midnight. In Kolkata the 13th begins at 18:30 UTC on the
  // 12th, so the day is read in the local zone and stored as UTC midnight of the 13th, which means
  // the same day everywhere.
  const start = allDay ? exclusionDay(startsAt, localZone()) * DAY_MS : startsAt;
  const excluded = readExclusions(row.exdates);
  // Compared by day and not by instant, so a second exclusion on a day finds the first.
  if (excluded.some((at) => exclusionDay(at, zone) === exclusionDay(start, zone))) return false;
  store
    .sql('UPDATE events SET exdates = ?, sequence = sequence + 1 WHERE id = ?')
    .run(JSON.stringify([...excluded, start]), id);
  return true;
}

export function refreshEventSpan(store: Store, id: number): void {
  const row = eventRow(store, id);
  if (row)
    store
      .sql('UPDATE events SET first_at = @first_at, last_at = @last_at WHERE id = @id')
      .run({ id, ...eventSpan(row) });
}

/** False also when nobody with that address is on the list. */
export function setAttendeeStatus(store: Store, eventId: number, address: string, status: string): boolean {
  // Brought to the stored form first, so that the last condition of the update can tell a repeated
  // answer from a new one. NOCASE folds ASCII letters only.
  const answer = partstat(status);
  return (
    store
      .sql(
        `UPDATE event_attendees SET partstat = ?
          WHERE event_id = ? AND trim(address) = ? COLLATE NOCASE AND partstat <> ?`,
      )
      .run(answer, eventId, address.trim(), answer).changes > 0
  );
}

export function cancelEvent(
  store: Store,
  id: number,
  a: { sequence: number },
): { changed: true } | { changed: false; reason: 'already-cancelled' | 'stale-sequence'; held: number } {
  const row = eventRow(store, id);
  if (!row) throw new Refusal('NO_EVENT', 'That event is not here any more.');
  // The person's own saves raise `sequence`; only the organiser's numbers say how old a cancellation is.
  const held = row.received_sequence ?? row.sequence;
  // Asked before the number is looked at, so even a newer cancellation reports that the event was
  // already cancelled.
  if (row.status === 'CANCELLED') return { changed: false, reason: 'already-cancelled', held };
  // An equal number passes: with 2 held, 1 is stale and 2 cancels.
  if (a.sequence < held) return { changed: false, reason: 'stale-sequence', held };
  // An invitation brings the meeting back only when it is newer than this.
  const received = row.organiser ? a.sequence : row.received_sequence;
  // The row stays, marked as cancelled. An event without an organiser keeps the number it had.
  store.sql("UPDATE events SET status = 'CANCELLED', received_sequence = ? WHERE id = ?").run(received, id);
  return { changed: true };
}

export interface MessageAbout {
  account_id: number;
  folder: string;
  uidvalidity: number;
  uid: number;
  blob_hash: Hash | null;
  subject: string | null;
  date_utc: Ms | null;
}

/**
 * Looks through all accounts and folders. SQLite puts null dates last in descending order, so
 * undated mail is the first to fall to the limit.
 */
export function messagesAbout(store: Store, uid: string, a: { method: string; limit: number }): MessageAbout[] {
  return store
    .sql(
      `SELECT account_id, folder, uidvalidity, uid, blob_hash, subject, date_utc FROM messages
        WHERE calendar_uid = ? AND calendar_method = ? ORDER BY date_utc DESC LIMIT ?`,
    )
    .all(uid, a.method.toUpperCase(), a.limit) as MessageAbout[];
}
