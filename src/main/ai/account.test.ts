import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { Store } from '@veltrane/desktop-core';
import { safeStorage } from '../../shell/index.ts';
import { frame } from '../frame.ts';
import { ATTACH_WINDOW_MS, applyAttachUrl, attachHandbackOk, openAttach } from './account.ts';

const handback = (state = '') => new URL(`vtr://attach?token=t&kind=brask&server=https://a.example${state}`);

beforeEach(() => {
  frame.pendingAttach = null;
});

test('a handback counts once, and only for the Connect that this program started last', () => {
  const stale = openAttach('tandrel').nonce;
  assert.equal(attachHandbackOk(handback(`&state=${stale}x`)).ok, false);
  assert.equal(attachHandbackOk(handback(`&state=${stale}`)).ok, false, 'the first answer used it up');

  openAttach('tandrel');
  const { nonce } = openAttach('brask');
  assert.notEqual(nonce, stale);
  assert.equal(attachHandbackOk(handback(`&state=${nonce}`)).ok, true);
  assert.deepEqual(attachHandbackOk(handback()), { ok: false, why: 'no Connect was started from this app' });
});

test('a Connect lapses after ten minutes', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1 });
  openAttach('brask');
  t.mock.timers.setTime(1 + ATTACH_WINDOW_MS);
  assert.equal(attachHandbackOk(handback()).ok, true);
  openAttach('brask');
  t.mock.timers.setTime(2 + 2 * ATTACH_WINDOW_MS);
  assert.equal(attachHandbackOk(handback()).ok, false);
});

test('an account is connected only with its own server and a sealed token', (t) => {
  const serverUrl = 'https://accounts.example';
  const store = new Store(':memory:', { accountServices: [serverUrl] });
  const pushed = t.mock.fn();
  const window = {
    isDestroyed: () => false,
    isMinimized: () => false,
    show() {},
    focus() {},
    webContents: { send: pushed },
  };
  Object.assign(frame, { store, mainWindow: window });
  t.after(() => {
    Object.assign(frame, { store: null, mainWindow: null });
    store.close();
  });
  t.mock.method(console, 'log', () => {});
  const link = `vtr://attach?token=t&kind=brask&server=${serverUrl}`;
  const canSeal = t.mock.method(safeStorage, 'isEncryptionAvailable', () => false);

  openAttach('brask');
  assert.equal(applyAttachUrl(link), null);
  assert.equal(store.attachment.state, null);

  canSeal.mock.mockImplementation(() => true);
  t.mock.method(safeStorage, 'getSelectedStorageBackend', () => 'gnome_libsecret');
  t.mock.method(safeStorage, 'encryptString', (text: string) => Buffer.from(text));
  const held = () => store.sql("SELECT 1 FROM secrets WHERE scope = 'attach'").get() !== undefined;
  openAttach('brask');
  assert.equal(applyAttachUrl(link.replace('accounts.', 'accounts-')), null);
  assert.deepEqual([store.attachment.state, held()], [null, false], 'another server that looks alike');

  openAttach('brask');
  assert.deepEqual(applyAttachUrl(link), { kind: 'brask', serverUrl });
  canSeal.mock.mockImplementation(() => false);
  openAttach('tandrel');
  assert.equal(applyAttachUrl(link.replace('brask', 'tandrel')), null);
  assert.deepEqual([store.attachment.state, held()], [null, false], 'the old token would go to the new account');
  assert.deepEqual(
    pushed.mock.calls.map((call) => call.arguments[0]),
    ['vtr:attach-failed', 'vtr:attach-failed', 'vtr:attached', 'vtr:attach-failed'],
  );
});
