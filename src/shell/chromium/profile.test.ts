import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { openTestbed } from './testbed.ts';
import { testing } from './testing.ts';
import { BrowserWindow } from './window.ts';

testing.begin();
const folder = openTestbed({});

const PDF = `%PDF-1.7
1 0 obj <</Type /Catalog /Pages 2 0 R /OpenAction <</S /JavaScript /JS (app.alert\\("ran"\\);)>> >> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 300]>> endobj
trailer <</Root 1 0 R>>`;

test('a script in a PDF file does not run', async () => {
  const file = join(folder, 'script.pdf');
  writeFileSync(file, PDF);
  const window = new BrowserWindow({ webPreferences: { plugins: true } });
  const dialogs: unknown[] = [];
  window.webContents.page.on('Page.javascriptDialogOpening', ({ type }) => dialogs.push(type));
  await window.loadURL(pathToFileURL(file).href);
  await pause(1500);
  assert.deepEqual(dialogs, []);
});
