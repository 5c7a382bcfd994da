/*
 * Runs the two pure halves of the printer list, the offer and the reading of the registry's
 * answer, on made-up input, so no printer is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultPrinterFrom, printersToOffer } from './printers.ts';

test('the default printer is marked and chosen, else the first', () => {
  const listed = [
    { name: 'A', displayName: 'Alpha' },
    { name: 'B', displayName: '' },
  ];
  // B has an empty display name, so its label falls back on the name before the mark is added: "B
  // (default)".
  const { printers, chosen } = printersToOffer(listed, 'B');
  assert.deepEqual([printers.map(({ label }) => label), chosen], [['Alpha', 'B (default)'], 'B']);
  assert.equal(printersToOffer(listed, null).chosen, 'A');
  assert.equal(printersToOffer([], 'B').chosen, null);
});

test('the default printer is read out of what the registry tool writes', () => {
  const written = (value: string) => `\r\nHKEY_CURRENT_USER\\Windows\r\n    Device    REG_SZ    ${value}\r\n\r\n`;
  assert.equal(defaultPrinterFrom(written('Office 2nd floor,winspool,Ne01:')), 'Office 2nd floor');
  assert.equal(defaultPrinterFrom(written('')), null);
  assert.equal(defaultPrinterFrom('ERROR: no such value.'), null);
});
