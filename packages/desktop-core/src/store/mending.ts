import type BetterSqlite3 from 'better-sqlite3';
import { codeOf } from '../refusal.ts';
import { DAY_MS } from '../zones.ts';
import { HERE } from './absent.ts';
import type { Store } from './index.ts';
import type { LongWork } from './long-work.ts';

/*
 * A damaged page makes every write that comes by it fail, and so ends fetching for good. What the lost page held can be
 * worked out again where it is an index, a list or a sum: it is made anew, empty, and filled from the stored mail. What
 * tells how far folders are fetched is filled by the next fetch.
 */

/** Nothing of a folder counts as fetched, but what lies below its window still is old mail. */
const WINDOWS_ALONE = `
  INSERT INTO synced_ranges (account_id, folder, uidvalidity, lo, hi)
    SELECT account_id, name, uidvalidity, lowest, lowest - 1 FROM folders WHERE lowest IS NOT NULL`;

/**
 * What may have gone without an answer is looked for in Sent, and what went lately is filed there unless it is there. Of the
 * rest the copy may have been deleted since, and must not come back.
 */
const COPIES_UNDERWAY = `
  INSERT INTO sent_copies (outbox_id, account_id, due)
    SELECT id, account_id, CASE WHEN state = 'sending' OR handed_at > unixepoch() * 1000 - ${DAY_MS} THEN 0 END
    FROM outbox WHERE state IN ('sending', 'sent') AND length(raw) > 0`;

/** What was half done shows in the mail: messages under an earlier numbering, and those of a removed mailbox. */
const WORK_HALF_DONE = `
  INSERT INTO long_work (account_id, work)
    SELECT account_id, json_object('kind', 'set-aside', 'accountId', account_id, 'folder', name, 'uidvalidity', uidvalidity)
    FROM folders WHERE EXISTS (
      SELECT 1 FROM messages
      WHERE account_id = folders.account_id AND folder = name AND uidvalidity <> folders.uidvalidity AND absent = ${HERE}
    );
  INSERT INTO long_work (account_id, work)
    SELECT DISTINCT account_id, json_object('kind', 'forget-mailbox', 'accountId', account_id)
    FROM messages WHERE account_id NOT IN (SELECT id FROM accounts);
  INSERT INTO long_work (work) VALUES ('{"kind":"clear-up"}')`;

interface Derived {
  tables: readonly string[];
  beginsWith?: string;
  /** Without any the next fetch does it. */
  refilledBy?: (LongWork['kind'] & `refill-${string}`)[];
}

/** What can be made anew, and how it is filled again. */
const DERIVED: readonly Derived[] = [
  { tables: ['folders'] },
  { tables: ['synced_ranges'], beginsWith: WINDOWS_ALONE },
  { tables: ['sent_copies'], beginsWith: COPIES_UNDERWAY },
  { tables: ['long_work'], beginsWith: WORK_HALF_DONE, refilledBy: ['refill-lists', 'refill-index'] },
  { tables: ['conversations', 'tallies', 'unsettled', 'left_out'], refilledBy: ['refill-lists'] },
  { tables: ['search_map', 'message_search'], refilledBy: ['refill-index'] },
];

/** Settings of the search index, which go with it. */
const INDEX_SETTINGS = ['automerge', 'usermerge', 'crisismerge', 'pgsz'];

/** A table that is damaged, or one of its indexes. */
interface Damage {
  table: string;
  index: string | null;
}

/**
 * After a failure that came from damage: makes anew what is damaged and can be worked out again. Answers what that was:
 * nothing when the damage lies in the mail itself.
 */
export function mend(store: Store, failure: unknown): string[] {
  const { db } = store;
  const before = schemaVersion(db);
  // Not in the transaction: after coming upon damage it would refuse every write.
  const damaged = findDamage(db);
  const settings = indexSettings(db);
  // The index's own word for contents that make no sense, on pages that can be read.
  if (codeOf(failure) === 'SQLITE_CORRUPT_VTAB') damaged.push({ table: 'message_search', index: null });
  // Only so can a damaged table be let go of: to delete it, its pages would have to be read.
  db.unsafeMode(true);
  try {
    return db
      .transaction(() => (schemaVersion(db) === before ? makeAnew(store, damaged, settings) : ['by another thread']))
      .immediate();
  } finally {
    db.pragma('writable_schema = RESET');
    db.unsafeMode(false);
  }
}

const schemaVersion = (db: BetterSqlite3.Database): number => Number(db.pragma('schema_version', { simple: true }));

function makeAnew(store: Store, damaged: Damage[], settings: Settings): string[] {
  const { db } = store;
  const mended: string[] = [];
  for (const { tables, beginsWith, refilledBy } of DERIVED) {
    if (!damaged.some(({ table, index }) => index === null && tables.includes(table))) continue;
    for (const table of tables) makeTableAnew(db, table, settings);
    mended.push(...tables);
    if (beginsWith) db.exec(beginsWith);
    if (!refilledBy) continue;
    const { below, left } = db
      .prepare('SELECT COALESCE(MAX(rowid), 0) + 1 AS below, COUNT(*) AS left FROM messages NOT INDEXED')
      .get() as { below: number; left: number };
    for (const kind of refilledBy) store.owe({ kind, below, left });
  }
  for (const { table, index } of damaged) {
    // An index is made from its table, which then must be whole.
    if (index === null || damaged.some((other) => other.index === null && other.table === table)) continue;
    makeIndexAnew(db, table, index);
    mended.push(index);
  }
  return mended;
}

