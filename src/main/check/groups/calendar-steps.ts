import type { EventInput } from '../../../bridge/operations/calendar.ts';
import type { Meeting } from '../../calendar/index.ts';
import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';

/** Stores one in the person's first calendar, which draws nothing by itself. Answers its number. */
export function addMeeting(
  meeting: Pick<EventInput, 'summary' | 'startsWall' | 'endsWall'> & Partial<EventInput>,
): number {
  const calendar = built('calendar');
  const plain = { id: null, location: '', description: '', tzid: null, allDay: false, rrule: null, attendees: [] };
  return calendar.saveEvent({ ...plain, calendarId: calendar.writableCalendar(), ...meeting }).id;
}

/** The sample meeting of today that has guests, as it is stored now. */
export function dentist(): Meeting {
  const store = built('store');
  const meeting = store.getEvent(store.eventByUid('dentist@seed')?.id ?? 0);
  if (!meeting) throw new Error('The meeting with guests is gone.');
  return meeting;
}

/** What the meeting holds of its guests' answers. */
export const storedAnswers = (): string =>
  dentist()
    .attendees.map(({ partstat }) => partstat)
    .join(', ');

/** Reads the calendar anew and draws it, with no card over it. */
export async function showCalendar(t: CheckTools): Promise<void> {
  await t.press('#event-close');
  await t.page(({ VtrCalendar }) => VtrCalendar.showView('calendar'));
}

/** Opens it as a person does: its day, then its row there. */
export async function openDentist(t: CheckTools): Promise<boolean> {
  await showCalendar(t);
  await t.press(`#cal-grid [data-day="${dentist().starts_wall.slice(0, 10)}"]`);
  const isListed = await t.pressNamed('#cal-day-list .cal-event', 'Dentist');
  return isListed && t.until(({ $ }) => $('event-editor').offsetHeight > 0);
}

/** Presses Save, and answers whether the card has closed over it. */
export async function saveMeeting(t: CheckTools): Promise<boolean> {
  await t.press('#ev-save');
  return t.until(({ $ }) => $('event-editor').offsetHeight === 0);
}
