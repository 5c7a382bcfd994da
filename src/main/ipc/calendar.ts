import { parse } from 'node:path';
import type { CalendarOperations } from '../../bridge/operations/calendar.ts';
import { cancelMeeting, sendInvitations } from '../calendar/send.ts';
import { readPicked } from '../files/read-picked.ts';
import { writeWhole } from '../files/write-whole.ts';
import { built } from '../frame.ts';
import { safeFilename } from '../mailbox/file-kinds.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import { send } from '../windows/push.ts';
import type { HandlersOf } from './handlers.ts';

export const calendarHandlers: HandlersOf<CalendarOperations> = {
  calendars: () => built('calendar').calendars(),
  calendarPalette: () => ({ colours: built('calendar').palette() }),
  addCalendar: (name, colour) => built('calendar').addCalendar(name, colour),
  updateCalendar: (id, changes) => built('calendar').updateCalendar(id, changes),
  removeCalendar: (id) => built('calendar').removeCalendar(id),
  occurrences: (from, to, calendarIds) => built('calendar').occurrences(from, to, calendarIds),
  unreadableEvents: () => built('calendar').unreadable(),
  event: (id) => built('calendar').event(id),
  saveEvent: (event) => built('calendar').saveEvent(event),
  moveEvent: (id, target) => built('calendar').moveEvent(id, target),
  removeEvent: (id) => built('calendar').removeEvent(id),
  excludeOccurrence: (id, startsAt) => built('calendar').excludeOccurrence(id, startsAt),
  zones: () => built('calendar').zones(),
  searchEvents: (words) => built('calendar').search(words),

  async exportEvent(id) {
    const { summary, ics } = built('calendar').fileForEvent(id);
    const path = await askWhereToSave({
      title: 'Save this event',
      defaultPath: `${parse(safeFilename(summary || 'event', 0)).name}.ics`,
      filters: [{ name: 'Calendar', extensions: ['ics'] }],
    });
    if (!path) return { cancelled: true };
    await writeWhole(path, ics);
    return { saved: true, path, summary };
  },
  async importCalendar() {
    const [file] = await askForFiles({
      title: 'Open a calendar file',
      filters: [{ name: 'Calendar', extensions: ['ics', 'ical', 'ifb'] }],
      properties: ['openFile', 'dontAddToRecent'],
    });
    if (!file) return { cancelled: true };
    return built('calendar').importFile((await readPicked(file)).toString('utf8'));
  },

  sendInvitations: (accountId, eventId, note = '') =>
    sendInvitations(built('calendar'), built('mailbox'), { accountId, eventId, note }),
  cancelMeeting: (accountId, eventId, note = '') =>
    cancelMeeting(built('calendar'), built('mailbox'), { accountId, eventId, note }),
  applyReply: async (accountId, message) =>
    built('calendar').applyReply(await built('mailbox').invite(accountId, message)),
  async applyCancellation(accountId, message) {
    const answer = built('calendar').applyCancellation(await built('mailbox').invite(accountId, message));
    if (answer.applied) send('vtr:calendar-changed', null);
    return answer;
  },
  invitationState: (eventId) => built('calendar').invitationState(eventId),
  repliesWaiting(eventId) {
    const { waiting } = built('calendar').repliesWaiting(eventId);
    return { count: waiting.length, who: waiting.map(({ address, status }) => ({ address, status })) };
  },
  recordWaitingReplies: (eventId) => built('calendar').recordWaitingReplies(eventId),
  forgetInvited: (eventId, undo) => built('calendar').forgetInvited(eventId, undo),
};
