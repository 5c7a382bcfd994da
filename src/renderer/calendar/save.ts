import type { EventRow } from '@veltrane/desktop-core/records';
import type { EventInput } from '../../bridge/operations/calendar.ts';
import { call, why } from '../kit/call.ts';
import { $, onPress } from '../kit/elements.ts';
import {
  cardIsSaved,
  editorError,
  eventField,
  eventPicker,
  guestList,
  touchedBoxes,
  whileEventLocked,
} from './card.ts';
import { closeEditor, eventOpenings, fillFields, paintButtons, sayingHere, storedTimes } from './editor.ts';
import { deleteEventArmed } from './event-buttons.ts';
import { showGuests } from './guests.ts';
import { paint } from './paint.ts';
import { showCalendar } from './rail.ts';
import { cal, calendarOf, type EditedEvent, SUBSCRIBED_KIND } from './state.ts';

const wallOfField = (value: string): string => (value.length === 16 ? `${value}:00` : value);
const clockMs = (wall: string): number => Date.parse(`${wallOfField(wall)}Z`);
const wallOfClock = (ms: number): string => new Date(ms).toISOString().slice(0, 19);
const isMidnight = (value: string): boolean => value.slice(11, 16) === '00:00';

/** What each box of the card says of the event. */
const SAID_BY: [boxes: string[], fields: (keyof EventInput)[]][] = [
  [['ev-summary'], ['summary']],
  [['ev-location'], ['location']],
  [['ev-notes'], ['description']],
  [['ev-calendar'], ['calendarId']],
  [['ev-repeat'], ['rrule']],
  [['ev-reminder'], ['reminderMinutes']],
  [['ev-guests'], ['attendees']],
  // A time means nothing without its zone, and an end nothing without its start.
  [
    ['ev-start', 'ev-end', 'ev-zone'],
    ['startsWall', 'endsWall', 'tzid', 'allDay'],
  ],
];

function untouchedFields(): string[] {
  const touched = touchedBoxes();
  return SAID_BY.flatMap(([boxes, fields]) => (boxes.some((box) => touched.includes(box)) ? [] : fields));
}

type Times = Pick<EventInput, 'startsWall' | 'endsWall' | 'allDay'>;

/**
 * The times as typed. The card shows one date of a series and a save is of the series: so what was typed moves the whole
 * of it by as much as that date was moved, and what nobody touched stays.
 */
function timesToSave(event: EditedEvent | null, justThisOne: boolean): Times {
  const [start, end] = [eventField('ev-start').value, eventField('ev-end').value];
  // A clock time makes a timed event of one that lasted whole days. On some days, somewhere, midnight is skipped.
  const isDate = (value: string, opened?: string): boolean => value === '' || value === opened || isMidnight(value);
  const allDay = event?.allDay === true && isDate(start, event.openedStart) && isDate(end, event.openedEnd);
  const typed = { startsWall: wallOfField(start), endsWall: end ? wallOfField(end) : null, allDay };
  if (!event?.seriesStart || justThisOne) return typed;
  const { openedStart, openedEnd, seriesStart, seriesEnd } = event;
  const startsWall = wallOfClock(clockMs(seriesStart) + clockMs(start) - clockMs(openedStart));
  if (!typed.endsWall) return { startsWall, endsWall: null, allDay };
  if (seriesEnd && end === openedEnd && start === openedStart) return { startsWall, endsWall: seriesEnd, allDay };
  return { startsWall, endsWall: wallOfClock(clockMs(startsWall) + clockMs(end) - clockMs(start)), allDay };
}

/** What the main process would refuse: said before a date has been taken out of its series. */
function whatIsMissing({ startsWall, endsWall }: Times): string | null {
  if (eventField('ev-summary').value.trim() === '') return 'Give the event a name.';
  if (endsWall && endsWall < startsWall) return 'The event ends before it starts.';
  const chosen = calendarOf(Number(eventPicker('ev-calendar').value));
  return !chosen || chosen.kind === SUBSCRIBED_KIND ? 'Choose one of your own calendars for it.' : null;
}

/** Stores the event and mails nobody. */
export async function saveEvent(justThisOne = false): Promise<void> {
  const { editing } = cal;
  if (eventField('ev-start').value === '') return editorError('An event needs a start time.');
  const times = timesToSave(editing, justThisOne);
  if (editing && justThisOne) {
    const missing = whatIsMissing(times);
    if (missing) return editorError(missing);
  }
  const reminder = eventPicker('ev-reminder').value;
  const id = editing?.id ?? null;
  const event: EventInput = {
    ...times,
    ...(justThisOne ? { id: null, takenFrom: id } : { id }),
    untouched: untouchedFields(),
    calendarId: Number(eventPicker('ev-calendar').value),
    summary: eventField('ev-summary').value,
    location: eventField('ev-location').value,
    description: eventField('ev-notes').value,
    tzid: eventPicker('ev-zone').value || null,
    rrule: justThisOne ? null : eventPicker('ev-repeat').value || null,
    reminderMinutes: reminder === '' ? null : Number(reminder),
    attendees: guestList().map((address) => ({ address, name: null, status: null })),
  };
  await whileEventLocked(() => keep(event, editing, justThisOne));
}

