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
  get(scope: string, name: string): string | null;
  /** `kind` names the secret in the sentence a person reads when it cannot be kept: "password", "Google sign-in". */
  put(scope: string, name: string, value: string, kind?: string): void;
  has(scope: string, name: string): boolean;
  usable(scope: string, name: string): boolean;
  delete(scope: string, name: string): boolean;
  deleteScope(scope: string): number;
}

export function secureStorageBackend(safeStorage: SafeStorage): SecretBackend {
  throw new Error('secureStorageBackend: not built yet');
}

export function secretStore(store: Store, backend: SecretBackend): SecretStore {
  throw new Error('secretStore: not built yet');
}
