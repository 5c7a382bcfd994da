/*
 * Runs the calendar reader from end to end: each test writes calendar or mail text, hands it to
 * the feed, invitation or refresh reader, and compares what comes back. Small builders wrap the
 * lines in an event and a calendar, so a test shows just the lines it is about. Where the answer
 * may depend on the computer's own zone, that zone is set before anything is read. The tables pass
 * their input line or encoding as the assertion message in most places, which tells a failing row
 * from its neighbours.
 */
import assert from 'node:assert/strict';
import { Buffer } from 'node:buffer';
import { test } from 'node:test';
import type { ParsedEvent } from '../records.ts';
import { liveIn } from '../test-support/home-zone.ts';
import { icsRefreshHint, parseIcsFeed, parseInvite } from './read.ts';

/**
 * The empty last item makes the text end in a line break. An argument may itself be a whole event
 * or a run of lines, since all are joined the same way.
 */
function calendar(...lines: string[]): string {
  return ['BEGIN:VCALENDAR', 'VERSION:2.0', ...lines, 'END:VCALENDAR', ''].join('\r\n');
}

/**
 * The uid is the same for every event built here. That is what ties a moved date to its series
 * when both are put into one calendar.
 */
function event(...lines: string[]): string {
  return ['BEGIN:VEVENT', 'UID:one@test', ...lines, 'END:VEVENT'].join('\r\n');
}

/**
 * Text that is no calendar counts as no events, so it fails at the count and not with a type error
 * later.
 */
function only(text: string): ParsedEvent {
  const events = parseIcsFeed(text)?.events ?? [];
  assert.equal(events.length, 1);
  const [first] = events;
  assert.ok(first);
  return first;
}

test('a time is read in the zone its writer meant', (t) => {
  // None of the rows names Tokyo, so a time read by mistake in the reader's own zone would show.
  liveIn(t, 'Asia/Tokyo');
  // A zone that cannot be resolved leaves `zone` null but stays visible: its name goes into
  // `text`, without its brackets, and unchanged into `tzid`. UTC leaves `tzid` null, even when the
  // file wrote a name for it.
  const cases: [line: string, wall: string, zone: string | null, text: string, tzid: string | null][] = [
    ['DTSTART:20260812T140000Z', '2026-08-12T14:00:00', 'UTC', '2026-08-12 14:00:00', null],
    ['DTSTART:20260812T140000', '2026-08-12T14:00:00', null, '2026-08-12 14:00:00', null],
    ['DTSTART;VALUE=DATE:20260812', '2026-08-12T00:00:00', null, '2026-08-12', null],
    ['DTSTART;VALUE=DATE:20260812T140000', '2026-08-12T14:00:00', null, '2026-08-12 14:00:00', null],
    [
      'dtstart;tzid="Europe/London":20260812T140000',
      '2026-08-12T14:00:00',
      'Europe/London',
      '2026-08-12 14:00:00',
      'Europe/London',
    ],
    [
      'DTSTART;TZID=/mozilla.org/20050126_1/America/Argentina/Salta:20260812T140000',
      '2026-08-12T14:00:00',
      'America/Argentina/Salta',
      '2026-08-12 14:00:00',
      'America/Argentina/Salta',
    ],
    [
      'DTSTART;TZID=Eastern Standard Time:20260812T140000',
      '2026-08-12T14:00:00',
      'America/New_York',
      '2026-08-12 14:00:00',
      'America/New_York',
    ],
    ['DTSTART;TZID=tzone://Microsoft/Utc:20260812T140000', '2026-08-12T14:00:00', 'UTC', '2026-08-12 14:00:00', null],
    [
      'DTSTART;TZID=Mars (Base):20260812T140000',
      '2026-08-12T14:00:00',
      null,
      '2026-08-12 14:00:00 (Mars Base)',
      'Mars (Base)',
    ],
  ];
  for (const [line, wall, zone, text, tzid] of cases) {
    const { start, startTzid } = only(calendar(event(line)));
    assert.deepEqual([start.wall, start.zone, start.text, startTzid], [wall, zone, text, tzid], line);
  }
  // The answer must be an empty list and not undefined: the calendar was readable, and only the
  // event was dropped for want of a usable start. 30 February is refused, not rolled over into
  // March.
  for (const line of ['SUMMARY:No start', 'DTSTART:20260230T100000', 'DTSTART:tomorrow'])
    assert.deepEqual(parseIcsFeed(calendar(event(line)))?.events, [], line);
});

