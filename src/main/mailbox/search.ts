/*
 * Answers two questions from a mailbox's store: which messages match a query, and how much room
 * the mail takes. A search turns rows into summaries with flags on how complete the answer is.
 * Both ways of asking for room end in the same report, which groups the store's folder figures by
 * account.
 */
import { oneOfEach, parseQuery, type RoomTaken } from '@veltrane/desktop-core';
import type { SearchResult, SpaceReport } from '../../bridge/operations/reading.ts';
import { list } from './accounts.ts';
import { isOnlyHere } from './gone.ts';
import type { Mailbox } from './index.ts';
import { rowToSummary } from './reader.ts';

export type { SearchResult, SpaceReport };

const MOST_HITS = 200;

/** Looks at all of the mailbox's mail; whatever narrows it stands in the query. */
export function search(mailbox: Mailbox, accountId: number, query: string): SearchResult {
  const { store } = mailbox;
  // One row more than is shown tells a cut list from a full one: 201 rows set capped, exactly 200
  // do not.
  const rows = store.search({ accountId, query, limit: MOST_HITS + 1 });
  return {
    hits: oneOfEach(rows.slice(0, MOST_HITS)).map((row) => {
      const summary = rowToSummary(row);
      const onlyHere = summary.gone && isOnlyHere(mailbox, accountId, summary.threadId);
      return { ...summary, starred: row.starred === 1, preview: row.preview, ...(onlyHere && { onlyHere }) };
    }),
    capped: rows.length > MOST_HITS,
    limit: MOST_HITS,
    unchecked: parseQuery(query).filters.attachment ? store.attachmentsUnknownCount(accountId) : 0,
    refilling: store.refilling().search,
  };
}

const USUALLY_BIGGEST = 20;
const MOST_BIGGEST = 100;

export function space(mailbox: Mailbox, options: { biggest?: number }): SpaceReport {
  // A missing, zero or unreadable number becomes 20; -5 is raised to 1 and 500 lowered to 100.
  const biggest = Math.min(Math.max(Number(options.biggest) || USUALLY_BIGGEST, 1), MOST_BIGGEST);
  return reportOf(mailbox, mailbox.store.roomTaken({ biggest }));
}

/** The same without holding up any window. */
export async function spaceAside(mailbox: Mailbox): Promise<SpaceReport> {
  return reportOf(mailbox, await mailbox.store.roomTakenAside({ biggest: USUALLY_BIGGEST }));
}

function reportOf(mailbox: Mailbox, { folders, ...room }: RoomTaken): SpaceReport {
  const mailboxes = list(mailbox).map(({ id, email }) => {
    // An account without folders still gets an entry, with 0 bytes and an empty list.
    const held = folders.filter((each) => each.accountId === id);
    return {
      id,
      email,
      bytes: held.reduce((sum, { bytes }) => sum + bytes, 0),
      folders: held.map(({ folder, count, bytes }) => ({ folder, count, bytes })),
    };
  });
  return { ...room, mailboxes };
}
