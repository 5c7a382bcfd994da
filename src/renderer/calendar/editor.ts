import type { AttendeeRow, EventRow } from '@veltrane/desktop-core/records';
import { call } from '../kit/call.ts';
import { lockCard } from '../kit/cards.ts';
import { $, relabel } from '../kit/elements.ts';
import type { Occurrence } from '../kit/neighbours.ts';
import { sayShort } from '../kit/notices.ts';
import { counted } from '../kit/words.ts';
import { cardIsSaved, chooseOrAdd, EVENT_FIELDS, EVENT_PICKERS, editorError, eventField, eventPicker } from './card.ts';
import { localValue, minutesInto, todayKey } from './dates.ts';
import { armToTell, disarmEventButtons } from './event-buttons.ts';
import { paintAnswers, paintWaitingReplies } from './guests.ts';
import { sayOnGrid } from './note.ts';
import { paint } from './paint.ts';
import { followClock } from './passing-time.ts';
import { cal, calendarOf, calledOff, type EditedEvent, SUBSCRIBED_KIND } from './state.ts';

interface NewEventPlace {
  key: string;
  hour: number;
}

/** Counts each event that the card was opened on, and each closing. */
export let eventOpenings = 0;

/** Says what came of a deed that begins now: on this card, or over the grid when it was closed meanwhile. */
export function sayingHere(): typeof editorError {
  const opening = eventOpenings;
  return (message, look) => (opening === eventOpenings ? editorError(message, look) : sayOnGrid(message));
}

/** Opens a date of an event, or with null a new event. Rejects when the event cannot be read. */
export async function openEvent(
  occurrence: (Occurrence & { status?: string }) | null,
  { at = null }: { at?: NewEventPlace | null } = {},
): Promise<void> {
  const opening = ++eventOpenings;
  const row = occurrence && (await call(vtr.event(occurrence.eventId)));
  // A new one is offered on the day and in the zone of this moment.
  if (!occurrence) await followClock();
  if (opening !== eventOpenings) return;
  if (occurrence && !row) throw new Error('That meeting is not there any more.');
  const isTheirs = row !== null && calendarOf(row.calendar_id)?.kind === SUBSCRIBED_KIND;
  // A reminder that is pressed says nothing of it.
  const isOff = calledOff(occurrence?.status === undefined ? row : occurrence);
  paintNotes(row, isTheirs, isOff);
  fillFields(row);
  fillTimes(occurrence, row, at);
  cal.editing = row &&
    occurrence && { id: row.id, uid: row.uid, occurrenceAt: occurrence.startsAt, ...storedTimes(row) };
  paintAnswers(row?.attendees ?? []);
  // Reading mail takes its time, and the card does not wait.
  void paintWaitingReplies(row?.id ?? null).catch(() => {});
  paintButtons(row, isTheirs, isOff);
  cardIsSaved();
  lockCard($('event-editor'), false);
  editorError('');
  $('event-editor').hidden = false;
  $(isTheirs ? 'event-close' : 'ev-summary').focus();
}

/** When the stored event is, and what the fields hold at this moment. */
export const storedTimes = (row: EventRow): Omit<EditedEvent, 'id' | 'uid' | 'occurrenceAt'> => ({
  recurring: Boolean(row.rrule),
  allDay: row.all_day === 1,
  seriesStart: row.starts_wall || null,
  seriesEnd: row.ends_wall || null,
  rrule: row.rrule || null,
  openedStart: eventField('ev-start').value,
  openedEnd: eventField('ev-end').value,
});

type StoredEvent = EventRow & { attendees: AttendeeRow[] };

function paintNotes(row: StoredEvent | null, isTheirs: boolean, isOff: boolean): void {
  $('ev-readonly').hidden = !isTheirs;
  if (isTheirs) {
    const name = calendarOf(row?.calendar_id ?? 0)?.name ?? '';
    sayShort(
      $('ev-readonly'),
      `This event is in “${name}”, a calendar you subscribe to. It is a copy of somebody else's, so you cannot change it here — anything you typed would be undone the next time it refreshes. Make your own event if you need one you can edit.`,
      'A subscribed calendar’s event — make your own to edit it.',
    );
  }
  $('ev-cancelled').hidden = !isOff;
  sayShort(
    $('ev-cancelled'),
    'This meeting has been cancelled. It is kept here so you can see it was called off rather than finding a gap where it used to be.',
  );
  for (const id of EVENT_FIELDS) eventField(id).readOnly = isTheirs;
  for (const id of EVENT_PICKERS) eventPicker(id).disabled = isTheirs;
  $('event-title').textContent = isTheirs ? 'Event' : row ? 'Edit event' : 'New event';
  $('event-close').textContent = isTheirs ? 'Close' : 'Cancel';
}