function findDamage(db: BetterSqlite3.Database): Damage[] {
  const tables = db
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage > 0")
    .pluck()
    .all() as string[];
  const trees = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'index' AND rootpage = ?").pluck();
  return tables.flatMap((table): Damage[] => {
    if (table === 'blobs') return damagedIndexesOfBytes(db);
    const own = { table: table.replace(/^(message_search)_.*/, '$1'), index: null };
    try {
      const said = db.pragma(`quick_check("${table}")`) as { quick_check: string }[];
      const text = said.map((row) => row.quick_check).join('\n');
      if (text === 'ok') return [];
      const indexes = new Set([...text.matchAll(/^Tree (\d+) /gm)].map(([, root]) => trees.get(Number(root))));
      for (const [, name] of text.matchAll(/ index (\S+)$/gm)) indexes.add(name);
      return [...indexes].map((index) => (typeof index === 'string' ? { table: own.table, index } : own));
    } catch {
      return [own];
    }
  });
}

/** The bytes themselves are nearly the whole file, and to look through them would take minutes. */
function damagedIndexesOfBytes(db: BetterSqlite3.Database): Damage[] {
  const indexes = db.prepare("SELECT name FROM pragma_index_list('blobs')").pluck().all() as string[];
  const firstColumn = db.prepare('SELECT name FROM pragma_index_info(?) WHERE seqno = 0').pluck();
  const isDamaged = (index: string) => {
    try {
      // Counting rows alone would read whichever index is shortest.
      db.prepare(`SELECT COUNT("${firstColumn.get(index)}") FROM blobs INDEXED BY "${index}"`).get();
      return false;
    } catch {
      return true;
    }
  };
  return indexes.filter(isDamaged).map((index) => ({ table: 'blobs', index }));
}

/** Forgets the damaged one without reading it. Its pages stay in the file, unused. */
function makeTableAnew(db: BetterSqlite3.Database, table: string, settings: Settings): void {
  const made = db
    .prepare('SELECT sql FROM sqlite_schema WHERE tbl_name = ? AND sql IS NOT NULL AND type <> ? ORDER BY type DESC')
    .pluck()
    .all(table, 'trigger') as string[];
  changeSchema(db, () => {
    db.prepare("DELETE FROM sqlite_schema WHERE tbl_name = ? AND type <> 'trigger'").run(table);
    if (table === 'message_search') db.exec("DELETE FROM sqlite_schema WHERE tbl_name GLOB 'message_search_*'");
  });
  for (const sql of made) db.exec(sql);
  if (table !== 'message_search') return;
  for (const [name, value] of settings) {
    db.prepare('INSERT INTO message_search (message_search, rank) VALUES (?, ?)').run(name, value);
  }
}

type Settings = [name: string, value: unknown][];

/** None when they are damaged themselves: the index then works a little slower. */
function indexSettings(db: BetterSqlite3.Database): Settings {
  try {
    // The index takes whole numbers only.
    const setting = db.prepare('SELECT v FROM message_search_config WHERE k = ?').pluck().safeIntegers();
    return INDEX_SETTINGS.flatMap((name) => {
      const value = setting.get(name);
      return value === undefined ? [] : [[name, value]];
    });
  } catch {
    return [];
  }
}

function makeIndexAnew(db: BetterSqlite3.Database, table: string, index: string): void {
  const sql = db.prepare('SELECT sql FROM sqlite_schema WHERE name = ?').pluck().get(index);
  if (typeof sql === 'string') {
    changeSchema(db, () => db.prepare('DELETE FROM sqlite_schema WHERE name = ?').run(index));
    db.exec(sql);
    return;
  }
  // The one behind a primary key cannot be made by itself: it takes over the pages of another that is made like it.
  const columns = db.prepare('SELECT name FROM pragma_index_info(?)').pluck().all(index) as string[];
  db.exec(`CREATE INDEX made_anew ON "${table}" (${columns.map((column) => `"${column}"`).join(', ')})`);
  changeSchema(db, () =>
    db.exec(`
      UPDATE sqlite_schema SET rootpage = (SELECT rootpage FROM sqlite_schema WHERE name = 'made_anew')
      WHERE name = '${index}';
      DELETE FROM sqlite_schema WHERE name = 'made_anew';`),
  );
}

function changeSchema(db: BetterSqlite3.Database, change: () => void): void {
  db.pragma('writable_schema = ON');
  change();
  // Every connection then reads the schema anew.
  db.pragma(`schema_version = ${schemaVersion(db) + 1}`);
  db.pragma('writable_schema = RESET');
}
