import assert from 'node:assert/strict';
import { test } from 'node:test';
import { liveIn } from './test-support/home-zone.ts';
import { allZones, localZone, partsOf, resolveZoned, wallOf, zonePartsAt } from './zones.ts';

const HOUR = 3_600_000;

test('a wall clock becomes the instant its zone kept that day', () => {
  const cases: [wall: string, zone: string, instant: string, skipped?: boolean][] = [
    ['2026-07-01T09:00:00', 'Europe/London', '2026-07-01T08:00:00Z'],
    ['2026-12-01T09:00:00', 'Europe/London', '2026-12-01T09:00:00Z'],
    // Skipped in spring: forward by the gap, here half an hour only.
    ['2026-03-29T01:30:00', 'Europe/London', '2026-03-29T01:30:00Z', true],
    ['2026-10-04T02:10:00', 'Australia/Lord_Howe', '2026-10-03T15:40:00Z', true],
    // Twice in autumn: the first.
    ['2026-10-25T01:30:00', 'Europe/London', '2026-10-25T00:30:00Z'],
    ['2026-11-01T01:30:00', 'America/New_York', '2026-11-01T05:30:00Z'],
    // The island that left a whole day out.
    ['2011-12-31T00:00:00', 'Pacific/Apia', '2011-12-30T10:00:00Z'],
    ['2026-08-12T14:00:00', 'Asia/Kolkata', '2026-08-12T08:30:00Z'],
    ['0099-01-01T00:00:00', 'UTC', '0099-01-01T00:00:00Z'],
    // Unknown, and no zone although the engine knows the three letters.
    ['2026-08-12T14:00:00', 'Mars/Base', '2026-08-12T14:00:00Z'],
    ['2026-08-12T14:00:00', 'BST', '2026-08-12T14:00:00Z'],
  ];
  for (const [wall, zone, instant, skipped = false] of cases) {
    assert.deepEqual(resolveZoned(partsOf(wall), zone), { at: Date.parse(instant), skipped }, `${wall} ${zone}`);
  }
});

test('every hour of a year comes back from the clock that shows it', () => {
  for (const zone of [
    'Europe/Dublin',
    'America/St_Johns',
    'Africa/Casablanca',
    'Pacific/Chatham',
    'Antarctica/Troll',
  ]) {
    for (let at = Date.UTC(2026, 0, 1); at < Date.UTC(2027, 0, 1); at += HOUR) {
      const back = resolveZoned(zonePartsAt(at, zone), zone);
      const repeated = at - back.at;
      assert.ok(!back.skipped && (repeated === 0 || repeated === HOUR || repeated === 2 * HOUR), `${zone} ${at}`);
    }
  }
});

test('a text that is no date of the calendar is refused', () => {
  for (const wall of ['', '2026-02-30T10:00:00', '2026-01-01T24:00:00', '2026-01-01', '2026-01-01T10:00:00Z'])
    assert.throws(() => partsOf(wall), RangeError);
  assert.equal(wallOf(partsOf('2028-02-29T23:59:59')), '2028-02-29T23:59:59');
});

test('the zones offered hold UTC, and the local one follows the computer', (t) => {
  const zones = allZones();
  assert.ok(zones.length > 400 && zones.includes('UTC') && zones.includes('Europe/London'));
  liveIn(t, 'Asia/Tokyo');
  assert.equal(localZone(), 'Asia/Tokyo');
  process.env.TZ = 'America/Lima';
  assert.equal(localZone(), 'America/Lima');
});
