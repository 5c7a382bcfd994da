import { distinctUids } from '../uids.ts';
import type { Connection, Wording } from './connection.ts';

/** Both ends included. */
export interface UidRange {
  lo: number;
  hi: number;
}

/** The UID of the message at this place in the folder, counted from its oldest; null when there is none by now. */
export async function uidAt(connection: Connection, folder: string, place: number): Promise<number | null> {
  await connection.openToRead(folder);
  const failed: Wording = ['FETCH_FAILED', `Could not ask your mail server how far back ${folder} reaches.`];
  const found = await connection.ask(failed, (library) => library.fetchAll(`${place}`, { uid: true }));
  return found.find(({ seq }) => seq === place)?.uid ?? null;
}

/** The UIDs that exist in these ranges. */
export async function uidsWithin(connection: Connection, folder: string, ranges: UidRange[]): Promise<number[]> {
  await connection.openToRead(folder);
  const found = await connection.demand(
    ['SEARCH_FAILED', `Could not list what is in ${folder}.`],
    ['SEARCH_REFUSED', `Your mail server would not list what is in ${folder}.`],
    (library) => library.search({ uid: ranges.map(({ lo, hi }) => `${lo}:${hi}`).join(',') }, { uid: true }),
  );
  return distinctUids(found);
}
