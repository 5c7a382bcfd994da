import type BetterSqlite3 from 'better-sqlite3';

/** One step of a schema: SQL text, or a function for what SQL alone cannot do. Shipped steps are never edited. */
export type Migration = string | ((db: BetterSqlite3.Database) => void);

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
    db.transaction(() => {
      if (typeof migration === 'string') db.exec(migration);
      else migration(db);
      setVersion(db, module, index + 1);
    }).immediate();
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
