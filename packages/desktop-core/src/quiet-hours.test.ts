import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inQuietHours } from './quiet-hours.ts';

test('quiet hours follow the local clock, across midnight too', () => {
  const cases: [startHour: number | null, endHour: number | null, hour: number, minute: number, quiet: boolean][] = [
    [9, 17, 8, 59, false],
    [9, 17, 9, 0, true],
    [9, 17, 16, 59, true],
    [9, 17, 17, 0, false],
    [22, 7, 23, 30, true],
    [22, 7, 6, 59, true],
    [22, 7, 7, 0, false],
    [0, 6, 0, 0, true],
    [22, 0, 23, 59, true],
    [22, 0, 0, 0, false],
    [22, 22, 22, 0, false],
    [null, 22, 3, 0, false],
    [22, null, 23, 0, false],
  ];
  for (const [startHour, endHour, hour, minute, quiet] of cases) {
    const at = new Date(2025, 2, 5, hour, minute);
    assert.equal(inQuietHours({ startHour, endHour }, at), quiet, `${startHour} to ${endHour} at ${hour}:${minute}`);
    assert.equal(inQuietHours({ startHour, endHour }, at.getTime()), quiet);
  }
});