test('an end is told in the clock of the start', (t) => {
  liveIn(t, 'Europe/London');
  // Noon in New York is 16:00 UTC, which is 17:00 in London in August. On 29 March 2026 London
  // skips from 01:00 to 02:00, so one hour after 00:30 reads 02:30, whereas P1D keeps the clock at
  // 12:00 though only 23 hours pass. An end before its start comes out empty, like a missing one.
  const cases: [lines: string[], end: string][] = [
    [
      ['DTSTART;TZID=Europe/London:20260810T090000', 'DTEND;TZID=America/New_York:20260810T120000'],
      '2026-08-10T17:00:00',
    ],
    // The zone was forgotten on the end: it is the start's, not the reader's.
    [['DTSTART;TZID=America/New_York:20260810T090000', 'DTEND:20260810T100000'], '2026-08-10T10:00:00'],
    [['DTSTART;TZID=Europe/London:20260329T003000', 'DURATION:PT1H'], '2026-03-29T02:30:00'],
    [['DTSTART;TZID=Europe/London:20260328T120000', 'DURATION:P1D'], '2026-03-29T12:00:00'],
    [['DTSTART;VALUE=DATE:20260810', 'DURATION:P2D'], '2026-08-12T00:00:00'],
    [['DTSTART:20260810T090000Z', 'DTEND:20260810T080000Z'], ''],
    [['DTSTART:20260810T090000Z'], ''],
  ];
  for (const [lines, end] of cases) assert.equal(only(calendar(event(...lines))).end.wall, end, lines.join(' '));
});

/**
 * Its name is in no list of zones, so the offsets must come from the rules. Both parts start in
 * 1601, so the changes of 2026 are found only by following the yearly rule.
 */
const DESCRIBED = [
  'BEGIN:VTIMEZONE',
  'TZID:Customized Time Zone',
  'BEGIN:STANDARD',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0400',
  'TZOFFSETTO:-0500',
  'RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=1SU;BYMONTH=11',
  'END:STANDARD',
  'BEGIN:DAYLIGHT',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0500',
  'TZOFFSETTO:-0400',
  'RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=2SU;BYMONTH=3',
  'END:DAYLIGHT',
  'END:VTIMEZONE',
];

/** As some programs still write it: with the rules of 1987 to 2006. */
const OUT_OF_DATE = DESCRIBED.map((line) =>
  line
    .replace('Customized Time Zone', 'US-Eastern')
    .replace('BYDAY=1SU;BYMONTH=11', 'BYDAY=-1SU;BYMONTH=10')
    .replace('BYDAY=2SU;BYMONTH=3', 'BYDAY=1SU;BYMONTH=4'),
);

test('a zone that the file only describes gives the right instant, and a series keeps its clock', () => {
  // The description stands after the event that uses it. This works because the zones of all
  // calendars are gathered before an event is read.
  const at = (time: string, ...more: string[]) =>
    only(calendar(event(`DTSTART;TZID=Customized Time Zone:${time}`, ...more), ...DESCRIBED)).start;
  // 20:00 at four hours behind UTC is midnight of the next day. The November case below falls a
  // day after the clocks change on the 1st, so it is five hours behind and gives 01:00.
  assert.equal(at('20260812T200000').wall, '2026-08-13T00:00:00');
  assert.equal(at('20260812T200000').zone, 'UTC');
  assert.equal(at('20261102T200000').wall, '2026-11-03T01:00:00');
  // The rule makes the difference: a repeating start passes its year along, so a zone with the
  // same clocks can be looked up, while a single event is settled as an instant in UTC.
  const series = at('20260812T200000', 'RRULE:FREQ=WEEKLY;BYDAY=WE');
  assert.deepEqual([series.wall, series.zone], ['2026-08-12T20:00:00', 'America/New_York']);
  const rule = 'RRULE:FREQ=WEEKLY';
  // In 2026 the old rules differ from New York's from 8 March to 5 April and from 25 October to 1
  // November. That is 5 of the 52 weekly samples, so 47 agree, well over the half that a match
  // needs.
  const outOfDate = only(calendar(event('DTSTART;TZID=US-Eastern:20261202T090000', rule), ...OUT_OF_DATE)).start;
  assert.deepEqual([outOfDate.wall, outOfDate.zone], ['2026-12-02T09:00:00', 'America/New_York']);
});

