import type BetterSqlite3 from 'better-sqlite3';
import { faultKind } from '../file-faults.ts';

type Step = string | ((db: BetterSqlite3.Database) => void);

/**
 * One step of a schema: SQL text, or a function for what SQL alone cannot do. Shipped steps are never edited. One that
 * changes rows can name what is done where they are damaged: the program must start all the same.
 */
export type Migration = Step | { whole: Step; ifDamaged: Step };

/** The store's own counter is kept in `schema_version`; every other module has a row of `schema_modules`. */
const OWN_MODULE = 'mail';

/** Applies, in order, what the module has not had yet, each step in one transaction with its new count. */
export function migrateSchema(db: BetterSqlite3.Database, module: string, migrations: Migration[]): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS schema_version (version INTEGER NOT NULL);
    CREATE TABLE IF NOT EXISTS schema_modules (module TEXT PRIMARY KEY, version INTEGER NOT NULL);
  `);
  const had = versionOf(db, module);
  if (had > migrations.length) {
    throw new Error(`The ${module} data was written by a newer version of this program.`);
  }
  for (const [index, migration] of migrations.entries()) {
    if (index < had) continue;
    const take = db.transaction((step: Step) => {
      if (typeof step === 'string') db.exec(step);
      else step(db);
      setVersion(db, module, index + 1);
    }).immediate;
    const { whole, ifDamaged } = typeof migration === 'object' ? migration : { whole: migration, ifDamaged: null };
    try {
      take(whole);
    } catch (failure) {
      if (ifDamaged === null || faultKind(failure) !== 'damaged') throw failure;
      take(ifDamaged);
    }
  }
}

function versionOf(db: BetterSqlite3.Database, module: string): number {
  const row = (
    module === OWN_MODULE
      ? db.prepare('SELECT version FROM schema_version').get()
      : db.prepare('SELECT version FROM schema_modules WHERE module = ?').get(module)
  ) as { version: number } | undefined;
  return row?.version ?? 0;
}

function setVersion(db: BetterSqlite3.Database, module: string, version: number): void {
  if (module === OWN_MODULE) {
    db.prepare('DELETE FROM schema_version').run();
    db.prepare('INSERT INTO schema_version (version) VALUES (?)').run(version);
  } else {
    db.prepare('INSERT OR REPLACE INTO schema_modules (module, version) VALUES (?, ?)').run(module, version);
  }
}
