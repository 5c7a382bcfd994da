/*
 * Checks the two promises of `renewProfile`: what it writes keeps scripts in PDF files from
 * running, and what it removes leaves only the zoom levels behind. The first is tested through a
 * real window, the second on a made-up folder without any engine.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { renewProfile } from './profile.ts';
import { openTestbed } from './testbed.ts';
import { testing } from './testing.ts';
import { BrowserWindow } from './window.ts';

testing.begin();
const folder = openTestbed({});

/**
 * Its open action shows an alert as soon as a viewer that runs scripts has loaded it. The doubled
 * backslashes leave single ones in the file, where they escape the brackets inside the PDF string.
 */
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
  // Nothing announces that a script did not run, so the viewer gets a while in which an alert
  // would have shown up.
  await pause(1500);
  assert.deepEqual(dialogs, []);
});

test('nothing stays in the folder but the size of the letters that a person has set', () => {
  const used = join(folder, 'used');
  const preferences = join(used, 'Default/Preferences');
  mkdirSync(join(used, 'Default/Cache'), { recursive: true });
  writeFileSync(join(used, 'Default/History'), 'Titles of mail');
  const sizes = { x: { 'app.mailpage.invalid': { zoom_level: 1.2 } } };
  writeFileSync(preferences, JSON.stringify({ sessions: ['Titles'], partition: { per_host_zoom_levels: sizes } }));
  renewProfile(used);
  // The listing includes folders, so a leftover `Cache` would fail the test as surely as
  // `History`.
  assert.deepEqual(readdirSync(used, { recursive: true }).sort(), ['Default', 'Default/Preferences']);
  const { sessions, partition } = JSON.parse(readFileSync(preferences, 'utf8'));
  // `sessions` stands for all that must go, and the zoom levels must come through unchanged. The
  // script settings that are written beside them are not compared here.
  assert.deepEqual([sessions, partition], [undefined, { per_host_zoom_levels: sizes }]);
});
