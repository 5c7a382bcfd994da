import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import type { SafeStorage } from 'electron';
import { program } from './paths.ts';
import { isTesting } from './testing.ts';

type Keyring = typeof import('@napi-rs/keyring');

const NONCE_BYTES = 12;
const TAG_BYTES = 16;

let key: Buffer | undefined;
let refused = false;

/** Texts sealed by a key that the desktop's keyring keeps. Without a keyring there is no sealing: no key lies in a file. */
export const safeStorage = {
  isEncryptionAvailable: () => findKey() !== undefined,
  getSelectedStorageBackend: () => (findKey() && !isTesting() ? 'gnome_libsecret' : 'unknown'),
  encryptString(text) {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', requireKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
  },
  decryptString(sealed) {
    const nonce = sealed.subarray(0, NONCE_BYTES);
    const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
    const opener = createDecipheriv('aes-256-gcm', requireKey(), nonce, { authTagLength: TAG_BYTES }).setAuthTag(tag);
    return Buffer.concat([opener.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)), opener.final()]).toString('utf8');
  },
} satisfies Pick<
  SafeStorage,
  'isEncryptionAvailable' | 'getSelectedStorageBackend' | 'encryptString' | 'decryptString'
>;

function requireKey(): Buffer {
  const found = findKey();
  if (!found) throw new Error('The desktop has no keyring that could keep a secret.');
  return found;
}

/** Asked once a run: a person who refuses to unlock the keyring is not asked again and again. */
function findKey(): Buffer | undefined {
  if (key || refused) return key;
  if (isTesting()) {
    key = randomBytes(32);
    return key;
  }
  try {
    key = keyFromKeyring();
  } catch (error) {
    refused = true;
    console.error('[secrets] No keyring:', error instanceof Error ? error.message : error);
  }
  return key;
}

function keyFromKeyring(): Buffer {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) throw new Error('this session has no message bus.');
  const { Entry }: Keyring = createRequire(import.meta.url)('@napi-rs/keyring');
  // Left to choose, the library falls back to the kernel's memory, and all that was sealed is lost at the next start.
  const entry = new Entry(program.name, 'sealing key', { linux: { store: 'secret-service' } });
  const kept = entry.getSecret();
  if (kept) return Buffer.from(kept);
  const made = randomBytes(32);
  entry.setSecret(made);
  if (!made.equals(Buffer.from(entry.getSecret() ?? []))) throw new Error('the keyring did not keep the key.');
  return made;
}
