import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { ATTACH_WINDOW_MS, attachHandbackOk, openAttach } from './ai-account.ts';
import { frame } from './frame.ts';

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
