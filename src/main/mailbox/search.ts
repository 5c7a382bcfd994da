import { oneOfEach, parseQuery, THREAD_KEY } from '@veltrane/desktop-core';
import type { SearchResult, SpaceReport } from '../../bridge/operations/reading.ts';
import { isGone, isOnlyHere } from './gone.ts';
import type { Mailbox } from './index.ts';
import { rowToSummary } from './reader.ts';

export type { SearchResult, SpaceReport };

type FolderSpace = SpaceReport['mailboxes'][number]['folders'][number];

const MOST_HITS = 200;

/** Looks at all of the mailbox's mail; whatever narrows it stands in the query. */
export function search(mailbox: Mailbox, accountId: number, query: string): SearchResult {
  const { store } = mailbox;
  const rows = store.search({ accountId, query, limit: MOST_HITS + 1 });
  return {
    hits: oneOfEach(rows.slice(0, MOST_HITS)).map((row) => ({
      ...rowToSummary(row),
      starred: row.starred === 1,
      preview: row.preview,
      ...(isGone(row) && isOnlyHere(mailbox, row) && { onlyHere: true as const }),
    })),
    capped: rows.length > MOST_HITS,
    limit: MOST_HITS,
    unchecked: parseQuery(query).filters.attachment ? store.attachmentsUnknownCount(accountId) : 0,
    refilling: store.refilling().search,
  };
}

const MOST_BIGGEST = 100;

/**
 * Bytes are stored once, however many folders hold the message: a folder counts what it holds, the whole counts what the
 * disk does.
 */
export function space(mailbox: Mailbox, options: { biggest?: number }): SpaceReport {
  const { store } = mailbox;
  const whole = store.sql('SELECT COALESCE(SUM(size), 0) AS bytes, COUNT(*) AS emails FROM blobs').get() as {
    bytes: number;
    emails: number;
  };
  // Both halves are read from indexes alone. CROSS: the other way round, every stored message is looked up by itself.
  const folders = store
    .sql(`
      SELECT account_id AS accountId, folder, count, COALESCE(bytes, 0) AS bytes
      FROM (SELECT account_id, folder, COUNT(*) AS count FROM messages GROUP BY account_id, folder)
      LEFT JOIN (
        SELECT account_id, folder, SUM(size) AS bytes
        FROM blobs CROSS JOIN messages ON blob_hash = hash GROUP BY account_id, folder
      ) USING (account_id, folder)
      ORDER BY bytes DESC`)
    .all() as (FolderSpace & { accountId: number })[];
  // CROSS: as above.
  const biggest = store
    .sql(`
      SELECT account_id AS accountId, folder, COALESCE(subject, '') AS subject, COALESCE(from_addr, '') AS fromAddr,
        date_utc AS date, size AS bytes, ${THREAD_KEY} AS threadId
      FROM blobs CROSS JOIN messages ON blob_hash = hash ORDER BY size DESC LIMIT ?`)
    .all(Math.min(Math.max(Number(options.biggest) || 20, 1), MOST_BIGGEST)) as SpaceReport['biggest'];
  const mailboxes = mailbox.list().map(({ id, email }) => {
    const held = folders.filter((each) => each.accountId === id);
    return {
      id,
      email,
      bytes: held.reduce((sum, { bytes }) => sum + bytes, 0),
      folders: held.map(({ folder, count, bytes }) => ({ folder, count, bytes })),
    };
  });
  return { ...whole, mailboxes, biggest };
}
