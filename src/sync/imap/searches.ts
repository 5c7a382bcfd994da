/*
 * Asks the mail server which messages of a folder match and returns their UIDs. Each function
 * first has the folder opened through the connection, or finds it open already, and only then
 * searches, because an IMAP search covers just the folder that is selected. `demand` is handed one
 * code and sentence for a failure and another for a refusal, so callers can tell the two apart.
 */
import { distinctUids } from '../uids.ts';
import type { Connection } from './connection.ts';

/** What the server searches for: all that is given must hold. */
export interface SearchCriteria {
  from?: string;
  to?: string;
  subject?: string;
  body?: string;
  text?: string;
  since?: Date;
  before?: Date;
  /** True: read, false: unread. */
  seen?: boolean;
  flagged?: boolean;
  /** Everything in the folder. */
  all?: boolean;
}

export interface ServerSearchHits {
  uids: number[];
  uidvalidity: number;
}

/** Answers whether a message reached Sent, so a refusal must never read as "not there": it would be sent again. */
export async function searchByMessageId(connection: Connection, folder: string, messageId: string): Promise<number[]> {
  await connection.openToRead(folder);
  return connection.demand(
    ['SEARCH_FAILED', 'Could not check the Sent folder on your mail server.'],
    ['SEARCH_REFUSED', 'Your mail server would not search the Sent folder just now.'],
    (library) => library.search({ header: { 'message-id': messageId } }, { uid: true }),
  );
}

export async function searchServer(
  connection: Connection,
  folder: string,
  criteria: SearchCriteria,
): Promise<ServerSearchHits> {
  const { current } = connection;
  // The folder that is open now is reused only if it has the same name and is not writable;
  // otherwise null makes the next line open it. A numbering of 0 would still be kept, since `??`
  // passes over null and undefined alone.
  const usable = current?.name === folder && !current.writable ? current.uidvalidity : null;
  const uidvalidity = usable ?? (await connection.openFolder(folder)).uidvalidity;
  const found = await connection.demand(
    ['SEARCH_FAILED', `Could not search ${folder} on your mail server.`],
    ['SEARCH_REFUSED', `Your mail server would not search ${folder}.`],
    (library) => library.search({ ...criteria }, { uid: true }),
  );
  // A UID names a message only together with the folder's UIDVALIDITY, so the two leave here as a
  // pair.
  return { uids: distinctUids(found), uidvalidity };
}

export async function allUids(connection: Connection, folder: string): Promise<number[]> {
  // When opening yields 0 the answer is an empty list and no search is sent.
  if ((await connection.openForChange(folder)) === 0) return [];
  const found = await connection.demand(
    ['SEARCH_FAILED', `Could not list what is in ${folder}.`],
    ['SEARCH_REFUSED', `Your mail server would not list what is in ${folder}.`],
    (library) => library.search({ all: true }, { uid: true }),
  );
  return distinctUids(found);
}
