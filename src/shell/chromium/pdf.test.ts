/*
 * Prints test pages to PDF files and opens these in the engine's own viewer, once in a view laid
 * over a window's page and once as the window's page. The tests share one folder, to which each
 * writes its own file. Both have to wait for a viewer that does not say when it is ready, so they
 * repeat or poll until the effect shows.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { openTestbed } from './testbed.ts';
import { testing } from './testing.ts';
import { WebContentsView } from './view.ts';
import { BrowserWindow } from './window.ts';

testing.begin();
const folder = openTestbed({
  'pages.html': '<p>A line.</p>'.repeat(50),
  'bar.html': '<title>bar</title>',
});

test('a page becomes a PDF, and a view over another page shows it and hands its keys to the program', {
  timeout: 300_000,
}, async (t) => {
  const drawn = new BrowserWindow({ show: false });
  await drawn.loadURL('testpage://bed/pages.html');
  const pdf = await drawn.webContents.printToPDF({ printBackground: true, pageSize: 'A4' });
  // Latin-1 gives one character per byte, so the binary parts of the file do no harm to the
  // search. The page tree's `Count` is the number of pages: the fifty paragraphs need two.
  const root = /<<[^<>]*\/Type \/Pages\b[^<>]*\/Count (\d+)/.exec(pdf.toString('latin1'));
  assert.equal(root?.[1], '2');
  const file = join(folder, 'pages.pdf');
  writeFileSync(file, pdf);

  const window = new BrowserWindow({ width: 600, height: 500 });
  const view = new WebContentsView({ webPreferences: { plugins: true } });
  window.contentView.addChildView(view);
  view.setBounds({ x: 0, y: 96, width: 600, height: 404 });
  await window.loadURL('testpage://bed/bar.html');
  const address = `${pathToFileURL(file)}#toolbar=0&view=Fit`;
  await view.webContents.loadURL(address);
  assert.equal(view.webContents.getURL(), address);

  // The viewer inside the frame needs a moment more, and says nothing when it is there.
  const pressed = once(view.webContents, 'before-input-event', { signal: t.signal });
  // The view covers the window from y 96 to 500, so a click at 300 lands in it and moves the keys
  // there. Input is sent to the window, yet the view must report it. Early rounds may be lost,
  // hence the repetition.
  const press = setInterval(() => {
    for (const type of ['mouseDown', 'mouseUp'] as const) {
      window.webContents.sendInputEvent({ type, x: 300, y: 300, button: 'left', clickCount: 1 });
    }
    window.webContents.sendInputEvent({ type: 'keyDown', keyCode: 'P', modifiers: ['control'] });
  }, 100);
  // The timer is stopped on failure too, or it would keep sending after the test's time limit has
  // ended the wait.
  const [, { type, key, control }] = await pressed.finally(() => clearInterval(press));
  assert.deepEqual([type, key.toLowerCase(), control], ['keyDown', 'p', true]);
});

test('a window keeps the name it was given when the viewer has read another in the file', {
  timeout: 300_000,
}, async () => {
  const drawn = new BrowserWindow({ show: false });
  await drawn.loadURL('testpage://bed/bar.html');
  const file = join(folder, 'titled.pdf');
  writeFileSync(file, await drawn.webContents.printToPDF({}));

  const window = new BrowserWindow({ title: 'Invoice.pdf', webPreferences: { plugins: true } });
  // Listening starts before the load, so that the title cannot be missed. `bar` is the title of
  // the printed page, which the viewer finds in the file.
  const read = new Promise<void>((resolve) => {
    window.on('page-title-updated', (event, title) => {
      event.preventDefault();
      if (title === 'bar') resolve();
    });
  });
  await window.loadURL(pathToFileURL(file).href);
  await read;
  const title = async () => (await window.webContents.page.send('Target.getTargetInfo')).targetInfo.title;
  while ((await title()) !== 'Invoice.pdf') await pause(20);
});
