/*
 * Puts a fortnightly meeting into the calendar, edits it through the card from one of its later
 * dates, then skips another date and reads the invitation that results. It works from two sides:
 * the page is used to open, change and skip, and the calendar object is asked what was stored. The
 * edit comes before the guests are marked as told, so that the skip is the one change they have
 * not heard of. The meeting is removed at the end.
 */
import { built } from '../../frame.ts';
import { COLLEAGUE } from '../seed.ts';
import type { CheckTools } from '../tools.ts';
import { addMeeting, saveMeeting, showCalendar } from './calendar-steps.ts';

/** None that the card's picker offers. */
const RULE = 'FREQ=WEEKLY;INTERVAL=2;BYDAY=TH';
/**
 * A Thursday, as RULE asks. The dates that follow are 19 March and 2 April, and London's clocks go
 * forward between those two, on 29 March.
 */
const FIRST = '2026-03-05T10:00:00';

/** Looking at one date of a series, or taking it out, leaves the rest as it was. */
export async function series(t: CheckTools): Promise<void> {
  const calendar = built('calendar');
  const id = addMeeting({
    summary: 'Fortnightly stand-up',
    location: 'Room 1',
    startsWall: FIRST,
    endsWall: '2026-03-05T10:30:00',
    tzid: 'Europe/London',
    rrule: RULE,
    attendees: [{ address: COLLEAGUE.address, name: 'Maya', status: 'ACCEPTED' }],
  });
  await checkSaved(t, id);

  // Comes after checkSaved, because that changes the event and the sequence is read as it stands
  // now.
  calendar.markInvited(id, calendar.event(id)?.sequence ?? 0);
  t.say(!calendar.invitationState(id).changedSince, 'guests who were told of a series are not behind');
  // The clocks have changed since the first one.
  const isOffered = await openDate(t, id, Date.UTC(2026, 3, 2, 9));
  await t.press('#ev-skip');
  await t.until(({ $ }) => $('event-editor').offsetHeight === 0);
  t.say(isOffered && calendar.invitationState(id).changedSince, 'once a date is skipped, they are');
  const { ics } = calendar.invitation(id, COLLEAGUE.address);
  // The date opened was 2 April at 09:00 UTC, which is 10:00 in London in summer. The line
  // therefore has to end in 100000; counted in UTC it would end in 090000.
  const [skipped] = /^EXDATE.*$/m.exec(ics) ?? [];
  t.say(
    skipped?.trim() === 'EXDATE;TZID=Europe/London:20260402T100000',
    '⛔ the next invitation leaves out that date by the clock of the meeting',
    skipped,
  );
  calendar.removeEvent(id);
  await showCalendar(t);
}

/** Answers whether that date can be skipped. */
async function openDate(t: CheckTools, eventId: number, startsAt: number): Promise<boolean> {
  // Half an hour in milliseconds, 1,800,000, the same length as the meeting that was added.
  const endsAt = startsAt + 30 * 60_000;
  await t.page(({ VtrCalendar }, occurrence) => VtrCalendar.openEvent(occurrence), { eventId, startsAt, endsAt });
  return t.page(({ $ }) => $('ev-skip').offsetHeight > 0);
}

async function checkSaved(t: CheckTools, id: number): Promise<void> {
  // The second date, 19 March, when UTC and London still agree. A later date is opened on purpose:
  // had it been the first, a save that moved the start to the open date would go unseen.
  await openDate(t, id, Date.UTC(2026, 2, 19, 10));
  const rule = await t.page(({ $ }) => {
    $('ev-location', HTMLInputElement).value = 'Room 2';
    return $('ev-repeat', HTMLSelectElement).value;
  });
  t.say(rule === RULE, 'the card keeps a repeat that it has no words for', rule);
  await saveMeeting(t);
  const stored = built('calendar').event(id);
  t.say(stored?.location === 'Room 2', 'a change to a series is stored', stored?.location);
  t.say(stored?.rrule === RULE, '⛔ it repeats as before', stored?.rrule);
  t.say(
    stored?.starts_wall === FIRST,
    '⛔ and from its first date, not from the one that was open',
    stored?.starts_wall,
  );
}