/** What the pickers cannot name stays as it is stored. */
export function fillFields(row: StoredEvent | null): void {
  eventField('ev-summary').value = row?.summary ?? '';
  eventField('ev-location').value = row?.location ?? '';
  eventField('ev-notes').value = row?.description ?? '';
  eventField('ev-guests').value = (row?.attendees ?? []).map(({ address }) => address).join(', ');
  const lead = row?.reminder_minutes ?? null;
  chooseOrAdd('ev-reminder', lead === null ? '' : String(lead), `${leadText(lead ?? 0)} before`);
  chooseOrAdd('ev-repeat', row?.rrule ?? '', `Repeats as it was set: ${row?.rrule}`);
  const own = cal.calendars.find(({ kind }) => kind !== SUBSCRIBED_KIND) ?? cal.calendars[0];
  eventPicker('ev-calendar').value = String(row?.calendar_id ?? own?.id ?? '');
  // An all-day event belongs to no zone; any other without one is kept in UTC.
  const zone = row && row.all_day === 0 ? (row.tzid ?? 'UTC') : cal.zone;
  chooseOrAdd('ev-zone', zone, zone);
}

function fillTimes(occurrence: Occurrence | null, row: StoredEvent | null, at: NewEventPlace | null): void {
  const [start, end] = [eventField('ev-start'), eventField('ev-end')];
  if (occurrence && row) {
    const zone = eventPicker('ev-zone').value;
    // One that does not repeat may have been moved since its reminder came.
    const shown = (wall: string | null, at: number): string =>
      wall && !row.rrule ? wall.slice(0, 16) : localValue(at, zone);
    start.value = shown(row.starts_wall, occurrence.startsAt);
    end.value = row.ends_wall || row.all_day ? shown(row.ends_wall, occurrence.endsAt) : '';
    return;
  }
  const day = at?.key ?? cal.day ?? todayKey();
  const hour = at?.hour ?? Math.min(Math.floor(minutesInto(Date.now()) / 60) + 1, 23);
  const clock = (hours: number): string => `${day}T${String(Math.min(hours, 23)).padStart(2, '0')}:00`;
  start.value = clock(hour);
  end.value = clock(hour + 1);
}

export function paintButtons(row: StoredEvent | null, isTheirs: boolean, isOff: boolean): void {
  const isOwn = row !== null && !isTheirs;
  const hasGuests = isOwn && row.attendees.length > 0;
  const repeats = isOwn && Boolean(row.rrule);
  const shown: Record<string, boolean> = {
    'ev-invite': hasGuests && !isOff,
    // Who was taken off the list still has the meeting.
    'ev-cancel-meeting': (hasGuests || (isOwn && row.invited_sequence !== null)) && !isOff,
    'ev-save': !isTheirs,
    'ev-export': row !== null,
    'ev-delete': isOwn,
    'ev-skip': repeats,
    'ev-save-one': repeats,
  };
  for (const [id, isShown] of Object.entries(shown)) $(id).hidden = !isShown;
  relabel($('ev-save'), repeats ? 'Save every occurrence' : 'Save');
  disarmEventButtons();
  if (row) armToTell(row);
}

/** "45 minutes", "3 hours", "2 weeks". */
function leadText(minutes: number): string {
  const lead = Math.max(1, Math.round(minutes) || 0);
  for (const [length, unit] of [
    [10_080, 'week'],
    [1440, 'day'],
    [60, 'hour'],
  ] as const) {
    if (lead % length === 0) return counted(lead / length, unit);
  }
  return counted(lead, 'minute');
}

/** A change that came while the card was open is drawn when it closes. */
let changedWhileEditing = false;

export function closeEditor(): void {
  eventOpenings += 1;
  cal.editing = null;
  $('event-editor').hidden = true;
  if (!changedWhileEditing) return;
  changedWhileEditing = false;
  paint().catch(() => {});
}

/** A subscribed calendar has refreshed. Nobody loses a half-typed meeting over it. */
function calendarChangedOutside(): void {
  if ($('calendar').hidden) return;
  if (!$('event-editor').hidden) changedWhileEditing = true;
  else paint().catch(() => {});
}

vtr.onCalendarChanged(calendarChangedOutside);
$('event-close').addEventListener('click', closeEditor);
