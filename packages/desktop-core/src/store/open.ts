import Database from 'better-sqlite3';

/** Pages in the log from which on a write itself carries them into the file; `Upkeep` mostly has done so before. */
const LONGEST_LOG = 4_000;
const PAGE_BYTES = 4_096;

/** A chunk of new mail touches about 1,000 pages of 4 KB. With fewer in memory, many are read and written twice. */
const CACHE_KB = 8_000;

/** Opens or creates the file with the settings that keep what was answered as saved through a power cut. */
export function openDatabase(path: string): Database.Database {
  const db = new Database(path);
  try {
    db.pragma('busy_timeout = 5000');
    db.pragma('journal_mode = WAL');
    // An outbox row must read "sending" on disk before its bytes leave, or a power cut sends it twice.
    db.pragma('synchronous = FULL');
    db.pragma(`cache_size = -${CACHE_KB}`);
    db.pragma('secure_delete = ON');
    db.pragma(`wal_autocheckpoint = ${LONGEST_LOG}`);
    // A log that one large write made longer is cut back by the next, not when it is emptied.
    db.pragma(`journal_size_limit = ${LONGEST_LOG * PAGE_BYTES}`);
    // Else a row that gives way to an INSERT OR REPLACE goes without its delete trigger.
    db.pragma('recursive_triggers = ON');
  } catch (failure) {
    db.close();
    throw failure;
  }
  return db;
}
