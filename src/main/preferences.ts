import type { Store } from '@veltrane/desktop-core';

// Preferences are plain texts: a computer that cannot reach its keyring must still remember them.
const SCOPE = 'app';

/** Null when it was never set. Callers treat that and a blank text as the default, never as 0. */
export function readPreference(store: Store, name: string): string | null {
  const value = store.sql('SELECT sealed FROM secrets WHERE scope = ? AND name = ?').pluck().get(SCOPE, name);
  return Buffer.isBuffer(value) ? value.toString('utf8') : null;
}

export function writePreference(store: Store, name: string, value: string): void {
  store
    .sql('INSERT OR REPLACE INTO secrets (scope, name, sealed, created_at) VALUES (?, ?, ?, ?)')
    .run(SCOPE, name, Buffer.from(value, 'utf8'), Date.now());
}