test('a changed date leaves its series and stands by itself', () => {
  // The EXDATE has no time, so it means that day's occurrence: 09:00 in London, 08:00 UTC.
  const series = event(
    'DTSTART;TZID=Europe/London:20260804T090000',
    'RRULE:FREQ=WEEKLY;COUNT=9',
    'EXDATE;VALUE=DATE:20260825',
  );
  const moved = event('RECURRENCE-ID;TZID=Europe/London:20260811T090000', 'DTSTART:20260812T100000Z', 'SUMMARY:Moved');
  const instant = Date.parse('2026-08-11T08:00Z');
  // The moved date comes first in the text on purpose. Series are read before changes, whatever
  // their order in the file, so it still finds its series and adds its old date to the exdates.
  const [first, second] = parseIcsFeed(calendar(moved, series))?.events ?? [];
  assert.deepEqual(first?.exdates, [Date.parse('2026-08-25T08:00Z'), instant]);
  assert.deepEqual([second?.uid, second?.summary, second?.repeats], [`one@test#${instant}`, 'Moved', false]);

  const invite = parseInvite(calendar('METHOD:request', series, moved));
  assert.deepEqual([invite?.method, invite?.repeats, invite?.changedDates[0]?.summary], ['REQUEST', true, 'Moved']);
  // Without its series the change itself is the invitation: it keeps the plain uid, is not listed
  // among its own changed dates, and is cancelled by the method alone.
  const one = parseInvite(calendar('METHOD:CANCEL', moved));
  assert.deepEqual([one?.uid, one?.recurrence, one?.cancelled, one?.changedDates], ['one@test', instant, true, []]);
});

test('a series has its added dates, and loses a moved one that it no longer names', () => {
  const series = (...lines: string[]) =>
    event('DTSTART;TZID=Europe/London:20260804T090000', 'DTEND;TZID=Europe/London:20260804T100000', ...lines);
  const moved = event('RECURRENCE-ID:20260811T080000Z', 'DTSTART:20260812T100000Z', 'SEQUENCE:1');
  const rule = 'RRULE:FREQ=WEEKLY;COUNT=9';
  // An added date equal to the start is dropped. One at the series' own time of day also goes into
  // the exdates, so the rule cannot produce it twice; 14:00 differs from 09:00, hence 0 in the
  // first row. In the fourth row the same date is in the exdates twice, from EXDATE and from the
  // move. In the last the series has the higher sequence and already excludes the date, so the
  // older move is discarded.
  const cases: [events: string[], starts: string[], exdates: number][] = [
    [[series('RDATE;TZID=Europe/London:20260804T090000,20261103T140000')], ['08-04T09', '11-03T14'], 0],
    [
      [series('RDATE;VALUE=PERIOD:20260806T080000Z/PT1H', 'RDATE;VALUE=DATE:20260807')],
      ['08-04T09', '08-06T09', '08-07T09'],
      2,
    ],
    [[series(rule, 'RDATE:20260811T080000Z'), moved], ['08-04T09', '08-12T10'], 1],
    [[series(rule, 'EXDATE:20260811T080000Z'), moved], ['08-04T09', '08-12T10'], 2],
    [[series(rule, 'EXDATE:20260811T080000Z', 'SEQUENCE:2'), moved], ['08-04T09'], 1],
  ];
  for (const [events, starts, exdates] of cases) {
    const found = parseIcsFeed(calendar(...events))?.events ?? [];
    assert.deepEqual(
      found.map(({ start }) => start.wall.slice(5, 13)),
      starts,
    );
    // Series come first in the result, so the first event is the one whose exdates count.
    assert.equal(found[0]?.exdates.length, exdates);
  }
});

