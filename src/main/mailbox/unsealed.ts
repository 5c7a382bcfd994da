import type { Store } from '@veltrane/desktop-core';
import type { PreferenceName } from '../../bridge/operations/preferences.ts';

/** A text that is kept unsealed: a computer that cannot reach its keyring must still remember it. */
export function readPlain(store: Store, scope: string, name: string): string | null {
  const row = store.sql('SELECT sealed FROM secrets WHERE scope = ? AND name = ?').get(scope, name) as
    | { sealed: Buffer }
    | undefined;
  return row ? row.sealed.toString('utf8') : null;
}

export function writePlain(store: Store, scope: string, name: string, value: string): void {
  store
    .sql('INSERT OR REPLACE INTO secrets (scope, name, sealed, created_at) VALUES (?, ?, ?, ?)')
    .run(scope, name, Buffer.from(value, 'utf8'), Date.now());
}

const SCOPE = 'app';

/** Null when it was never set. Callers treat that and a blank text as the default, never as 0. */
export const readPreference = (store: Store, name: PreferenceName): string | null => readPlain(store, SCOPE, name);

export function writePreference(store: Store, name: PreferenceName, value: string): void {
  writePlain(store, SCOPE, name, value);
}

/** As though it had never been set, which for some preferences is not the same as blank. */
export function forgetPreference(store: Store, name: PreferenceName): void {
  store.sql('DELETE FROM secrets WHERE scope = ? AND name = ?').run(SCOPE, name);
}
