import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type SafeStorage, secureStorageBackend } from './secrets.ts';
import { TemporaryStore } from './temporary-store.ts';

/**
 * Turning a text twice gives it back, so one function both seals and opens. `hunter2` is stored as
 * `2retnuh`, which is why a search of the disk for the plain word can tell sealed from unsealed.
 */
const turned = (text: string) => [...text].reverse().join('');

const keychain: SafeStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(turned(text)),
  decryptString: (sealed) => turned(sealed.toString()),
  getSelectedStorageBackend: () => 'gnome_libsecret',
};

function refuse(): never {
  throw new Error('locked');
}

test('a secret is kept sealed, replaced by the next, and goes with its scope', (t) => {
  const disk = new TemporaryStore(t);
  const before = disk.store.secrets(secureStorageBackend(keychain));
  before.put('mail:1', 'imap_password', 'older');
  before.put('mail:1', 'imap_password', 'hunter2');
  before.put('mail:2', 'imap_password', 'other');
  assert.ok(!disk.holdsOnDisk('hunter2'));

  const store = disk.reopen();
  const secrets = store.secrets(secureStorageBackend(keychain));
  assert.equal(secrets.get('mail:1', 'imap_password'), 'hunter2');
  assert.equal(secrets.get('mail:1', 'g_refresh'), null);
  const locked = store.secrets(secureStorageBackend({ ...keychain, decryptString: refuse }));
  // `has` only looks for the row, while `usable` also opens it and takes the keychain's error for
  // a no.
  assert.deepEqual([locked.has('mail:1', 'imap_password'), locked.usable('mail:1', 'imap_password')], [true, false]);
  // One row, not two: the second put under the same scope and name replaced the first.
  assert.equal(secrets.deleteScope('mail:1'), 1);
  assert.deepEqual(
    [secrets.usable('mail:1', 'imap_password'), secrets.usable('mail:2', 'imap_password')],
    [false, true],
  );
});

test('only a computer that cannot seal is a reason to fall back', (t) => {
  const { store } = new TemporaryStore(t);
  // No encryption, a backend that seals with a built-in key, and a keychain that throws: each
  // leaves `put` without a sealed value, so it refuses before it writes a row.
  const unable: Partial<SafeStorage>[] = [
    { isEncryptionAvailable: () => false },
    { getSelectedStorageBackend: () => 'basic_text' },
    { encryptString: refuse },
  ];
  for (const part of unable) {
    const secrets = store.secrets(secureStorageBackend({ ...keychain, ...part }));
    assert.throws(() => secrets.put('mail:1', 'g_refresh', 'x', 'Google sign-in'), {
      code: 'SECRET_STORE_UNAVAILABLE',
      message: 'This computer cannot store the Google sign-in safely, so it was not saved.',
    });
    assert.equal(secrets.has('mail:1', 'g_refresh'), false);
  }
  // Sealing works here and the write fails, so the database's own error has to come through
  // instead of the refusal above.
  store.db.exec('DROP TABLE secrets');
  const secrets = store.secrets(secureStorageBackend(keychain));
  assert.throws(() => secrets.put('mail:1', 'g_refresh', 'x'), { code: 'SQLITE_ERROR' });
});

test('the AI link accepts its own servers only, outlives a restart, and goes with its token', (t) => {
  const disk = new TemporaryStore(t, { accountServices: ['https://ai.example.org', 'http://127.0.0.1:81'] });
  // Only the whole origin counts: scheme, host and port. The entries with `@` carry a user name,
  // which is refused even where the host is right; the blob address has an allowed origin but is
  // no server, and the last one has no scheme and does not parse.
  const refused = [
    'http://ai.example.org',
    'https://ai.example.org:444',
    'https://ai-example.org',
    'https://ai.example.org.evil.net',
    'https://ai.example.org@evil.net',
    'https://me@ai.example.org',
    'blob:https://ai.example.org/x',
    'ai.example.org',
  ];
  for (const serverUrl of refused) {
    const attach = () => disk.store.attachment.attach({ kind: 'brask', serverUrl });
    assert.throws(attach, { code: 'SERVER_NOT_ALLOWED' }, serverUrl);
  }
  const serverUrl = 'https://ai.example.org/start';
  // The address is checked before the kind, so it takes an allowed one to reach this error. Its
  // path does not matter to the check and is kept.
  assert.throws(() => disk.store.attachment.attach({ kind: 'other', serverUrl }), { code: 'UNKNOWN_KIND' });
  assert.deepEqual(disk.store.attachment.capabilities, { mail: true, ai: false });

  disk.store.attachment.attach({ kind: 'brask', serverUrl });
  const store = disk.reopen();
  assert.deepEqual(store.attachment.state, { kind: 'brask', serverUrl });
  const secrets = store.secrets(secureStorageBackend(keychain));
  secrets.put('attach', 'token', 'x');
  store.attachment.detach(secrets);
  assert.deepEqual([store.attachment.capabilities.ai, secrets.has('attach', 'token')], [false, false]);
});
