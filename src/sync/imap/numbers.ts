import { setImmediate as nextTurn } from 'node:timers/promises';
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

/** The UIDs that exist in these ranges. A server that refuses to search tells them as well, at greater length. */
export async function uidsWithin(connection: Connection, folder: string, ranges: UidRange[]): Promise<number[]> {
  await connection.openToRead(folder);
  const set = ranges.map(({ lo, hi }) => `${lo}:${hi}`).join(',');
  const failed: Wording = ['FETCH_FAILED', `Could not list what is in ${folder}.`];
  const found = await connection.ask(
    failed,
    async (library) =>
      (await library.search({ uid: set }, { uid: true })) ||
      (await library.fetchAll(set, { uid: true }, { uid: true })).map(({ uid }) => uid),
  );
  return distinctUids(found);
}

export interface FlaggedMessage {
  uid: number;
  flags: string[];
}

export interface FlagsAnswer {
  /** In the order of the folder. */
  messages: FlaggedMessage[];
  /** Every message from the place that was asked for to the end of the folder is among them. */
  whole: boolean;
}

/** Answers that are read in one turn: everything else waits for so long. */
const READ_IN_A_TURN = 200;

/** The flags of all messages from this place on; with `changedSince`, of those alone that changed after it. */
export async function flagsFrom(
  connection: Connection,
  folder: string,
  place: number,
  changedSince?: string,
): Promise<FlagsAnswer> {
  await connection.openToRead(folder);
  const { complaints } = connection;
  const failed: Wording = ['FETCH_FAILED', `Could not ask your mail server what has changed in ${folder}.`];
  return connection.ask(failed, async (library) => {
    const exists = library.mailbox ? library.mailbox.exists : 0;
    const answered = new Map<number, { uid?: number; flags?: string[] }>();
    if (exists >= place) {
      // FETCH, not UID FETCH: while it is answered, no message may lose its place (RFC 3501, section 7.4.1).
      const options = changedSince === undefined ? {} : { changedSince: BigInt(changedSince) };
      let read = 0;
      for await (const { seq, uid, flags } of library.fetch(`${place}:*`, { uid: true, flags: true }, options)) {
        // Of a message that changes meanwhile, the server may speak twice, and then perhaps without its number.
        answered.set(seq, { ...answered.get(seq), ...(uid && { uid }), ...(flags && { flags: [...flags] }) });
        read += 1;
        if (read % READ_IN_A_TURN === 0) await nextTurn();
      }
    }
    const messages: FlaggedMessage[] = [];
    const take = ({ uid, flags }: { uid?: number; flags?: string[] } = {}) =>
      uid !== undefined && flags !== undefined && messages.push({ uid, flags });
    if (changedSince !== undefined) {
      for (const message of answered.values()) take(message);
      return { messages, whole: false };
    }
    let next = place;
    while (next <= exists && take(answered.get(next))) next += 1;
    return { messages, whole: next > exists && connection.complaints === complaints };
  });
}
