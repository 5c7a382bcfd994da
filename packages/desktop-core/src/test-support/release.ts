/*
 * Plays the publisher in tests: a key pair made on load signs notices that the update code accepts
 * with the exported public key.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import type { UpdateManifest } from '../updates.ts';

// What a maker with a key of their own publishes.

const keys = generateKeyPairSync('ed25519');
export const publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }).toString();
export const installer = Buffer.from('the installer');

export function notice(more: object = {}): UpdateManifest {
  const members = {
    platform: 'linux' as const,
    sha256: createHash('sha256').update(installer).digest('hex'),
    size: installer.length,
    url: 'https://example.org/setup',
    version: '1.10.0',
    ...more,
  };
  // The checking side sorts by name too, so the order of the returned members does not matter.
  const sorted = Object.fromEntries(Object.entries(members).sort());
  const signature = sign(null, Buffer.from(JSON.stringify(sorted)), keys.privateKey).toString('base64');
  return { signature, ...members };
}
