import type {
  AttendeeRow,
  CalendarRow,
  EventRow,
  InviteUndo,
  Ms,
  Occurrence,
  Wall,
} from '@veltrane/desktop-core/records';
import type { SendQueued } from './sending.ts';
import {
  idOrNull,
  ifSent,
  listOf,
  type MessageRef,
  messageRef,
  number,
  numberOrNull,
  record,
  type ShapesOf,
  text,
  textOrNull,
} from './shapes.ts';

export interface Guest {
  address: string;
  name: string | null;
  /** Null: the answer that is stored, or none yet. */
  status: string | null;
}

/** A meeting as the editor saves it. Who organises it, its uid and its status are never a page's to say. */
export interface EventInput {
  /** Null makes a new one. */
  id: number | null;
  calendarId: number;
  summary: string;
  location: string;
  description: string;
  startsWall: Wall;
  endsWall: Wall | null;
  /** Null: this computer's zone. */
  tzid: string | null;
  allDay: boolean;
  rrule: string | null;
  /** Minutes before the start. Left out: as stored. Null: as the settings say. 0: never. */
  reminderMinutes?: number | null;
  /** Replaces the whole list. */
  attendees: Guest[];
  /** The series that a new one was a date of. */
  takenFrom?: number | null;
  /** The names of those fields above that nobody touched: they stay as they are stored by now. */
  untouched?: string[];
}

/** Where a meeting was dragged to. */
export interface EventMove {
  startsWall: Wall;
  endsWall: Wall | null;
  /** The zone that the grid is drawn in. */
  zone: string | null;
}

/** What is left out stays. */
export interface CalendarChanges {
  name?: string;
  /** One of the palette's. */
  colour?: string;
  visible?: boolean;
}

export interface ZoneList {
  /** This computer's. */
  here: string;
  /** Every zone, this computer's first. */
  zones: string[];
}

/** A stored event, not one occurrence of it: a weekly meeting is found once. */
export interface FoundEvent
  extends Pick<
    EventRow,
    | 'id'
    | 'calendar_id'
    | 'uid'
    | 'summary'
    | 'location'
    | 'starts_wall'
    | 'ends_wall'
    | 'tzid'
    | 'all_day'
    | 'rrule'
    | 'status'
    | 'first_at'
  > {
  /** The calendar's name. */
  calendar: string;
}

export interface EventSearchResult {
  events: FoundEvent[];
  reason: 'ok' | 'nothing' | 'too-short';
}

export interface CalendarImportResult {
  added: number;
  skipped: number;
  /** How many of the skipped cannot be read. Left out when there are none. */
  unreadable?: number;
  /** What the file calls its calendar, or empty. */
  name: string;
}

/** What the guests were last told, against the meeting as it is now. */
export interface InvitationState {
  told: boolean;
  changedSince: boolean;
  /** Its time is another one. */
  rescheduled: boolean;
  guests: number;
}

export interface InvitationSent extends SendQueued {
  /** The mailbox that queued it: the one that invited them first. */
  accountId: number;
  invited: number;
  /** Guests whose answers were set back, because the time is another one. */
  askedAgain: number;
  entryId: number;
  /** An invitation to this meeting had gone out before. */
  update: boolean;
  /** For `forgetInvited`, when the message is taken back. */
  undo: InviteUndo;
  eventId: number;
}

export interface CancellationSent extends SendQueued {
  told: number;
  /** Whether the meeting was marked as cancelled here. */
  marked: boolean;
}

/** Not applied and without a reason: that answer was recorded already. */
export type ReplyApplied =
  | { applied: boolean; reason?: undefined; eventId: number; who: string; status: string }
  | {
      applied: false;
      reason:
        | 'not-a-reply'
        | 'unknown-event'
        | 'subscribed-calendar'
        | 'no-attendee'
        | 'not-a-guest'
        /** The meeting was moved after they were asked. */
        | 'earlier-time'
        /** It answers one date of a series, and the guest list is the whole series'. */
        | 'one-date';
    };

export type CancellationApplied =
  | { applied: true; eventId: number; summary: string }
  | { applied: false; reason: 'not-a-cancellation' | 'unknown-event' | 'subscribed-calendar' | 'other-organiser' }
  /** `held` is the version of the meeting that is kept here. */
  | { applied: false; reason: 'already-cancelled' | 'stale-sequence'; eventId: number; held: number };

