/*
 * Runs a program with two windows in a Node process of its own and compares the order of the
 * events that it prints. Quitting has to ask all windows first and close them only when none
 * refuses. The child gets the shell's address, a data folder and this very file, which serves as a
 * page to load.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';

/** The first quit is refused by the second window, the close by the person's own hand by the first. */
const PROGRAM = `
  const { app, BrowserWindow, testing } = await import(process.argv[1]);
  testing.begin();
  app.setPath('userData', process.argv[2]);
  for (const name of ['before-quit', 'will-quit', 'window-all-closed']) app.on(name, () => console.log(name));
  app.whenReady().then(async () => {
    const [first, second] = ['first', 'second'].map((name) => {
      const window = new BrowserWindow();
      for (const event of ['close', 'closed']) window.on(event, () => console.log(name, event));
      return window;
    });
    await Promise.all([first.webContents.page.opened, second.webContents.page.opened]);
    second.once('close', (event) => event.preventDefault());
    app.quit();
    console.log('refused', first.isDestroyed(), second.isDestroyed());
    await first.loadURL('file://' + process.argv[3]);
    first.once('close', (event) => {
      event.preventDefault();
      setImmediate(() => app.quit());
    });
    // Wishing to go elsewhere is no wish to close.
    await first.webContents.executeJavaScript("location = 'https://example.com/'", true);
    setTimeout(() => first.webContents.page.tell('Page.close'), 500);
  });
`;

test('every window is asked before any is closed, and one refusal leaves all as it was', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quit-'));
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const shell = new URL('./index.ts', import.meta.url).href;
  // With `-e` there is no script path among the arguments, so the program finds the shell at
  // `process.argv[1]`, the folder at 2 and the page at 3.
  const args = ['--input-type=module', '-e', PROGRAM, shell, folder, import.meta.filename];
  const { stdout } = await promisify(execFile)(process.execPath, args, { timeout: 300_000 });
  // The first quit asks both windows, and the second's refusal keeps both. `Page.close` then asks
  // the first alone, which refuses and quits on the next turn. By now the refusing listeners are
  // used up, so both agree and close. A `first close` from the attempted navigation, or a
  // `window-all-closed`, would be a line too many.
  assert.deepEqual(stdout.trimEnd().split('\n'), [
    ...['before-quit', 'first close', 'second close', 'refused false false'],
    'first close',
    ...['before-quit', 'first close', 'second close'],
    ...['first closed', 'second closed', 'will-quit'],
  ]);
});
