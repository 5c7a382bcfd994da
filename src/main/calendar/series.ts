import { bareAddress, type EventRow, type ParsedInvite, type Store } from '@veltrane/desktop-core';

/** A meeting without a stored organiser is the person's own: no message speaks for it. */
export const isFromOrganiser = ({ organiser }: EventRow, message: Pick<ParsedInvite, 'organiser'>): boolean =>
  organiser !== null && organiser !== '' && bareAddress(organiser) === bareAddress(message.organiser.address);

export interface MovedDate {
  id: number;
  uid: string;
  /** When that date of the series would have begun. */
  at: number;
}

/** Single dates of a series that were changed: each is an event of its own, under the series' uid and its old start. */
export function movedDates(store: Store, uid: string): MovedDate[] {
  const rows = store.sql('SELECT id, uid FROM events WHERE uid >= ? AND uid < ?').all(`${uid}#`, `${uid}$`) as {
    id: number;
    uid: string;
  }[];
  return rows
    .map((row) => ({ ...row, at: Number(row.uid.slice(uid.length + 1)) }))
    .filter(({ at }) => !Number.isNaN(at));
}

export function removeWithMovedDates(store: Store, series: EventRow): void {
  for (const { id } of movedDates(store, series.uid)) store.removeEvent(id);
  store.removeEvent(series.id);
}