/** Times go in as a wall clock with its zone and come back as instants. Pages never convert. */
export interface CalendarOperations {
  calendars(): CalendarRow[];
  /** The colours that a calendar may have. */
  calendarPalette(): { colours: string[] };
  /** Without a colour it takes the palette's next. */
  addCalendar(name: string, colour?: string | null): { id: number };
  updateCalendar(id: number, changes: CalendarChanges): { changed: number };
  removeCalendar(id: number): { removed: number };

  /** What overlaps the span. Without a list of calendars: in those that are visible. */
  occurrences(from: Ms, to: Ms, calendarIds?: number[] | null): Occurrence[];
  /** Events that lie on damaged parts of the file, as the last look at the grid found. */
  unreadableEvents(): number;
  event(id: number): (EventRow & { attendees: AttendeeRow[] }) | null;
  saveEvent(event: EventInput): { id: number; uid: string };
  /** Changes the two times and nothing else. */
  moveEvent(id: number, target: EventMove): { id: number; uid: string; startsWall: Wall; endsWall: Wall | null };
  removeEvent(id: number): { removed: boolean };
  /** Leaves one occurrence, named by its start, out of a series. */
  excludeOccurrence(id: number, startsAt: Ms): { changed: boolean };
  zones(): ZoneList;
  searchEvents(words: string): EventSearchResult;

  exportEvent(id: number): { saved: true; path: string; summary: string } | { cancelled: true };
  importCalendar(): CalendarImportResult | { cancelled: true };

  /** To the guests of the stored meeting. */
  sendInvitations(accountId: number, eventId: number, note?: string): InvitationSent;
  cancelMeeting(accountId: number, eventId: number, note?: string): CancellationSent;
  /** Records the guest's answer that this message brought. What it says is read from the stored message. */
  applyReply(accountId: number, message: MessageRef): ReplyApplied;
  applyCancellation(accountId: number, message: MessageRef): CancellationApplied;
  invitationState(eventId: number): InvitationState;
  /** Answers that came by mail and are not on the meeting yet. */
  repliesWaiting(eventId: number): { count: number; who: { address: string; status: string }[] };
  recordWaitingReplies(eventId: number): { recorded: number; of: number };
  /** `answers` counts those that were put back. */
  forgetInvited(eventId: number, undo: InviteUndo): { invited: number | null; when: string | null; answers: number };
}

export const calendarOperations: ShapesOf<CalendarOperations> = {
  calendars: [],
  calendarPalette: [],
  addCalendar: [text, textOrNull],
  updateCalendar: [
    number,
    record<CalendarChanges>({ name: ifSent(text), colour: ifSent(text), visible: ifSent(Boolean) }),
  ],
  removeCalendar: [number],
  occurrences: [number, number, (value) => (Array.isArray(value) ? value.map(Number) : null)],
  unreadableEvents: [],
  event: [number],
  saveEvent: [
    record<EventInput>({
      id: idOrNull,
      calendarId: number,
      summary: text,
      location: text,
      description: text,
      startsWall: text,
      endsWall: textOrNull,
      tzid: textOrNull,
      allDay: Boolean,
      rrule: textOrNull,
      reminderMinutes: ifSent(numberOrNull),
      attendees: listOf(record<Guest>({ address: text, name: textOrNull, status: textOrNull })),
      takenFrom: ifSent(idOrNull),
      untouched: ifSent(listOf(text)),
    }),
  ],
  moveEvent: [number, record<EventMove>({ startsWall: text, endsWall: textOrNull, zone: textOrNull })],
  removeEvent: [number],
  excludeOccurrence: [number, number],
  zones: [],
  searchEvents: [text],
  exportEvent: [number],
  importCalendar: [],
  sendInvitations: [number, number, text],
  cancelMeeting: [number, number, text],
  applyReply: [number, messageRef],
  applyCancellation: [number, messageRef],
  invitationState: [number],
  repliesWaiting: [number],
  recordWaitingReplies: [number],
  forgetInvited: [
    number,
    record<InviteUndo>({
      sequence: numberOrNull,
      when: textOrNull,
      asked: ifSent(numberOrNull),
      sent: ifSent(number),
      answers: listOf(record({ address: text, status: text })),
    }),
  ],
};