test('a forgotten or misspelt end costs no later line', () => {
  const alarm = ['BEGIN:VALARM', 'TRIGGER:-PT5M', 'END:VALRM'];
  // The three ends are misspelt, missing, and imitated by a line of prose. SUMMARY:First follows
  // an alarm that was not closed properly, and must still reach the event.
  const text = calendar(
    event('DTSTART:20260812T140000Z', ...alarm, 'SUMMARY:First').replace('END:VEVENT', 'END:VEVNT'),
    event('DTSTART:20260813T140000Z', 'DESCRIPTION:See below', 'END:of the year', 'SUMMARY:Second').replace(
      'END:VEVENT',
      '',
    ),
    event('DTSTART:20260814T140000Z', 'SUMMARY:Third'),
  );
  assert.deepEqual(
    parseIcsFeed(text)?.events.map(({ summary }) => summary),
    ['First', 'Second', 'Third'],
  );
});

test('texts and people come out as they were typed', () => {
  // Unfolding removes one space, so the second one in "  the board" separates the words. The
  // unfolded stray line is dropped. In the description a doubled backslash stands before "new",
  // which must not be taken for a line break.
  const found = only(
    calendar(
      event(
        'DTSTART:20260812T140000Z',
        'SUMMARY:Quarterly review with',
        '  the board',
        'LOCATION;LANGUAGE=en:Floor 3\\, 22 High St',
        'DESCRIPTION:One\\nC:\\\\new\\; two',
        'and a line that somebody forgot to fold',
        'ORGANIZER;CN="Smith: Ann; Ltd";X-Y=1:MAILTO:ann@example.org',
        "ATTENDEE;CN=Bob ^'B^' Jones;PARTSTAT=accepted:mailto:bob@example.org",
        'ATTENDEE;CN="never closed:mailto:eve@example.org',
        'ATTENDEE:urn:uuid:1234',
        'SEQUENCE:3',
        'STATUS:cancelled',
      ),
    ),
  );
  assert.equal(found.summary, 'Quarterly review with the board');
  assert.equal(found.location, 'Floor 3, 22 High St');
  assert.equal(found.description, 'One\nC:\\new; two');
  assert.deepEqual(found.organiser, { address: 'ann@example.org', name: 'Smith: Ann; Ltd' });
  // An attendee without a mail address keeps a place in the list, with empty fields.
  assert.deepEqual(found.attendees, [
    { address: 'bob@example.org', name: 'Bob "B" Jones', status: 'ACCEPTED' },
    { address: 'eve@example.org', name: 'never closed', status: '' },
    { address: '', name: '', status: '' },
  ]);
  assert.deepEqual([found.sequence, found.cancelled], [3, true]);
});

test('an alarm becomes the minutes before the start', () => {
  // Ninety days are cut to the longest lead, 28 days or 40,320 minutes. With RELATED=END the count
  // runs from 15:00, so 90 minutes earlier is 13:30, 30 minutes before the start.
  const cases: [trigger: string, minutes: number | null][] = [
    ['TRIGGER:-PT15M', 15],
    ['TRIGGER:-P1W', 10_080],
    ['TRIGGER:-P90D', 40_320],
    ['TRIGGER:PT0S', null],
    ['TRIGGER:PT5M', null],
    ['TRIGGER;RELATED=END:-PT90M', 30],
    ['TRIGGER;VALUE=DATE-TIME:20260812T130000Z', 60],
    ['TRIGGER:soon', null],
  ];
  for (const [trigger, minutes] of cases) {
    const alarm = ['BEGIN:VALARM', trigger, 'END:VALARM'];
    const found = only(calendar(event('DTSTART:20260812T140000Z', 'DTEND:20260812T150000Z', ...alarm)));
    assert.equal(found.alarmMinutes, minutes, trigger);
  }
});

