import { type EventRow, movedDates, movedDateUid, type ParsedInvite } from '@veltrane/desktop-core';
import type { CancellationApplied } from '../../bridge/operations/calendar.ts';
import type { Calendar } from './index.ts';
import { noteCalledOff } from './sent-invitations.ts';
import { isFromOrganiser, leaveOut, versionOf } from './series.ts';

/** A meeting that is called off stays in the calendar, so that whoever planned a day around it sees that it is off. */
export function applyCancellation(calendar: Calendar, message: ParsedInvite | null): CancellationApplied {
  const { store, log } = calendar;
  if (!message?.uid || message.method !== 'CANCEL') return { applied: false, reason: 'not-a-cancellation' };
  const { recurrence: date } = message;
  const series = store.eventByUid(message.uid);
  // Somebody may be invited to one date of a series only.
  const event = series ?? (date === null ? null : store.eventByUid(movedDateUid(message.uid, date)));
  if (!event) return { applied: false, reason: 'unknown-event' };
  if (calendar.isSubscribed(event.calendar_id)) {
    log(`cancellation for ${message.uid} ignored: that uid is in a subscribed calendar`);
    return { applied: false, reason: 'subscribed-calendar' };
  }
  if (!isFromOrganiser(event, message)) return { applied: false, reason: 'other-organiser' };
  // One that names no version is of the newest.
  const sequence = message.versioned ? message.sequence : versionOf(event);
  const refused = store.transaction(() =>
    series && date !== null ? cancelDate(calendar, series, date, sequence) : cancelWhole(calendar, event, sequence),
  );
  if (refused) {
    log(`cancellation for ${message.uid} not applied: ${refused.reason}`);
    return { applied: false, eventId: event.id, ...refused };
  }
  log(`cancellation applied to ${message.uid}`);
  return { applied: true, eventId: event.id, summary: event.summary };
}

interface NotCancelled {
  reason: 'already-cancelled' | 'stale-sequence';
  /** The version held here. */
  held: number;
}

function cancelWhole({ store }: Calendar, event: EventRow, sequence: number): NotCancelled | null {
  const answer = store.cancelEvent(event.id, { sequence });
  if (!answer.changed) return { reason: answer.reason, held: answer.held };
  for (const { id } of movedDates(store, event))
    store.sql("UPDATE events SET status = 'CANCELLED' WHERE id = ?").run(id);
  store.refreshEventSpan(event.id);
  return null;
}

/** The other dates of the series go on. */
function cancelDate({ store }: Calendar, series: EventRow, date: number, sequence: number): NotCancelled | null {
  const held = versionOf(series);
  if (sequence < held) return { reason: 'stale-sequence', held };
  const moved = movedDates(store, series).filter(({ at }) => at === date);
  for (const { id } of moved) store.removeEvent(id);
  const excluded = leaveOut(store, series, date);
  return excluded || moved.length > 0 ? null : { reason: 'already-cancelled', held };
}

/** The person calls off a meeting of their own. Answers whether it was not off already. */
export function callOff(calendar: Calendar, eventId: number, sequence: number): boolean {
  const { store, log } = calendar;
  const event = store.getEvent(eventId);
  if (!event) return false;
  const refused = store.atomic(() => {
    noteCalledOff(calendar, eventId);
    return cancelWhole(calendar, event, Math.max(sequence, event.sequence));
  });
  if (refused) return false;
  log(`cancellation applied to ${event.uid}`);
  return true;
}
