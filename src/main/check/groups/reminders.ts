/*
 * Adds a meeting that is about to begin, catches its notice before it reaches the desktop, and
 * sends that notice to the page as a click would. The same meeting is then removed behind the
 * page, so it has to live until that step. The last part uses another event and follows its
 * reminder lead through the card, the calendar file and the stored value.
 */
import { localZone, wallOf, zonePartsAt } from '@veltrane/desktop-core';
import type { MeetingNotice } from '../../desktop/notifier.ts';
import { built } from '../../frame.ts';
import { send } from '../../windows/push.ts';
import { type CheckTools, replaced } from '../tools.ts';
import { addMeeting, dentist, openDentist, saveMeeting } from './calendar-steps.ts';

const MEETING = 'Reminder rehearsal';
const MINUTE = 60_000;

/** A meeting is mentioned once before it begins and opens from there, and each can have a lead of its own. */
export async function reminders(t: CheckTools): Promise<void> {
  // Cutting to 16 characters drops the seconds, and `:00` is added when the meeting is saved. At
  // 14:10:40 the start becomes 14:14:00 and the end 14:59:00. The short form is also what the
  // card's fields are compared with.
  const [begins, ends] = [4, 49].map((minutes) =>
    wallOf(zonePartsAt(Date.now() + minutes * MINUTE, localZone())).slice(0, 16),
  );
  // The program looks by itself too, so nothing may wait between this and the look.
  const id = addMeeting({ summary: MEETING, startsWall: `${begins}:00`, endsWall: `${ends}:00` });
  const notice = checkMentioned(t, id);
  if (notice) await checkOpened(t, notice, `${MEETING}, ${begins} to ${ends}`);
  await checkGone(t, id);
  await checkOwnLead(t);
}

/**
 * Runs the engine twice in a row with `announce` replaced by a collector. The notice is returned
 * for the next step, or `undefined` if none came, and then the opening is not tried.
 */
function checkMentioned(t: CheckTools, id: number): MeetingNotice | undefined {
  const engine = built('reminders');
  const notices: MeetingNotice[] = [];
  using _desktop = replaced(engine, { announce: (notice) => notices.push(notice) });
  const { reason } = engine.tick();
  const again = engine.tick();
  // Looked up by id, because other meetings may be due as well.
  const mine = notices.find(({ eventId }) => eventId === id);
  // Three is right too, since the start lost its seconds: from 14:10:40 to 14:14:00 is 3 minutes
  // and 20 seconds.
  t.say(mine?.minutesAway === 4 || mine?.minutesAway === 3, 'a meeting four minutes away is mentioned', reason);
  t.say(again.announced === 0, '⛔ and only once', again.announced);
  return mine;
}

const onCard = (t: CheckTools): Promise<string> =>
  t.page(({ $ }) => {
    // The result has the same form as the text that the caller builds from the name and the two
    // cut times, so one comparison covers all three fields.
    const [what, starts, ends] = ['ev-summary', 'ev-start', 'ev-end'].map((id) => $(id, HTMLInputElement).value);
    return `${what}, ${starts} to ${ends}`;
  });

/** Sends what a click on the notification sends. */
async function checkOpened(t: CheckTools, notice: MeetingNotice, meeting: string): Promise<void> {
  // Starts from the mail view, so that the message has to bring up the calendar as well as the
  // card.
  await t.press('[data-view="mail"]');
  send('vtr:show-meeting', notice);
  const isOpen = await t.until(({ $ }) => $('event-editor').offsetHeight > 0 && $('calendar').offsetHeight > 0);
  const card = await onCard(t);
  t.say(isOpen && card === meeting, '⭐ a click on the reminder opens that meeting in the calendar', card);

  // The card must be closed first, or the next wait would be met by the one that is already open.
  await t.press('#event-close');
  const { eventId, startsAt } = notice;
  t.window.webContents.send('vtr:show-meeting', { eventId, startsAt });
  t.say(await t.until(({ $ }) => $('event-editor').offsetHeight > 0), 'also when it does not know the end');
  await t.press('#event-close');
}

async function checkGone(t: CheckTools, id: number): Promise<void> {
  const calendar = built('calendar');
  // Read before the removal, since afterwards the event can no longer tell which calendar it was
  // in.
  const calendarId = calendar.event(id)?.calendar_id ?? 0;
  const isDrawn = () => t.page(({ $ }, title) => $('calendar').textContent.includes(title), MEETING);
  calendar.removeEvent(id);
  // The title must still be drawn after the removal. Otherwise its going could not be put down to
  // the message sent next.
  const before = await isDrawn();
  send('vtr:calendar-changed', { calendarId, kept: 0, removed: 1, flattened: 0 });
  const isGone = await t.until(({ $ }, title) => !$('calendar').textContent.includes(title), MEETING);
  t.say(before && isGone, 'what changes behind the page goes from it as soon as it is told');
}

async function checkOwnLead(t: CheckTools): Promise<void> {
  const calendar = built('calendar');
  const { id } = dentist();
  /** Answers what the card offered before. */
  const choose = async (lead: string): Promise<string> => {
    // Opens the card afresh, so the old choice is read from what was saved and each call checks
    // the one before it.
    await openDentist(t);
    const before = await t.page(({ $ }, value) => {
      const picker = $('ev-reminder', HTMLSelectElement);
      const was = picker.selectedOptions[0]?.textContent ?? '';
      picker.value = value;
      return was;
    }, lead);
    await saveMeeting(t);
    return before;
  };
  const usual = await choose('2880');
  t.say(usual === 'As usual', 'a meeting follows the setting until it has a lead of its own', usual);
  // The first line that starts with TRIGGER is taken. The minus sign means before the start, and
  // 2880 minutes are 48 hours, which the card calls 2 days.
  const [trigger] = /^TRIGGER.*$/m.exec(calendar.fileForEvent(id).ics) ?? [];
  t.say(trigger?.trim() === 'TRIGGER:-PT2880M', 'its own is in the file that others get', trigger);
  const own = await choose('0');
  t.say(own === '2 days before', 'the card shows it again', own);
  // Zero and `null` are kept apart: 0 is a lead of its own that means no reminder, `null` follows
  // the setting. The strict comparison also fails when the event is missing.
  t.say(calendar.event(id)?.reminder_minutes === 0, 'it can be never');
  await choose('');
  const stored = calendar.event(id)?.reminder_minutes;
  t.say(stored === null, '⛔ and "As usual" is no lead of its own, not never', stored);
}
