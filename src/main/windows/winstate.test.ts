/*
 * Checks the window state module against real files in a temporary folder, with plain rectangles
 * for screens and an event emitter for the window. The first three tests follow the path from
 * stored text or numbers to the size and place a window opens with. The last drives tracking
 * through its events and reads back what reached the disk.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { BrowserWindow } from '../../shell/index.ts';
import { load, opening, save, track, usable } from './winstate.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'winstate-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const screen = { x: 0, y: 0, width: 1920, height: 1080 };

test('opens as it was left, in sane sizes, and only where a screen still is', () => {
  // An empty object is valid, so only its missing fields get defaults and it opens unmaximized,
  // whereas an array or cut-off JSON counts as no file and opens maximized. At x 5000 the place is
  // dropped and 500 by 300 grows to the minimum. The text "900" is no number, so that width
  // becomes 1280.
  const cases: [saved: string, opened: object][] = [
    ['{}', { width: 1280, height: 860, maximized: false }],
    ['[1, 2]', { width: 1280, height: 860, maximized: true }],
    ['{"x": 10, "y":', { width: 1280, height: 860, maximized: true }],
    ['{"x":5000,"y":0,"width":500,"height":300,"maximized":false}', { width: 760, height: 520, maximized: false }],
    [
      '{"x":12.4,"y":-20,"width":"900","height":700,"maximized":true}',
      { x: 12, y: -20, width: 1280, height: 700, maximized: true },
    ],
  ];
  // Has to run before the loop, which writes the file.
  assert.deepEqual(opening(load(folder), [screen]), { width: 1280, height: 860, maximized: true }, 'no file');
  for (const [saved, opened] of cases) {
    writeFileSync(join(folder, 'window.json'), saved);
    assert.deepEqual(opening(load(folder), [screen]), opened, saved);
  }
});

test('a window that was left on a larger screen comes whole onto this one', () => {
  const laptop = { x: 0, y: 0, width: 1366, height: 728 };
  const left = { x: 60, y: 40, width: 1600, height: 1000, maximized: false };
  // The size is wider than the only screen, so the place goes and the frame is taken off: 1366 -
  // 16 = 1350 and 728 - 48 = 680.
  assert.deepEqual(opening(left, [laptop]), { width: 1350, height: 680, maximized: false });
  assert.deepEqual(opening(left, [laptop, { ...screen, x: 1366 }]), left, 'it may span two');
});

test('a window counts as visible when a title bar to grab is on some screen', () => {
  const size = { width: 800, height: 600 };
  // Exactly enough shows: 1920 - 1800 = 120 across and 1080 - 1020 = 60 down. One pixel further
  // either way leaves 119 or 59, which fails.
  assert.equal(usable({ ...size, x: 1800, y: 1020 }, [screen]), true);
  assert.equal(usable({ ...size, x: 1801, y: 1020 }, [screen]), false);
  assert.equal(usable({ ...size, x: 1800, y: 1021 }, [screen]), false);
  assert.equal(usable({ ...size, x: 0, y: 0 }, []), false);
});

test('a burst of moves is written once it is over, or as soon as the window closes', async () => {
  const bounds = { x: 0, y: 5, width: 900, height: 700 };
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: (): boolean => false,
    isMaximized: () => true,
    getNormalBounds: () => ({ ...bounds }),
  });
  track(window as unknown as BrowserWindow, folder, 30);
  const written = () => load(folder).x;
  save(folder, { ...bounds, maximized: false });
  // Each move takes a copy of the bounds. The loop leaves x at 10, but the last event saw 9, so
  // the 9 in the file shows that the copy is written and not the bounds at that later time.
  for (bounds.x = 1; bounds.x < 10; bounds.x += 1) window.emit('move');
  assert.equal(written(), 0);
  await pause(60);
  assert.equal(
    readFileSync(join(folder, 'window.json'), 'utf8'),
    '{"x":9,"y":5,"width":900,"height":700,"maximized":true}',
  );

  bounds.x = 20;
  window.emit('close');
  assert.equal(written(), 20);
  // Once the window is destroyed its bounds are no longer read, so 30 can reach the file only from
  // the copy that the move left pending.
  bounds.x = 30;
  window.emit('move');
  window.isDestroyed = () => true;
  window.emit('closed');
  assert.equal(written(), 30);
  assert.equal(save(join(folder, 'gone'), { ...bounds, maximized: false }), false);
});
