/*
 * Checks written calendars mostly by reading them back with the project's own parser, and looks at
 * the raw text where the exact form matters to other programs. One deliberately awkward event is
 * the base, and each test overrides only the fields it is about. Zone descriptions are checked
 * against the zone data itself, and a reply is built from a parsed request, as it would be after
 * an invitation arrives.
 */
import assert from 'node:assert/strict';
import { Buffer } from 'node:buffer';
import { test } from 'node:test';
import { partsOf, resolveZoned } from '../zones.ts';
import { parseIcsFeed, parseInvite } from './read.ts';
import { type CalendarFileEvent, calendarFile, inviteReply, inviteRequest } from './write.ts';

/**
 * The summary holds a line break followed by what looks like a guest, the location a backslash,
 * and the description a tab and 390 bytes of characters that take three or four bytes each, so it
 * must be folded.
 */
const EVENT: CalendarFileEvent = {
  uid: 'one@test',
  sequence: 2,
  summary: 'Review; costs, plans\r\nATTENDEE:mailto:eve@example.org',
  location: 'Café \\ 3',
  description: `First\nsecond\tcolumn ${'日本語😀'.repeat(30)}`,
  startsWall: '2026-09-01T09:00:00',
  endsWall: '2026-09-01T10:00:00',
  tzid: 'Europe/London',
  allDay: false,
  rrule: 'FREQ=WEEKLY;COUNT=6',
  exdates: ['2026-09-15T09:00:00', '2026-09-22T09:00:00'],
  reminderMinutes: 2880,
};

test('what is written reads back the same', () => {
  const text = calendarFile(EVENT);
  const read = parseIcsFeed(text)?.events[0];
  assert.deepEqual(
    [read?.uid, read?.sequence, read?.location, read?.description, read?.rrule, read?.alarmMinutes, read?.attendees],
    [EVENT.uid, 2, EVENT.location, EVENT.description, EVENT.rrule, 2880, []],
  );
  // The CRLF comes back as a plain newline, and the text after it stays part of the summary.
  // Unescaped, it would have become a line of its own and added a guest.
  assert.equal(read?.summary, 'Review; costs, plans\nATTENDEE:mailto:eve@example.org');
  assert.deepEqual(
    [read?.start.wall, read?.end.wall, read?.start.zone],
    [EVENT.startsWall, EVENT.endsWall, EVENT.tzid],
  );
  // London is an hour ahead of UTC in September, so the 09:00 exclusions are 08:00 UTC.
  assert.deepEqual(read?.exdates, [Date.parse('2026-09-15T08:00Z'), Date.parse('2026-09-22T08:00Z')]);

  const lines = text.split('\r\n');
  assert.ok(lines.includes('EXDATE;TZID=Europe/London:20260915T090000'));
  assert.ok(lines.includes('TRIGGER:-PT2880M'));
  assert.ok(!lines.some((line) => /^(?:ORGANIZER|ATTENDEE)/.test(line)));
  for (const line of lines) {
    // The limit of 75 counts bytes, not characters. Splitting on CRLF means that a bare newline
    // left in the text shows up inside a line.
    assert.ok(Buffer.byteLength(line) <= 75 && !line.includes('\n') && !line.includes('\uFFFD'), line);
    // Half of a surrogate pair turns into a replacement character when encoded, so a line that cut
    // an emoji would no longer equal its own round trip.
    assert.equal(line, Buffer.from(line).toString(), 'no character is cut in two');
  }
});

