/*
 * Pins the exact arguments handed to `lp`, with all options given and with none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lpArguments } from './print.ts';

test('pages are counted from 1 for the printing system, and a file name is never an option', () => {
  const pageRanges = [
    { from: 0, to: 2 },
    { from: 4, to: 4 },
  ];
  // Pages 0 to 2 become `1-3`, and 4 to 4 becomes the single page `5`. The file comes after `--`,
  // although its name starts like an option.
  assert.deepEqual(lpArguments('-o.pdf', { deviceName: 'Office', copies: 2, collate: false, pageRanges }), [
    ...['-d', 'Office', '-n', '2', '-o', 'collate=false', '-P', '1-3,5', '--', '-o.pdf'],
  ]);
  assert.deepEqual(lpArguments('/a.pdf', {}), ['-n', '1', '-o', 'collate=true', '--', '/a.pdf']);
});
