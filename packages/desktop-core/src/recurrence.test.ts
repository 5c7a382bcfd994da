import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dayOf, LAST_DAY, lastDayOf, readRule, repeatDays } from './recurrence.ts';
import { DAY_MS, partsOf, partsOfClock, wallOf } from './zones.ts';

function datesOf(rule: string, start: string, from: string, to: string, zone = 'UTC'): string {
  const read = readRule(rule);
  assert.ok(read, rule);
  const begins = partsOf(start);
  const day = (date: string) => dayOf(partsOf(`${date}T00:00:00`));
  const lastDay = lastDayOf(read.until, begins, zone, false);
  const found = repeatDays(read, dayOf(begins), { from: day(from), to: day(to), lastDay }, { days: 10_000 });
  return found.days.map((one) => wallOf(partsOfClock(one * DAY_MS)).slice(2, 10)).join(' ');
}

test('a repeat rule names the days that the standard gives it', () => {
  const cases: [rule: string, start: string, from: string, to: string, dates: string, zone?: string][] = [
    ['FREQ=DAILY;INTERVAL=3', '2026-02-26T09:00:00', '2026-02-26', '2026-03-08', '26-02-26 26-03-01 26-03-04 26-03-07'],
    // The last day of the month, by way of a daily rule.
    [
      'FREQ=DAILY;BYMONTHDAY=-1',
      '2026-01-31T09:00:00',
      '2026-01-31',
      '2026-04-30',
      '26-01-31 26-02-28 26-03-31 26-04-30',
    ],
    // Every other week turns with the day the week begins on.
    [
      'FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=MO',
      '2026-08-04T09:00:00',
      '2026-08-01',
      '2026-08-31',
      '26-08-04 26-08-09 26-08-18 26-08-23',
    ],
    [
      'FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=SU',
      '2026-08-04T09:00:00',
      '2026-08-01',
      '2026-08-31',
      '26-08-04 26-08-16 26-08-18 26-08-30',
    ],
    // Months without a 31st are left out, not moved.
    ['FREQ=MONTHLY', '2026-01-31T09:00:00', '2026-01-01', '2026-06-30', '26-01-31 26-03-31 26-05-31'],
    [
      'FREQ=MONTHLY;BYDAY=-1FR',
      '2026-01-30T09:00:00',
      '2026-01-01',
      '2026-04-30',
      '26-01-30 26-02-27 26-03-27 26-04-24',
    ],
    [
      'FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13',
      '2026-02-13T09:00:00',
      '2026-01-01',
      '2026-12-31',
      '26-02-13 26-03-13 26-11-13',
    ],
    [
      'FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1',
      '2026-01-30T09:00:00',
      '2026-01-01',
      '2026-05-31',
      '26-01-30 26-02-27 26-03-31 26-04-30 26-05-29',
    ],
    ['FREQ=YEARLY', '2024-02-29T09:00:00', '2024-01-01', '2032-12-31', '24-02-29 28-02-29 32-02-29'],
    ['FREQ=YEARLY;BYDAY=20MO', '2026-05-18T09:00:00', '2026-01-01', '2028-12-31', '26-05-18 27-05-17 28-05-15'],
    ['FREQ=YEARLY;BYMONTH=11;BYDAY=4TH', '2026-11-26T09:00:00', '2026-01-01', '2027-12-31', '26-11-26 27-11-25'],
    // The start counts as the first, also off the rule.
    ['FREQ=WEEKLY;BYDAY=TU;COUNT=3', '2026-08-05T09:00:00', '2026-08-01', '2026-12-31', '26-08-05 26-08-11 26-08-18'],
    // Counted from the start, not from the window.
    ['FREQ=DAILY;COUNT=5', '2026-08-01T09:00:00', '2026-08-04', '2026-12-31', '26-08-04 26-08-05'],
    // An end in UTC is compared in the event's zone: 09:00 in New York is 13:00 there.
    [
      'FREQ=DAILY;UNTIL=20260803T130000Z',
      '2026-08-01T09:00:00',
      '2026-08-01',
      '2026-12-31',
      '26-08-01 26-08-02 26-08-03',
      'America/New_York',
    ],
    [
      'FREQ=DAILY;UNTIL=20260803T125959Z',
      '2026-08-01T09:00:00',
      '2026-08-01',
      '2026-12-31',
      '26-08-01 26-08-02',
      'America/New_York',
    ],
    ['FREQ=DAILY;UNTIL=20260803', '2026-08-01T09:00:00', '2026-08-01', '2026-12-31', '26-08-01 26-08-02 26-08-03'],
    ['FREQ=WEEKLY', '1604-02-05T09:00:00', '2026-08-01', '2026-08-14', '26-08-06 26-08-13'],
    ['rrule:freq=weekly;byday=mo;', '2026-08-03T09:00:00', '2026-08-01', '2026-08-14', '26-08-03 26-08-10'],
  ];
  for (const [rule, start, from, to, dates, zone] of cases)
    assert.equal(datesOf(rule, start, from, to, zone), dates, `${rule} from ${start}`);
});

test('a rule that is not understood whole is not followed by half', () => {
  for (const rule of [
    '',
    'FREQ=HOURLY',
    'FREQ=DAILY;BYHOUR=9,17',
    'FREQ=YEARLY;BYWEEKNO=20',
    'FREQ=WEEKLY;BYDAY=XX',
    'FREQ=WEEKLY;BYDAY=2MO',
    'FREQ=DAILY;INTERVAL=0',
    'FREQ=DAILY;COUNT=many',
    'FREQ=DAILY;UNTIL=20260230',
    'FREQ=MONTHLY;BYMONTHDAY=0',
    'FREQ=DAILY;FREQ=WEEKLY',
  ])
    assert.equal(readRule(rule), null, rule);
});

test('no rule walks further than its patience', () => {
  for (const text of [
    'FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30',
    'FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=30;COUNT=5',
    'FREQ=WEEKLY;BYMONTHDAY=31;BYMONTH=6;INTERVAL=99999',
    'FREQ=YEARLY;INTERVAL=100000',
  ]) {
    const rule = readRule(text);
    assert.ok(rule);
    const patience = { days: 5_000 };
    const { days } = repeatDays(rule, 0, { from: 0, to: Number.MAX_VALUE }, patience);
    assert.deepEqual(days, [0], text);
    assert.ok(patience.days > -366, text);
  }
  const old = readRule('FREQ=DAILY');
  assert.ok(old);
  const patience = { days: 100 };
  assert.equal(repeatDays(old, -700_000, { from: LAST_DAY - 9, to: LAST_DAY }, patience).days.length, 10);
});