test('start, end and exclusions share one form', () => {
  // The all-day case keeps the London zone of the base event, which shows that dates are written
  // without it.
  const cases: [change: Partial<CalendarFileEvent>, lines: string[]][] = [
    [{ tzid: null }, ['DTSTART:20260901T090000Z', 'DTEND:20260901T100000Z', 'EXDATE:20260915T090000Z']],
    [{ tzid: 'UTC' }, ['DTSTART:20260901T090000Z', 'DTEND:20260901T100000Z', 'EXDATE:20260915T090000Z']],
    [
      { allDay: true, endsWall: '2026-09-02T00:00:00' },
      ['DTSTART;VALUE=DATE:20260901', 'DTEND;VALUE=DATE:20260902', 'EXDATE;VALUE=DATE:20260915'],
    ],
  ];
  for (const [change, lines] of cases) {
    const text = calendarFile({ ...EVENT, ...change, reminderMinutes: 0 });
    // The line breaks on both sides demand the whole line, so a longer line that merely contains
    // the text does not pass.
    for (const line of lines) assert.ok(text.includes(`\r\n${line}\r\n`), line);
    assert.doesNotMatch(text, /VTIMEZONE|VALARM/);
  }
});

test('the description of a zone holds for programs that do not know its name', () => {
  for (const zone of [
    'Europe/London',
    'Europe/Dublin',
    'America/New_York',
    'America/Santiago',
    'Africa/Casablanca',
    'Asia/Kolkata',
    'Australia/Lord_Howe',
    'America/Sao_Paulo',
  ]) {
    for (const year of [2017, 2026, 2033]) {
      for (let month = 1; month <= 12; month++) {
        // Day 28 exists in each month, February included, so no date rolls over into the next.
        const wall = `${year}-${String(month).padStart(2, '0')}-28T12:00:00`;
        const text = calendarFile({ ...EVENT, startsWall: wall, endsWall: null, rrule: null, exdates: [], tzid: zone });
        // Renaming the zone throughout the file leaves the reader nothing but the written
        // description to work out the offset from, so the start must come back in UTC.
        const start = parseIcsFeed(text.replaceAll(zone, 'Some Zone'))?.events[0]?.start;
        // Cutting to 19 characters drops the milliseconds and the Z, which leaves the form of a
        // wall clock.
        const instant = new Date(resolveZoned(partsOf(wall), zone).at).toISOString().slice(0, 19);
        assert.deepEqual([start?.zone, start?.wall], ['UTC', instant], `${zone} ${wall}`);
      }
    }
  }
});

test('an invitation names who asks whom, and a reply answers exactly it', () => {
  const guests = [
    { address: 'ann@example.org', name: 'Ann "A^" Lee, Ltd', status: 'accepted' },
    { address: 'bob@example.org', status: '' },
  ];
  const organiser = { address: 'me@example.org', name: null };
  const request = parseInvite(inviteRequest({ ...EVENT, organiser, attendees: guests }, { method: 'REQUEST' }));
  assert.ok(request);
  assert.deepEqual(request.organiser, { address: 'me@example.org', name: '' });
  // Statuses come back in capitals, and an empty one means that the guest has not answered. The
  // quotes, caret and comma in Ann's name have a meaning in parameters, so they must survive
  // encoding.
  assert.deepEqual(request.attendees, [
    { address: 'ann@example.org', name: 'Ann "A^" Lee, Ltd', status: 'ACCEPTED' },
    { address: 'bob@example.org', name: '', status: 'NEEDS-ACTION' },
  ]);
  assert.deepEqual([request.method, request.cancelled], ['REQUEST', false]);
  const cancel = inviteRequest({ ...EVENT, organiser, attendees: guests }, { method: 'CANCEL' });
  assert.match(cancel, /\r\nSTATUS:CANCELLED\r\n/);

  // This is the second week of the series, 09:00 in London, so the reply has to name that one
  // occurrence.
  const recurrence = Date.parse('2026-09-08T08:00Z');
  const reply = parseInvite(inviteReply({ ...request, recurrence }, 'ann@example.org', 'declined'));
  // Only the guest who answers is listed, with the name taken from the request although the call
  // passes just an address.
  assert.deepEqual(
    [reply?.method, reply?.uid, reply?.sequence, reply?.recurrence, reply?.organiser.address, reply?.attendees],
    ['REPLY', 'one@test', 2, recurrence, 'me@example.org', [{ ...guests[0], status: 'DECLINED' }]],
  );
});
