import type BetterSqlite3 from 'better-sqlite3';
import { faultKind } from '../file-faults.ts';
import type { Store } from './index.ts';

/** How many lie on damaged pages. */
export interface Unreadable {
  contacts: number;
  events: number;
}

/** What else there is, in a store of its own. */
export interface ReadablePart {
  /** Of the damaged store when it was read. */
  version: string;
  store: Store;
  unreadable: Unreadable;
}

/** What is made of rows of two tables is left out whole when one of them cannot be read. */
const MADE_OF_ROWS = [
  { name: 'contacts', ids: 'contacts_changed', details: 'contact_fields', of: 'contact_id' },
  { name: 'events', ids: 'events_uid', details: 'event_attendees', of: 'event_id' },
] as const;
const BESIDE = ['contact_books', 'contact_groups', 'contact_group_members', 'calendars'];

type Row = Record<string, unknown>;

/** Copies whatever can still be read of contacts and events into an empty store. Answers how many cannot. */
export function copyReadable(db: BetterSqlite3.Database, store: Store): Unreadable {
  const unreadable: Unreadable = { contacts: 0, events: 0 };
  store.transaction(() => {
    for (const table of BESIDE) {
      for (const row of db.prepare(`SELECT * FROM ${table}`).all() as Row[]) copy(store, table, row);
    }
    for (const { name, ids, details, of } of MADE_OF_ROWS) {
      // Their indexes name the rows without reading them.
      const all = db.prepare(`SELECT rowid FROM ${name} INDEXED BY ${ids} ORDER BY rowid`).pluck().all() as number[];
      const one = db.prepare(`SELECT * FROM ${name} WHERE rowid = ?`);
      const detailsOf = db.prepare(
        `SELECT * FROM ${details} INDEXED BY ${details}_${name.slice(0, -1)} WHERE ${of} = ? ORDER BY rowid`,
      );
      for (const id of all) {
        const rows = unlessDamaged(() => ({ whole: one.get(id) as Row, parts: detailsOf.all(id) as Row[] }));
        if (!rows) {
          unreadable[name] += 1;
          continue;
        }
        copy(store, name, rows.whole);
        for (const part of rows.parts) copy(store, details, part);
      }
    }
  });
  return unreadable;
}

function unlessDamaged<Answer>(read: () => Answer): Answer | null {
  try {
    return read();
  } catch (failure) {
    if (faultKind(failure) === 'damaged') return null;
    throw failure;
  }
}

function copy(store: Store, table: string, row: Row): void {
  const columns = Object.keys(row);
  store
    .sql(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})`)
    .run(row);
}
