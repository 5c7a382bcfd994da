import {
  bareAddress,
  type EventRow,
  type Ms,
  movedDates,
  occurrenceOn,
  type ParsedInvite,
  type Store,
} from '@veltrane/desktop-core';

/** A meeting without a stored organiser is the person's own: no message speaks for it. */
export const isFromOrganiser = ({ organiser }: EventRow, message: Pick<ParsedInvite, 'organiser'>): boolean =>
  organiser !== null && organiser !== '' && bareAddress(organiser) === bareAddress(message.organiser.address);

/** The organiser's number, where one was received: the person's own saves raise the other. */
export const versionOf = ({ received_sequence, sequence }: EventRow): number => received_sequence ?? sequence;

export function removeWithMovedDates(store: Store, series: EventRow): boolean {
  return store.atomic(() => {
    for (const { id } of movedDates(store, series)) store.removeEvent(id);
    return store.removeEvent(series.id);
  });
}

/** Takes a date out of a series, as a message names it. */
export function leaveOut(store: Store, series: EventRow, date: Ms): boolean {
  const changed = store.excludeOccurrence(series.id, occurrenceOn(series, date));
  store.refreshEventSpan(series.id);
  return changed;
}
