import {
  bareAddress,
  type EventRow,
  localZone,
  type Ms,
  type ParsedInvite,
  resolveZoned,
  type Store,
  zonePartsAt,
} from '@veltrane/desktop-core';

/** A meeting without a stored organiser is the person's own: no message speaks for it. */
export const isFromOrganiser = ({ organiser }: EventRow, message: Pick<ParsedInvite, 'organiser'>): boolean =>
  organiser !== null && organiser !== '' && bareAddress(organiser) === bareAddress(message.organiser.address);

/** The organiser's number, where one was received: the person's own saves raise the other. */
export const versionOf = ({ received_sequence, sequence }: EventRow): number => received_sequence ?? sequence;

interface MovedDate {
  id: number;
  uid: string;
  /** When that date of the series would have begun. */
  at: Ms;
}

/** Single dates of a series that were changed: each is an event of its own, under the series' uid and its old start. */
export function movedDates(store: Store, { uid, calendar_id }: Pick<EventRow, 'uid' | 'calendar_id'>): MovedDate[] {
  const rows = store
    .sql('SELECT id, uid FROM events WHERE uid >= ? AND uid < ? AND calendar_id = ?')
    .all(`${uid}#`, `${uid}$`, calendar_id) as { id: number; uid: string }[];
  return rows
    .map((row) => ({ ...row, at: Number(row.uid.slice(uid.length + 1)) }))
    .filter(({ at }) => !Number.isNaN(at));
}

export function removeWithMovedDates(store: Store, series: EventRow): boolean {
  return store.atomic(() => {
    for (const { id } of movedDates(store, series)) store.removeEvent(id);
    return store.removeEvent(series.id);
  });
}

/** Files name a whole day by its midnight in UTC, and here it begins at the computer's own. */
export const occurrenceOn = ({ all_day }: EventRow, date: Ms): Ms =>
  all_day ? resolveZoned(zonePartsAt(date, 'UTC'), localZone()).at : date;

/** Takes a date out of a series, as a message names it. */
export function leaveOut(store: Store, series: EventRow, date: Ms): boolean {
  const changed = store.excludeOccurrence(series.id, occurrenceOn(series, date));
  store.refreshEventSpan(series.id);
  return changed;
}
