import type { RoomTaken } from '../records.ts';
import type { Store } from './index.ts';
import { THREAD_KEY } from './schema.ts';

/**
 * Bytes are stored once, however many folders hold the message: a folder counts what it holds, the whole counts what the
 * disk does.
 */
export function roomTaken(store: Store, { biggest }: { biggest: number }): RoomTaken {
  const whole = store.sql('SELECT COALESCE(SUM(size), 0) AS bytes, COUNT(*) AS emails FROM blobs').get() as Pick<
    RoomTaken,
    'bytes' | 'emails'
  >;
  return {
    ...whole,
    // Both halves are read from indexes alone. CROSS: the other way round, every stored message is looked up by itself.
    folders: store
      .sql(`
        SELECT account_id AS accountId, folder, count, COALESCE(bytes, 0) AS bytes
        FROM (SELECT account_id, folder, COUNT(*) AS count FROM messages GROUP BY account_id, folder)
        LEFT JOIN (
          SELECT account_id, folder, SUM(size) AS bytes
          FROM blobs CROSS JOIN messages ON blob_hash = hash GROUP BY account_id, folder
        ) USING (account_id, folder)
        ORDER BY bytes DESC`)
      .all() as RoomTaken['folders'],
    // CROSS: as above.
    biggest: store
      .sql(`
        SELECT account_id AS accountId, folder, COALESCE(subject, '') AS subject, COALESCE(from_addr, '') AS fromAddr,
          date_utc AS date, size AS bytes, ${THREAD_KEY} AS threadId
        FROM blobs CROSS JOIN messages ON blob_hash = hash ORDER BY size DESC LIMIT ?`)
      .all(biggest) as RoomTaken['biggest'],
  };
}
