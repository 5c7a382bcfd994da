/*
 * Checks the file dialogs without showing one: the arguments built for both desktop programs, the
 * end of a dialog whose program was killed, and the error where neither program is installed. The
 * middle test reads process ids from `/proc`, so it runs on Linux only.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { dialog, type FileQuestion, kdialogArguments, zenityArguments } from './dialog.ts';

/**
 * Quotes and `$(…)` in the title would be changed by a shell. The expected lists show them
 * arriving untouched within one argument.
 */
const question: FileQuestion = {
  save: true,
  folder: false,
  several: false,
  title: 'Save "$(all)"',
  start: '/home/ada/Letter.eml',
  filters: [
    { name: 'Mail', extensions: ['eml'] },
    { name: 'All files', extensions: ['*'] },
  ],
};

test('each desktop program is asked for files in its own words', () => {
  assert.deepEqual(zenityArguments(question), [
    ...['--file-selection', '--separator=\n', '--save', '--confirm-overwrite', '--title=Save "$(all)"'],
    ...['--filename=/home/ada/Letter.eml', '--file-filter=Mail | *.eml *.EML', '--file-filter=All files | *'],
  ]);
  assert.deepEqual(kdialogArguments(question), [
    ...['--title', 'Save "$(all)"', '--getsavefilename', '/home/ada/Letter.eml'],
    'Mail (*.eml *.EML)\nAll files (*)',
  ]);
  assert.ok(zenityArguments({ ...question, save: false, folder: true }).includes('--directory'));
  assert.ok(kdialogArguments({ ...question, save: false, several: true }).includes('--multiple'));
});

test('a dialog ends also with a program that was killed', { skip: process.platform !== 'linux' }, async () => {
  const asker = new URL('./asker.ts', import.meta.url).href;
  const ask = `const { Asker } = await import('${asker}'); new Asker('sleep', ['100']);`;
  // A process of its own, since it gets killed: SIGKILL leaves it no chance to clean up after
  // itself.
  const { pid } = spawn(process.execPath, ['--input-type=module', '-e', ask]);
  assert.ok(pid);
  const runs = (id: string) =>
    existsSync(`/proc/${id}`) && readFileSync(`/proc/${id}/cmdline`, 'utf8').startsWith('sleep');
  // Until the child has started this is empty, and `runs` then reads `/proc/cmdline`, the kernel's
  // own line, which does not begin with "sleep".
  const dialog = () => readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim();
  while (!runs(dialog())) await pause(20);
  // Kept before the kill, because the list of children vanishes with the parent.
  const shown = dialog();
  process.kill(pid, 'SIGKILL');
  while (runs(shown)) await pause(20);
});

test('a computer without file dialogs is told what to install, and nobody is taken to have cancelled', async () => {
  Object.assign(process.env, { DISPLAY: ':0', PATH: '/nowhere' });
  await assert.rejects(dialog.showSaveDialog({}), /^Error: Install the package "zenity"/);
});
