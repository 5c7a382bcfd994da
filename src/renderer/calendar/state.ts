import type { CalendarRow, Occurrence } from '@veltrane/desktop-core/records';
import type { FeedsStatus } from '../../bridge/operations/feeds.ts';

/** The kind of a calendar that is a copy of somebody else's published file. */
export const SUBSCRIBED_KIND = 'subscribed';

/** What is known of subscriptions before anybody has answered. */
export const NO_FEEDS: FeedsStatus = { available: false, reason: null, running: false, feeds: 0, list: [] };

/** The stored event that the card is open on. */
export interface EditedEvent {
  id: number;
  uid: string;
  /** The start of the date that was opened. */
  occurrenceAt: number;
  recurring: boolean;
  allDay: boolean;
  seriesStart: string | null;
  seriesEnd: string | null;
  rrule: string | null;
  /** What the fields held when the card had opened. */
  openedStart: string;
  openedEnd: string;
}

/** What the calendar view knows. One object for the page's life: checks read it as `VtrCalendar.state`. */
export const cal = {
  /** The first day of the month on screen. */
  cursor: null as number | null,
  calendars: [] as CalendarRow[],
  /** Calendars put away, by id. */
  hidden: new Set<number>(),
  /** The picked day. It stays picked over steps and changes of scale. */
  day: null as string | null,
  /** The day that the view last took for today. */
  today: null as string | null,
  scale: 'month' as 'month' | 'week',
  /** The Monday of the week on screen. */
  weekOf: null as number | null,
  /** The week has been scrolled to the working day once. */
  scrolled: false,
  /** By `occurrenceKey`: what is on screen now. */
  drawn: new Map<string, Occurrence>(),
  zone: 'UTC',
  editing: null as EditedEvent | null,
  feeds: NO_FEEDS,
  subscribed: new Set<number>(),
  noteTimer: undefined as ReturnType<typeof setTimeout> | undefined,
};

/** Every date of a series shares one event, so the start belongs to the key. */
export const occurrenceKey = ({ eventId, startsAt }: Pick<Occurrence, 'eventId' | 'startsAt'>): string =>
  `${eventId}@${startsAt}`;

export const calledOff = (occurrence: { status?: string } | null): boolean =>
  (occurrence?.status ?? '').trim().toUpperCase() === 'CANCELLED';

export const calendarOf = (id: number): CalendarRow | undefined => cal.calendars.find((each) => each.id === id);

export const colourOf = (calendarId: number): string => calendarOf(calendarId)?.colour ?? '#10b981';