/** Until the card has closed, or says what the guests do not know, nothing of it can be pressed again. */
async function keep(event: EventInput, editing: EditedEvent | null, justThisOne: boolean): Promise<void> {
  if (!(await store(event, editing, justThisOne))) return;
  await showCalendar(event.calendarId);
  await paint();
  const state = editing && (await call(vtr.invitationState(editing.id)).catch(() => null));
  if (!editing || cal.editing !== editing) return;
  if (!state?.told || !state.changedSince) return closeEditor();
  await stayToTell(editing, state.guests, justThisOne);
}

async function store(event: EventInput, editing: EditedEvent | null, justThisOne: boolean): Promise<boolean> {
  const opening = eventOpenings;
  const say = sayingHere();
  if (editing && justThisOne) {
    // First: should the second half fail, a gap is seen, and two meetings on one day are believed.
    const separated = await call(vtr.excludeOccurrence(editing.id, editing.occurrenceAt)).catch(() => null);
    if (!separated) {
      say('That occurrence could not be separated from the series, so nothing was saved.');
      return false;
    }
  }
  try {
    await call(vtr.saveEvent(event));
  } catch (failure) {
    say(why(failure, 'That could not be saved.'));
    return false;
  }
  // Somebody may have closed the card meanwhile and begun another event.
  if (!editing && opening === eventOpenings) closeEditor();
  return true;
}

/** The date that the card stands on, as the event is stored by now. */
function fillStoredTimes({ openedStart, seriesStart }: EditedEvent, { starts_wall, ends_wall }: EventRow): void {
  if (!seriesStart) return;
  const start = clockMs(openedStart) + clockMs(starts_wall) - clockMs(seriesStart);
  const show = (id: string, clock: number): void => {
    eventField(id).value = wallOfClock(clock).slice(0, 16);
  };
  show('ev-start', start);
  if (ends_wall) show('ev-end', start + clockMs(ends_wall) - clockMs(starts_wall));
}

/** The guests hold an older version: the card stays, so that they can be told. */
async function stayToTell(event: EditedEvent, guests: number, justThisOne: boolean): Promise<void> {
  const stored = await call(vtr.event(event.id)).catch(() => null);
  if (cal.editing !== event) return;
  if (justThisOne) {
    // That date is an event of its own now: the card stands for the series, whose guests are to be told.
    for (const id of ['ev-save', 'ev-save-one', 'ev-skip', 'ev-delete', 'ev-export']) $(id).hidden = true;
  } else if (stored) {
    fillFields(stored);
    fillStoredTimes(event, stored);
    paintButtons(stored, false, false);
    // The date that the card was opened on is not one of the series any more.
    const isElsewhere = eventField('ev-start').value.slice(0, 10) !== event.openedStart.slice(0, 10);
    if (isElsewhere) for (const id of ['ev-save-one', 'ev-skip']) $(id).hidden = true;
    Object.assign(event, storedTimes(stored));
  }
  if (stored) void showGuests(stored);
  cardIsSaved();
  editorError(notToldYet(guests, justThisOne), 'note-box');
}

function notToldYet(guests: number, justThisOne: boolean): string {
  if (guests === 0) {
    return 'Saved. Everybody has been taken off this meeting, but the people who were invited still have it. “Cancel and tell guests” is what tells them it is off.';
  }
  return justThisOne
    ? 'Saved. That date has been taken out of the repeating meeting — your guests still have it in their calendars.'
    : 'Saved. This meeting has changed since the invitations went out — your guests still have the old details.';
}

/** Does something to the open event that ends with it, and stays when it was refused. */
async function endWith(deed: (event: EditedEvent) => Promise<unknown>, otherwise: string): Promise<void> {
  const { editing } = cal;
  if (!editing) return;
  const say = sayingHere();
  try {
    await whileEventLocked(() => deed(editing));
  } catch (failure) {
    return say(why(failure, otherwise));
  }
  if (cal.editing === editing) closeEditor();
  await paint();
}

$('ev-save').addEventListener('click', () => void saveEvent(false));
$('ev-save-one').addEventListener('click', () => void saveEvent(true));
$('ev-skip').addEventListener('click', () =>
  endWith(({ id, occurrenceAt }) => call(vtr.excludeOccurrence(id, occurrenceAt)), 'That date could not be skipped.'),
);
onPress($('ev-delete'), () => {
  if (cal.editing && deleteEventArmed.press(String(cal.editing.id))) {
    return endWith(({ id }) => call(vtr.removeEvent(id)), 'That event could not be deleted.');
  }
});
$('ev-export').addEventListener('click', async () => {
  const { editing } = cal;
  if (!editing) return;
  const say = sayingHere();
  try {
    const answer = await whileEventLocked(() => call(vtr.exportEvent(editing.id)));
    if ('saved' in answer) say(`Saved “${answer.summary}” as a calendar file.`, 'fine');
  } catch (failure) {
    say(why(failure, 'That could not be saved.'));
  }
});
