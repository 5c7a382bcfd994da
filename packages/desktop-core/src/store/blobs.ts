import { createHash } from 'node:crypto';
import { faultKind } from '../file-faults.ts';
import type { Hash } from '../records.ts';
import type { Store } from './index.ts';

/** Bytes that went bad on the disk are mended when the same mail comes by again. */
const KEEP_BYTES = `
  INSERT INTO blobs (hash, size, data) VALUES (?, ?, ?)
  ON CONFLICT (hash) DO UPDATE SET size = excluded.size, data = excluded.data WHERE data IS NOT excluded.data`;

export function putBlob(store: Store, bytes: Uint8Array): Hash {
  const hash = hashOf(bytes);
  store.sql(KEEP_BYTES).run(hash, bytes.byteLength, bytes);
  return hash;
}

export function getBlob(store: Store, hash: Hash): Buffer | null {
  const data = readBlob(store, hash);
  return data instanceof Buffer ? data : null;
}

export function verifyBlob(store: Store, hash: Hash): { ok: true } | { ok: false; reason: 'corrupt' | 'missing' } {
  const data = readBlob(store, hash);
  if (typeof data === 'string') return { ok: false, reason: data };
  return hashOf(data) === hash ? { ok: true } : { ok: false, reason: 'corrupt' };
}

function readBlob(store: Store, hash: Hash): Buffer | 'missing' | 'corrupt' {
  try {
    const data = store.sql('SELECT data FROM blobs WHERE hash = ?').pluck().get(hash);
    return data instanceof Buffer ? data : 'missing';
  } catch (failure) {
    // A damaged page costs the message that lies on it, and nothing else.
    if (faultKind(failure) === 'damaged') return 'corrupt';
    throw failure;
  }
}

function hashOf(bytes: Uint8Array): Hash {
  return createHash('sha256').update(bytes).digest('hex');
}
