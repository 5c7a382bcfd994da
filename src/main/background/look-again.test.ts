import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Store } from '@veltrane/desktop-core';
import type { BrowserWindow } from '../../shell/index.ts';
import { frame } from '../frame.ts';
import { lookAgain } from './look-again.ts';

test('every window looks again once for many changes, and once more when something put away is due', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  const due = 1_200_000;
  const told: string[] = [];
  const window = (name: string) =>
    ({ isDestroyed: () => false, webContents: { send: () => told.push(`${name} ${Date.now()}`) } }) as unknown;
  frame.mainWindow = window('main') as BrowserWindow;
  frame.messageWindows.add(window('message') as BrowserWindow);
  frame.store = { nextDue: ({ after }: { after: number }) => (due > after ? due : null) } as unknown as Store;
  lookAgain();
  t.mock.timers.tick(300);
  lookAgain();
  t.mock.timers.tick(200);
  assert.deepEqual(told.splice(0), ['main 1000500', 'message 1000500']);
  for (let step = 0; step < 1000; step += 1) t.mock.timers.tick(500);
  assert.deepEqual(told, ['main 1200500', 'message 1200500']);
});
