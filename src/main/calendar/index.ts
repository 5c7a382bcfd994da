import {
  type AttendeeRow,
  allZones,
  type CalendarRow,
  type EventRow,
  localZone,
  type Ms,
  type Occurrence,
  of,
  Refusal,
  readZoneAnew,
  type Store,
} from '@veltrane/desktop-core';
import type {
  CalendarChanges,
  CalendarImportResult,
  EventSearchResult,
  ZoneList,
} from '../../bridge/operations/calendar.ts';
import * as answers from './answers.ts';
import * as cancellations from './cancellations.ts';
import * as events from './events.ts';
import * as files from './files.ts';
import * as invites from './invites.ts';

/** The colours that a calendar of the person's own may have. Every new one takes the next. */
export const COLOURS = ['#10b981', '#3b82f6', '#f59e0b', '#ef4444', '#8b5cf6', '#14b8a6'] as const;

/** The kind of a calendar that is a copy of somebody else's published file. */
export const SUBSCRIBED = 'subscribed';

export interface CalendarParts {
  store: Store;
  log?: (line: string) => void;
}

/** A stored meeting with its guests. */
export type Meeting = EventRow & { attendees: AttendeeRow[] };

/**
 * The person's calendars. Times travel as a wall clock with its zone, never as an instant, so that a meeting months away
 * keeps its hour when the clocks change. Nothing is ever written into a subscribed calendar: its next refresh would undo
 * it.
 */
export class Calendar {
  readonly store: Store;
  readonly log: (line: string) => void;

  constructor({ store, log }: CalendarParts) {
    this.store = store;
    this.log = log ?? (() => {});
  }

  /** There is always one to put an event into. */
  calendars(): CalendarRow[] {
    const held = this.store.calendars();
    if (held.length > 0) return held;
    this.#addPersonal();
    return this.store.calendars();
  }

  palette(): string[] {
    return [...COLOURS];
  }

  addCalendar(name: string, colour: string | null = null): { id: number } {
    const chosen = COLOURS.find((each) => each === colour) ?? COLOURS[this.store.calendars().length % COLOURS.length];
    return { id: this.store.addCalendar({ name: named(name), colour: chosen ?? COLOURS[0] }) };
  }

  updateCalendar(id: number, { name, colour, visible }: CalendarChanges): { changed: number } {
    if (name !== undefined && this.isSubscribed(id)) {
      throw new Refusal(
        'SUBSCRIBED',
        'That is a calendar you subscribe to. Rename it where you manage subscriptions, so the new name survives the next refresh.',
      );
    }
    const changes: CalendarChanges = {};
    if (name !== undefined) changes.name = named(name);
    if (colour !== undefined) {
      if (!COLOURS.some((each) => each === colour)) {
        throw new Refusal('BAD_COLOUR', 'That is not a colour a calendar can be.');
      }
      changes.colour = colour;
    }
    if (visible !== undefined) changes.visible = visible;
    return { changed: Object.keys(changes).length === 0 ? 0 : this.store.updateCalendar(id, changes) };
  }

  removeCalendar(id: number): { removed: number } {
    if (this.isSubscribed(id)) {
      throw new Refusal('SUBSCRIBED', 'That is a calendar you subscribe to. Unsubscribe from it instead.');
    }
    if (this.store.calendars().length <= 1) {
      throw new Refusal('LAST_CALENDAR', 'This is your only calendar. Make another one before removing it.');
    }
    return { removed: this.store.removeCalendar(id) };
  }

  isSubscribed(calendarId: number): boolean {
    return this.store.calendars().some(({ id, kind }) => id === calendarId && kind === SUBSCRIBED);
  }

  /** `deed` is what would be lost, as in "deleting an event". */
  refuseIfSubscribed(calendarId: number, deed: string): void {
    if (!this.isSubscribed(calendarId)) return;
    throw new Refusal(
      'SUBSCRIBED',
      `That calendar is one you subscribe to, so ${deed} here would be undone the next time it refreshes. Copy the event to one of your own calendars instead.`,
    );
  }

  /** Where a meeting goes that names no calendar. When only subscriptions are left, one is made. */
  writableCalendar(): number {
    const own = this.calendars().find(({ kind }) => kind !== SUBSCRIBED);
    if (own) return own.id;
    this.log('no calendar of your own to put a meeting in — making one');
    return this.#addPersonal();
  }

  #addPersonal(): number {
    return this.store.addCalendar({ name: 'Personal', colour: COLOURS[0] });
  }

  zones(): ZoneList {
    readZoneAnew();
    const here = localZone();
    return { here, zones: [here, ...allZones().filter((zone) => zone !== here)] };
  }

  occurrences(from: Ms, to: Ms, calendarIds: number[] | null = null): Occurrence[] {
    const asked = { from, to, calendarIds: calendarIds?.length ? calendarIds : null };
    return this.store.leniently((store) => store.occurrences(asked));
  }
  /** Events that lie on damaged parts of the file: no view and no copy has them. */
  unreadable(): number {
    return this.store.unreadable().events;
  }
  event(id: number): Meeting | null {
    return this.store.getEvent(id);
  }
  saveEvent = of(this, events.saveEvent);
  moveEvent = of(this, events.moveEvent);
  removeEvent = of(this, events.removeEvent);
  excludeOccurrence = of(this, events.excludeOccurrence);

  search(words: string, options: { limit?: number } = {}): EventSearchResult {
    return this.store.leniently((store) => files.search({ store }, words, options));
  }
  fileForEvent = of(this, files.fileForEvent);
  importFile(text: string, options: files.ImportOptions = {}): Promise<CalendarImportResult> {
    return files.importFile(this, text, options);
  }

  invitation(eventId: number, from: string, options: invites.InvitationOptions = {}): invites.BuiltInvitation {
    return invites.invitation(this, eventId, from, options);
  }
  invitationState = of(this, invites.invitationState);
  inviteRecord = of(this, invites.inviteRecord);
  markInvited = of(this, invites.markInvited);
  askAgain = of(this, invites.askAgain);
  forgetInvited = of(this, invites.forgetInvited);
  reassertInvited = of(this, invites.reassertInvited);

  /** Puts the person's answer to an invitation into their own calendar. */
  applyAnswer = of(this, answers.applyAnswer);
  applyReply = of(this, answers.applyReply);
  repliesWaiting = of(this, answers.repliesWaiting);
  recordWaitingReplies = of(this, answers.recordWaitingReplies);
  /** The organiser's message that calls a meeting, or one date of it, off. */
  applyCancellation = of(this, cancellations.applyCancellation);
}

function named(name: string): string {
  const trimmed = name.trim();
  if (trimmed === '') throw new Refusal('NO_NAME', 'Give the calendar a name.');
  return trimmed;
}
