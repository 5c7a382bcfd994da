import type { CopyResponseObject, ImapFlow } from 'imapflow';
import { refused } from '../refusals.ts';
import { batchesOf, distinctUids } from '../uids.ts';
import type { Connection, Wording } from './connection.ts';

/** The UIDVALIDITY that a UID was read under. */
export interface Numbering {
  uidvalidity: number;
}

export interface Moved {
  /** False when the message was no longer there. */
  moved: boolean;
  /** The message's number in its new folder, where the server tells it. */
  uid: number | null;
  uidvalidity: number | null;
}

const NOT_THERE: Moved = { moved: false, uid: null, uidvalidity: null };
const SEEN = '\\Seen';
const BY_UID = { uid: true };

/** Read unless told otherwise, or an imported archive would arrive as thousands of unread messages. */
export async function appendMessage(
  connection: Connection,
  folder: string,
  raw: Uint8Array | string,
  flags: string[] = [SEEN],
): Promise<true> {
  const failed: Wording = ['APPEND_FAILED', `Your mail server would not accept a message into ${folder}.`];
  await connection.demand(failed, failed, (library) => library.append(folder, Buffer.from(raw), flags));
  return true;
}

export async function markSeen(
  connection: Connection,
  folder: string,
  uid: number,
  { uidvalidity }: Numbering,
): Promise<true> {
  await connection.openForChange(folder, uidvalidity);
  return connection.demand(
    ['FLAG_FAILED', 'Could not tell your mail server that this message has been read.'],
    ['FLAG_REFUSED', 'Your mail server did not record it as read.'],
    async (library) => (await library.messageFlagsAdd(String(uid), [SEEN], BY_UID)) && true,
  );
}

/** False when the message is no longer there: a server accepts that as well. */
export async function setFlag(
  connection: Connection,
  folder: string,
  uid: number,
  flag: string,
  on: boolean,
  { uidvalidity }: Numbering,
): Promise<boolean> {
  await connection.openForChange(folder, uidvalidity);
  const there = await connection.demand(
    ['FLAG_FAILED', 'Could not update this message on your mail server.'],
    ['FLAG_REFUSED', 'Your mail server did not accept that change, so nothing changed there.'],
    async (library) => {
      const told: (number | undefined)[] = [];
      const note = (change: { uid?: number }) => told.push(change.uid);
      library.on('flags', note);
      try {
        const changed = on
          ? await library.messageFlagsAdd(String(uid), [flag], BY_UID)
          : await library.messageFlagsRemove(String(uid), [flag], BY_UID);
        if (!changed) return false;
      } finally {
        library.off('flags', note);
      }
      // Most servers tell the new flags. Where one does not, it has to be asked.
      return told.includes(uid) ? [uid] : library.search({ uid: String(uid) }, BY_UID);
    },
  );
  return there.length > 0;
}

export async function markAllSeen(connection: Connection, folder: string): Promise<boolean> {
  if ((await connection.openForChange(folder)) === 0) return false;
  return connection.demand(
    ['FLAG_FAILED', `Could not mark ${folder} read on your mail server.`],
    ['FLAG_REFUSED', 'Your mail server did not mark them read, so nothing changed there.'],
    (library) => library.messageFlagsAdd('1:*', [SEEN]),
  );
}

export async function moveMessage(
  connection: Connection,
  folder: string,
  uid: number,
  target: string,
  { uidvalidity }: Numbering,
): Promise<Moved> {
  await connection.openForChange(folder, uidvalidity);
  const message = `Your mail server would not move that message to ${target}.`;
  return connection.demand(['MOVE_FAILED', message], ['MOVE_REFUSED', message], async (library) => {
    // RFC 6851 section 4.3: moving what is not there succeeds. Only the missing COPYUID gives it away, where there is one.
    const tells = library.capabilities.has('UIDPLUS');
    const found = tells || (await library.search({ uid: String(uid) }, BY_UID));
    if (!found) return false;
    if (found !== true && found.length === 0) return NOT_THERE;
    const answer = library.capabilities.has('MOVE')
      ? await library.messageMove(String(uid), target, BY_UID)
      : await copyAndRemove(connection, library, uid, target);
    if (!answer) return false;
    const { uidMap, uidValidity } = answer;
    if (tells && !uidMap) return NOT_THERE;
    return {
      moved: true,
      uid: uidMap?.get(uid) ?? null,
      uidvalidity: uidValidity === undefined ? null : Number(uidValidity),
    };
  });
}

