/*
 * Pins which key chords fire an accelerator and how a menu spells it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chordsOf, shownKeys } from './accelerator.ts';

test('an accelerator fires on the keys a person presses for it', () => {
  const cases = [
    ['CmdOrCtrl+Shift+r', 'Ctrl+Shift+R'],
    ['Shift+CommandOrControl+Z', 'Ctrl+Shift+Z'],
    ['Ctrl+Down', 'Ctrl+ArrowDown'],
    ['Alt+1', 'Alt+1'],
    ['F9', 'F9'],
    ['Shift+F6', 'Shift+F6'],
    // On many keyboards a sign needs Shift.
    ['Ctrl+/', 'Ctrl+/', 'Ctrl+Shift+/'],
    ['Ctrl+Plus', 'Ctrl++', 'Ctrl+Shift++', 'Ctrl+='],
  ];
  // A row's first entry is the accelerator and the rest are its chords, compared in order:
  // `Ctrl+Plus` must give the plain form, then Shift, then `=`.
  for (const [accelerator = '', ...chords] of cases) assert.deepEqual(chordsOf(accelerator), chords);
});

test('a menu shows an accelerator in the words of the keyboard', () => {
  assert.equal(shownKeys('Shift+CmdOrCtrl+V'), 'Ctrl+Shift+V');
  assert.equal(shownKeys('Ctrl+Plus'), 'Ctrl++');
});
