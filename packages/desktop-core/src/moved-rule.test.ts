import assert from 'node:assert/strict';
import { test } from 'node:test';
import { movedRule } from './moved-rule.ts';

const TUESDAY = '2026-07-07T09:00:00';

test('what a rule says of its days and its end moves along with the start of its series', () => {
  const cases: [rule: string, to: string, moved: string, zone?: string][] = [
    ['FREQ=WEEKLY;BYDAY=TU', '2026-07-08T09:00:00', 'FREQ=WEEKLY;BYDAY=WE'],
    ['FREQ=WEEKLY;BYDAY=MO,TU', '2026-07-06T10:00:00', 'FREQ=WEEKLY;BYDAY=SU,MO'],
    ['FREQ=MONTHLY;BYDAY=1TU', '2026-07-16T09:00:00', 'FREQ=MONTHLY;BYDAY=3TH'],
    ['FREQ=MONTHLY;BYDAY=-4TU', '2026-07-31T09:00:00', 'FREQ=MONTHLY;BYDAY=-1FR'],
    ['FREQ=YEARLY;BYMONTH=7;BYMONTHDAY=7', '2026-08-01T09:00:00', 'FREQ=YEARLY;BYMONTH=8;BYMONTHDAY=1'],
    ['FREQ=MONTHLY;BYDAY=MO,TU,WE;BYSETPOS=1', '2026-07-08T09:00:00', 'FREQ=MONTHLY;BYDAY=MO,TU,WE;BYSETPOS=1'],
    // Its last date begins at that very minute, and in winter.
    ['FREQ=WEEKLY;UNTIL=20261110T090000Z', '2026-07-07T10:30:00', 'FREQ=WEEKLY;UNTIL=20261110T103000Z'],
    ['FREQ=WEEKLY;UNTIL=20261110T090000Z', TUESDAY, 'FREQ=WEEKLY;UNTIL=20261110T140000Z', 'America/New_York'],
    ['FREQ=DAILY;UNTIL=20260710', '2026-07-08T12:00:00', 'FREQ=DAILY;UNTIL=20260711'],
    ['FREQ=DAILY;BYHOUR=9;BYMINUTE=0', '2026-07-07T10:30:00', 'FREQ=DAILY;BYHOUR=10;BYMINUTE=30'],
    ['FREQ=HOURLY;UNTIL=20260710', '2026-07-08T12:00:00', 'FREQ=HOURLY;UNTIL=20260710'],
  ];
  for (const [rule, wall, moved, zone = 'Europe/London'] of cases) {
    assert.equal(movedRule(rule, { wall: TUESDAY, zone: 'Europe/London' }, { wall, zone }), moved);
  }
});
