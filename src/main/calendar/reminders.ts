import { type Ms, messageOf, type Occurrence, type Store } from '@veltrane/desktop-core';
import type { MeetingNotice } from '../desktop/notifier.ts';

/** After a laptop wakes: a meeting that has just begun is worth a word, one well under way is not. */
const STILL_WORTH_SAYING_MINUTES = 5;
const FORGET_AFTER_MS = 24 * 60 * 60 * 1000;
const MINUTE = 60_000;

export interface RemindersOptions {
  store: Store;
  /** Minutes before a meeting. 0 or less, or no number: no reminders at all. */
  leadMinutes: () => number;
  announce: (meeting: MeetingNotice) => void;
  log?: (...words: unknown[]) => void;
}

/** Tells of each date of a meeting once, before it begins. Both seams are looked up at each use. */
export class Reminders {
  announce: RemindersOptions['announce'];
  leadMinutes: RemindersOptions['leadMinutes'];
  /** "<eventId>:<startsAt>" of what was told, with its start. A restart forgets it: told again is help, not noise. */
  readonly said = new Map<string, Ms>();
  #lookedAt = 0;
  readonly #store: Store;
  readonly #log: NonNullable<RemindersOptions['log']>;

  constructor({ store, leadMinutes, announce, log }: RemindersOptions) {
    this.#store = store;
    this.leadMinutes = leadMinutes;
    this.announce = announce;
    this.#log = log ?? (() => {});
  }

  tick(at: Ms = Date.now()): { announced: number; reason: 'off' | 'ok' } {
    const lead = Number(this.leadMinutes());
    if (!(lead > 0 && Number.isFinite(lead))) return { announced: 0, reason: 'off' };
    // Told under a clock that was ahead, it was told at the wrong time.
    if (at < this.#lookedAt) this.said.clear();
    this.#lookedAt = at;
    for (const [key, startsAt] of this.said) if (startsAt < at - FORGET_AFTER_MS) this.said.delete(key);
    const due = this.#store
      .leniently((store) =>
        store.occurrences({
          from: at - STILL_WORTH_SAYING_MINUTES * MINUTE,
          to: at + Math.max(lead, longestLead(store)) * MINUTE,
        }),
      )
      .filter((occurrence) => !this.said.has(keyOf(occurrence)) && isDue(occurrence, at, lead));
    for (const occurrence of due) this.#tell(occurrence, at);
    return { announced: due.length, reason: 'ok' };
  }

  #tell(occurrence: Occurrence, at: Ms): void {
    const { eventId, summary, startsAt, endsAt } = occurrence;
    this.said.set(keyOf(occurrence), startsAt);
    const minutesAway = Math.round((startsAt - at) / MINUTE);
    try {
      this.announce({ eventId, summary: summary || '(no title)', startsAt, endsAt, minutesAway });
    } catch (failure) {
      this.#log(`could not announce a meeting: ${messageOf(failure)}`);
    }
  }
}

/** Two days' warning must be looked for two days ahead. Without one, a look reads a quarter of an hour. */
function longestLead(store: Store): number {
  const longest = store.sql('SELECT MAX(reminder_minutes) FROM events WHERE reminder_minutes > 0').pluck().get();
  return Number(longest) || 0;
}

const keyOf = ({ eventId, startsAt }: Occurrence): string => `${eventId}:${startsAt}`;

/** A meeting's own lead counts before the setting's. Its 0 means never this one. */
function isDue({ status, allDay, reminderMinutes, startsAt }: Occurrence, at: Ms, usual: number): boolean {
  if (allDay || status.trim().toUpperCase() === 'CANCELLED') return false;
  const lead = reminderMinutes ?? usual;
  return lead > 0 && startsAt - at <= lead * MINUTE && at - startsAt <= STILL_WORTH_SAYING_MINUTES * MINUTE;
}