test('an invitation is found inside a whole mail message, however it is encoded', () => {
  // The reply has no start. A feed would leave such an event out, but an invitation keeps it.
  const text = calendar('METHOD:REPLY', event('SUMMARY:Café', 'ATTENDEE;PARTSTAT=DECLINED:mailto:bob@example.org'));
  // Every byte is escaped, line breaks too. An escape takes three characters, so the soft breaks
  // after 72 never split one.
  const quoted = [...Buffer.from(text)].map((byte) => `=${byte.toString(16).padStart(2, '0')}`).join('');
  const bodies: [encoding: string, body: string][] = [
    ['base64', Buffer.from(text).toString('base64').replace(/.{76}/g, '$&\r\n')],
    ['quoted-printable', quoted.replace(/.{72}/g, '$&=\r\n')],
    ['quoted-printable', text.replaceAll('=', '=3D')],
    ['8bit', text],
  ];
  for (const [encoding, body] of bodies) {
    // The subject contains the calendar's opening words, and the calendar sits two multiparts
    // deep, behind a boundary with a space in it and a part without headers.
    const message = [
      'Subject: BEGIN:VCALENDAR',
      'Content-Type: multipart/mixed;',
      ' boundary="a b"',
      '',
      '--a b',
      'Content-Type: multipart/alternative; boundary=inner',
      '',
      '--inner',
      '',
      'Plain words',
      '--inner',
      'Content-Type: text/calendar; charset=utf-8; method=REPLY',
      `Content-Transfer-Encoding: ${encoding}`,
      '',
      body,
      '--inner--',
      '--a b--',
    ].join('\r\n');
    const invite = parseInvite(message);
    assert.deepEqual(
      [invite?.summary, invite?.method, invite?.attendees[0]?.status],
      ['Café', 'REPLY', 'DECLINED'],
      encoding,
    );
  }
});

test("strangers' files answer something, and soon", () => {
  assert.equal(parseIcsFeed('<html>Sign in</html>'), null);
  assert.equal(parseIcsFeed(''), null);
  assert.equal(parseIcsFeed(calendar('X-WR-CALNAME:Fixtures\\, 2026'))?.name, 'Fixtures, 2026');
  assert.equal(parseInvite('Content-Type: text/plain\r\n\r\nHello'), null);
  assert.equal(parseInvite(calendar()), null);
  // A byte order mark, bare line feeds and a text that stops in mid-word, with nothing closed.
  const begins = `\uFEFFBEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:cut\nDTSTART:20260812\nSUMMARY:Cut o`;
  assert.equal(only(begins).summary, 'Cut o');

  const hostile = [
    `BEGIN:VCALENDAR\n${'BEGIN:A\n'.repeat(50_000)}${'END:B\n'.repeat(50_000)}`,
    `BEGIN:VCALENDAR\nBEGIN:VEVENT\nA${';B="'.repeat(200_000)}`,
    `BEGIN:VCALENDAR\n${'BEGIN:VEVENT\nUID:x\nDTSTART;TZID=Z:99991231T235959\nDURATION:P999999W\nEND:VEVENT\n'.repeat(5_000)}`,
    `Content-Type: multipart/mixed; boundary=x\n\n${'--x\nContent-Type: multipart/mixed; boundary=x\n\n'.repeat(20_000)}`,
  ];
  for (const text of hostile) {
    // Counts this thread's processor time in microseconds, so a busy machine does not fail the
    // test. All three readers together have two seconds for each text; what they answer is not
    // checked.
    const began = process.threadCpuUsage();
    parseIcsFeed(text);
    parseInvite(text);
    icsRefreshHint(text);
    assert.ok(process.threadCpuUsage(began).user < 2_000_000, text.slice(0, 40));
  }
});

test('a feed says how often it wants to be asked', () => {
  // REFRESH-INTERVAL is asked first and wins, though the other value is shorter.
  assert.equal(icsRefreshHint(calendar('REFRESH-INTERVAL;VALUE=DURATION:PT12H', 'X-PUBLISHED-TTL:PT1H')), 43_200_000);
  assert.equal(icsRefreshHint(calendar('X-PUBLISHED-TTL:P1D')), 86_400_000);
  assert.equal(icsRefreshHint(calendar('X-PUBLISHED-TTL:often')), null);
});
