import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeBehind } from './behind-the-screen.ts';

test('a window goes beside the primary display, on a side where no other display is', () => {
  const size = { width: 1280, height: 860 };
  const at = (x: number, y: number) => ({ x, y, width: 1920, height: 1080 });
  const primary = at(0, 0);
  const around = [primary, at(1920, 0), at(-1920, 0), at(0, 1080), at(0, -1080)];
  assert.deepEqual(placeBehind(size, [primary], primary), { x: 2320, y: 0 });
  assert.deepEqual(placeBehind(size, [primary, at(1920, 0)], primary), { x: -1680, y: 0 });
  assert.deepEqual(placeBehind(size, []), { x: 2320, y: 0 });
  assert.deepEqual(placeBehind(size, around, primary), { x: -1920 - 1280 - 4000, y: 0 });
});