/**
 * For servers without MOVE. When the original stays, the copy goes again, or every new try would leave one more. It goes
 * only once the original is seen to be there and safe: a copy too many is better than none.
 */
async function copyAndRemove(
  connection: Connection,
  library: ImapFlow,
  uid: number,
  target: string,
): Promise<CopyResponseObject | false> {
  const copy = await library.messageCopy(String(uid), target, BY_UID);
  if (!copy) return false;
  await sparingOthers(library, [uid], () => library.messageDelete(String(uid), BY_UID));
  // An expunge that removed nothing answers "done" as well.
  const left = await library.search({ uid: String(uid) }, BY_UID);
  if (left && left.length === 0) return copy;

  await library.messageFlagsRemove(String(uid), ['\\Deleted'], BY_UID);
  const safe = await library.search({ uid: String(uid), deleted: false }, BY_UID);
  const copied = copy.uidMap?.get(uid);
  if (safe && safe.length === 1 && copied !== undefined) {
    await connection.openForChange(target, Number(copy.uidValidity));
    await library.messageDelete(String(copied), BY_UID);
  }
  return false;
}

/** There is no Trash behind this. */
export async function deleteForever(
  connection: Connection,
  folder: string,
  uids: Iterable<unknown>,
  { uidvalidity }: Partial<Numbering>,
): Promise<number> {
  const doomed = distinctUids(uids).sort((a, b) => a - b);
  if (doomed.length === 0) return 0;
  await connection.openForChange(folder, uidvalidity);
  for (const batch of batchesOf(doomed)) {
    await connection.demand(
      ['DELETE_FAILED', 'Your mail server stopped part-way through deleting those for good.'],
      ['DELETE_REFUSED', 'Your mail server would not delete those for good, so nothing more went.'],
      (library) => sparingOthers(library, batch, () => library.messageDelete(batch.join(','), BY_UID)),
    );
  }
  // An expunge that removed nothing answers "done" as well.
  const kept = await countOf(connection, doomed);
  if (kept > 0) {
    throw refused('DELETE_REFUSED', `Your mail server kept ${kept} of them, so they are still there.`);
  }
  return doomed.length;
}

async function countOf(connection: Connection, uids: number[]): Promise<number> {
  const unsure: Wording = ['DELETE_UNCONFIRMED', 'Your mail server did not say whether those were deleted.'];
  let count = 0;
  for (const batch of batchesOf(uids)) {
    const found = await connection.demand(unsure, unsure, (library) =>
      library.search({ uid: batch.join(',') }, BY_UID),
    );
    count += found.length;
  }
  return count;
}

/**
 * Without UIDPLUS (RFC 4315) an expunge takes every message marked deleted, also those that another program marked and
 * means to keep for now. They lose their mark for that moment.
 */
async function sparingOthers<Answer>(
  library: ImapFlow,
  uids: number[],
  expunge: () => Promise<Answer | false | undefined>,
): Promise<Answer | false | undefined> {
  if (library.capabilities.has('UIDPLUS')) return expunge();
  const marked = await library.search({ deleted: true }, BY_UID);
  if (!marked) return false;
  const others = marked.filter((uid) => !uids.includes(uid)).join(',');
  if (others === '') return expunge();
  if (!(await library.messageFlagsRemove(others, ['\\Deleted'], BY_UID))) return false;
  try {
    return await expunge();
  } finally {
    await library.messageFlagsAdd(others, ['\\Deleted'], BY_UID);
  }
}
