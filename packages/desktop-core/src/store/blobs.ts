import type { Hash } from '../records.ts';
import type { Store } from './index.ts';

export function putBlob(store: Store, bytes: Uint8Array): Hash {
  throw new Error('putBlob: not built yet');
}

export function getBlob(store: Store, hash: Hash): Buffer | null {
  throw new Error('getBlob: not built yet');
}

export function verifyBlob(store: Store, hash: Hash): { ok: true } | { ok: false; reason: 'corrupt' | 'missing' } {
  throw new Error('verifyBlob: not built yet');
}
