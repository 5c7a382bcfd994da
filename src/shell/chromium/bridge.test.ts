/*
 * Drives a hidden window whose preload exposes a bridge, and checks both ends of each crossing:
 * what the page sees, through `executeJavaScript`, and what the `ipcMain` handlers receive. The
 * steps share one window, so `asked` holds the arguments of the latest `ask` alone, while `heard`
 * gathers in the page until the end.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipcMain } from './ipc.ts';
import { openTestbed } from './testbed.ts';
import { testing } from './testing.ts';
import { BrowserWindow } from './window.ts';

testing.begin();
/**
 * `atFirst` is taken while the page's first script runs, so it shows whether the bridge was there
 * by then.
 */
const folder = openTestbed({
  'index.html': '<script src="page.js"></script>',
  'page.js': 'let heard = []; const atFirst = typeof bridge;',
});
writeFileSync(
  join(folder, 'bridge.js'),
  `const { contextBridge, ipcRenderer, webUtils } = require('electron');
  contextBridge.exposeInMainWorld('bridge', {
    ask: (...given) => ipcRenderer.invoke('ask', ...given),
    tell: (word) => ipcRenderer.send('tell', word),
    pathOf: (file) => webUtils.getPathForFile(file),
    listen(callback) {
      const listener = (_event, payload) => callback(payload);
      ipcRenderer.on('pushed', listener);
      return () => ipcRenderer.removeListener('pushed', listener);
    },
  });`,
);

test('a page has its bridge before its first script, and nothing else of the program', async () => {
  const window = new BrowserWindow({ show: false, webPreferences: { preload: join(folder, 'bridge.js') } });
  await window.loadURL('testpage://bed/index.html');
  const page = (code: string) => window.webContents.executeJavaScript(code);

  // The `Reflect` calls answer false where a plain delete or assignment might throw or pass
  // silently.
  assert.deepEqual(
    await page(`[atFirst, typeof require, typeof process, typeof __wire, typeof world,
      Object.isFrozen(bridge), Reflect.deleteProperty(window, 'bridge'), Reflect.set(window, 'bridge', 1)]`),
    ['object', 'undefined', 'undefined', 'undefined', 'undefined', true, false, false],
  );

  // Each value must arrive as it was on the way in and on the way back.
  const values = [
    null,
    undefined,
    Number.NaN,
    -Infinity,
    new Uint8Array([0, 255]),
    new Date(5),
    { $: 'mine', gone: undefined },
  ];
  let asked: unknown[] = [];
  ipcMain.handle('ask', (_event, ...given) => {
    asked = given;
    if (given[0] === 'fail') throw new TypeError('no such thing');
    return given;
  });
  // The same list as `values`, as source text, because the page must build its own objects; change
  // both together.
  const script = `[null, undefined, NaN, -Infinity, new Uint8Array([0, 255]), new Date(5), { $: 'mine', gone: undefined }]`;
  // The page inspects the reply itself, so these checks do not depend on how `executeJavaScript`
  // carries such values.
  const returned = await page(`bridge.ask(...${script}).then((back) =>
    [back[1] === undefined, Number.isNaN(back[2]), back[4] instanceof Uint8Array, back[5].getTime(), 'gone' in back[6]])`);
  assert.deepEqual(asked, values);
  assert.deepEqual(returned, [true, true, true, 5, true]);
  await assert.rejects(page(`bridge.ask('fail')`), /no such thing/);
  assert.equal(await page(`bridge.pathOf(new File(['x'], 'made-here'))`), '');
  // One list has records with identical keys; the other ends in a record that lacks two of them.
  const alike = 'Array.from({ length: 30 }, (_, at) => ({ at, gone: undefined, on: new Date(at) }))';
  const records = Array.from({ length: 30 }, (_, at) => ({ at, gone: undefined, on: new Date(at) }));
  const lists = [records, [...records, { at: 30 }]];
  const back = await page(`bridge.ask(${alike}, [...${alike}, { at: 30 }]).then(JSON.stringify)`);
  assert.deepEqual([asked, back], [lists, JSON.stringify(lists)]);
  assert.equal(await page(`bridge.ask('x'.repeat(5e6)).then(([text]) => text.length)`), 5e6);

  // The first text is not JSON and the second has a kind but nothing after it; the sends below
  // must still arrive.
  await window.webContents.page.evaluate(`__wire('no text of ours'); __wire('["invoke"]')`);
  const told: unknown[] = [];
  ipcMain.on('tell', (_event, word) => told.push(word));
  // `tell` gives no answer, so the closing `ask` is what the page call waits for before `told` is
  // compared.
  await page(`for (let word = 0; word < 50; word++) bridge.tell(word); bridge.ask()`);
  assert.deepEqual(told, [...Array(50).keys()]);

  await page(`var stop = bridge.listen((payload) => heard.push(payload.length)); 0`);
  // The large payload stands between small ones to show that size does not change the order. After
  // `stop()`, `unheard` would add a 7.
  for (const size of [1, 3e6, 2]) window.webContents.send('pushed', 'x'.repeat(size));
  await page('stop()');
  window.webContents.send('pushed', 'unheard');
  assert.deepEqual(await page('heard'), [1, 3e6, 2]);
});
