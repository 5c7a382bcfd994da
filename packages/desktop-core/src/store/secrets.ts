import { Refusal } from '../refusal.ts';
import type { Store } from './index.ts';

/** The part of the desktop's secure storage that the library uses. */
export interface SafeStorage {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(sealed: Buffer): string;
  getSelectedStorageBackend?(): string;
}

export interface SecretBackend {
  available(): boolean;
  seal(text: string): Buffer;
  open(sealed: Buffer): string;
}

export interface SecretStore {
  /** May throw on a machine without a keychain. */
  get(scope: string, name: string): string | null;
  /** `kind` names the secret in the sentence a person reads when it cannot be kept: "password", "Google sign-in". */
  put(scope: string, name: string, value: string, kind?: string): void;
  /** A row exists. Never throws. */
  has(scope: string, name: string): boolean;
  /** A value is held and opens. Never throws. */
  usable(scope: string, name: string): boolean;
  delete(scope: string, name: string): boolean;
  deleteScope(scope: string): number;
}

export function secureStorageBackend(safeStorage: SafeStorage): SecretBackend {
  return {
    // "basic_text" (Linux without a keyring) seals with a key that is built in: anybody could open it.
    available: () => safeStorage.isEncryptionAvailable() && safeStorage.getSelectedStorageBackend?.() !== 'basic_text',
    seal: (text) => safeStorage.encryptString(text),
    open: (sealed) => safeStorage.decryptString(sealed),
  };
}

export function secretStore(store: Store, backend: SecretBackend): SecretStore {
  const sealedOf = (scope: string, name: string) =>
    store.sql('SELECT sealed FROM secrets WHERE scope = ? AND name = ?').get(scope, name) as
      | { sealed: Buffer }
      | undefined;

  return {
    get(scope, name) {
      const row = sealedOf(scope, name);
      return row ? backend.open(row.sealed) : null;
    },
    put(scope, name, value, kind = 'secret') {
      const sealed = seal(backend, value);
      if (!sealed) {
        throw new Refusal(
          'SECRET_STORE_UNAVAILABLE',
          `This computer cannot store the ${kind} safely, so it was not saved.`,
        );
      }
      store
        .sql('INSERT OR REPLACE INTO secrets (scope, name, sealed, created_at) VALUES (?, ?, ?, ?)')
        .run(scope, name, sealed, Date.now());
    },
    has: (scope, name) => holds(() => sealedOf(scope, name) !== undefined),
    usable(scope, name) {
      return holds(() => this.get(scope, name) !== null);
    },
    delete(scope, name) {
      return store.sql('DELETE FROM secrets WHERE scope = ? AND name = ?').run(scope, name).changes > 0;
    },
    deleteScope: (scope) => store.sql('DELETE FROM secrets WHERE scope = ?').run(scope).changes,
  };
}

function seal(backend: SecretBackend, value: string): Buffer | null {
  try {
    return backend.available() ? backend.seal(value) : null;
  } catch {
    return null;
  }
}

function holds(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}
