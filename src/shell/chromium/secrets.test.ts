/*
 * Seals and opens a text with a throwaway key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeStorage } from './secrets.ts';
import { testing } from './testing.ts';

test('a text comes back from its seal, which never looks the same twice and shows when it was touched', () => {
  // Comes before the first sealing, so the key is made in memory and no keyring is asked.
  testing.begin();
  assert.equal(safeStorage.isEncryptionAvailable(), true);
  const sealed = safeStorage.encryptString('pässword');
  assert.equal(safeStorage.decryptString(sealed), 'pässword');
  assert.notDeepEqual(safeStorage.encryptString('pässword'), sealed);
  // The last byte is ciphertext, so flipping one bit makes the tag check in final() throw.
  sealed[sealed.length - 1] = (sealed.at(-1) ?? 0) ^ 1;
  assert.throws(() => safeStorage.decryptString(sealed));
});
