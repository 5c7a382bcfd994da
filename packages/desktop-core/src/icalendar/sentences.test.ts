/*
 * Pins the exact English that an invitation's time and repeat rule turn into. Property lines go
 * through the real parser first, so a case fails if either the reading or the wording changes. The
 * expected text depends on the computer's own zone, which the first test changes through the
 * process environment before each sentence is made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { liveIn } from '../test-support/home-zone.ts';
import { parseInvite } from './read.ts';
import { describeRecurrence, inviteWhen } from './sentences.ts';

/**
 * The calendar and event blocks are left unclosed, and the parser still has to return an
 * invitation for them.
 */
function invite(...lines: string[]) {
  const found = parseInvite(['BEGIN:VCALENDAR', 'BEGIN:VEVENT', 'UID:1', ...lines].join('\n'));
  assert.ok(found);
  return found;
}

test("a meeting is told in this computer's clock, and in the organiser's where that differs", (t) => {
  liveIn(t, 'UTC');
  const utc = ['DTSTART:20260812T140000Z', 'DTEND:20260812T150000Z'];
  // In the first Tokyo case, 14:00 in New York in August is 18:00 UTC, so 03:00 the next day in
  // Tokyo, and 21 hours later is midnight on the 14th. All-day ends are exclusive: an end on the
  // 15th is told as the 14th.
  const cases: [home: string, lines: string[], sentence: string][] = [
    ['Europe/London', utc, 'Wednesday 12 August 2026, 15:00 to 16:00 (your time) – 14:00 UTC'],
    ['Africa/Accra', utc, 'Wednesday 12 August 2026, 14:00 to 15:00'],
    [
      'Asia/Tokyo',
      ['DTSTART;TZID=America/New_York:20260812T140000', 'DURATION:PT21H'],
      'Thursday 13 August 2026, 03:00 to Friday 14 August 2026, 00:00 (your time) – Wednesday 12 August 2026, 14:00 America/New_York',
    ],
    ['Asia/Tokyo', ['DTSTART:20260812T140000'], 'Wednesday 12 August 2026, 14:00'],
    ['Asia/Tokyo', ['DTSTART;TZID=Mars:20260812T140000'], 'Wednesday 12 August 2026, 14:00 Mars'],
    ['Asia/Tokyo', ['DTSTART;VALUE=DATE:20260812', 'DTEND;VALUE=DATE:20260813'], 'Wednesday 12 August 2026'],
    [
      'America/Lima',
      ['DTSTART;VALUE=DATE:20260812', 'DTEND;VALUE=DATE:20260815'],
      'Wednesday 12 August 2026 to Friday 14 August 2026',
    ],
    ['Asia/Tokyo', ['SUMMARY:No time'], ''],
  ];
  for (const [home, lines, sentence] of cases) {
    process.env.TZ = home;
    assert.equal(inviteWhen(invite(...lines)), sentence, `${home} ${lines.join(' ')}`);
  }
});

test('a repeat rule is said plainly or not at all', () => {
  // A Wednesday evening in New York supplies what a rule leaves out, such as the weekday or the
  // 12th. It also moves the UNTIL case: midnight UTC on 1 September is still 20:00 on 31 August
  // there.
  const { start } = invite('DTSTART;TZID=America/New_York:20260812T200000');
  const cases: [rule: string | null, sentence: string | null][] = [
    ['FREQ=WEEKLY;BYDAY=WE;COUNT=6', 'Every Wednesday, 6 times'],
    ['FREQ=WEEKLY', 'Every Wednesday'],
    ['FREQ=WEEKLY;BYDAY=TH,TU;INTERVAL=2', 'Every 2 weeks on Tuesday and Thursday'],
    ['FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR', 'Every weekday'],
    ['FREQ=DAILY;UNTIL=20260901T000000Z', 'Every day, until 31 August 2026'],
    ['FREQ=MONTHLY', 'Every month on the 12th'],
    ['FREQ=MONTHLY;BYDAY=-1FR', 'Every month on the last Friday'],
    ['FREQ=MONTHLY;BYMONTHDAY=-1;INTERVAL=3', 'Every 3 months on the last day'],
    ['FREQ=YEARLY;BYMONTH=8;BYMONTHDAY=12', 'Every year on 12 August'],
    ['FREQ=YEARLY;BYMONTH=8,9', null],
    ['FREQ=MONTHLY;BYDAY=MO,TU;BYSETPOS=1', null],
    ['FREQ=HOURLY', null],
    [null, null],
  ];
  for (const [rule, sentence] of cases) assert.equal(describeRecurrence(rule, start), sentence, `${rule}`);
});
