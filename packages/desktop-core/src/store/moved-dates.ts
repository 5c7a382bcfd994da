import type { EventRow, Ms } from '../records.ts';
import { localZone, resolveZoned, zonePartsAt } from '../zones.ts';
import type { Store } from './index.ts';

interface MovedDate {
  id: number;
  uid: string;
  /** When that date of the series would have begun. */
  at: Ms;
}

/** Other programs write "club#1" for a meeting of its own. */
const INSTANT = /^-?\d{9,}$/;

/** Single dates of a series that were changed: each is an event of its own, under the series' uid and its old start. */
export function movedDates(store: Store, { uid, calendar_id }: Pick<EventRow, 'uid' | 'calendar_id'>): MovedDate[] {
  const rows = store
    .sql('SELECT id, uid FROM events WHERE uid >= ? AND uid < ? AND calendar_id = ?')
    .all(`${uid}#`, `${uid}$`, calendar_id) as { id: number; uid: string }[];
  return rows
    .map((row) => ({ ...row, date: row.uid.slice(uid.length + 1) }))
    .filter(({ date }) => INSTANT.test(date))
    .map(({ date, ...row }) => ({ ...row, at: Number(date) }));
}

/** Files name a whole day by its midnight in UTC, and here it begins at the computer's own. */
export const occurrenceOn = ({ all_day }: EventRow, date: Ms): Ms =>
  all_day ? resolveZoned(zonePartsAt(date, 'UTC'), localZone()).at : date;
