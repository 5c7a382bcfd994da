/*
 * Runs the calendar store end to end: events go in as wall times with a zone, and the checks read
 * back UTC instants, stored rows or refusals. Each test opens a store of its own through
 * openStore, which also settles the zone the test lives in. MEETING is the shared starting point,
 * and because its uid is fixed, a second put into the same calendar lands on the same row. The
 * expected instants depend on real clock changes in 2026, so dates and zones can't be swapped
 * freely.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { liveIn } from '../test-support/home-zone.ts';
import type { PutEvent } from './calendar.ts';
import type { Store } from './index.ts';
import { TemporaryStore } from './temporary-store.ts';

/**
 * Gives a store with one calendar in it. After reopen() a test goes on with the store that call
 * returns, not with `store`.
 */
function openStore(t: TestContext, zone = 'Europe/London'): { store: Store; calendarId: number; reopen(): Store } {
  liveIn(t, zone);
  const held = new TemporaryStore(t);
  const calendarId = held.store.addCalendar({ name: 'Personal', colour: '#10b981' });
  return { store: held.store, calendarId, reopen: () => held.reopen() };
}

/**
 * Falls five days before London's clocks go back on 25 October 2026, so 09:00 on the wall is 08:00
 * UTC here and 09:00 UTC a week later. The calendarId is left out, so each test must say where it
 * goes.
 */
const MEETING: Omit<PutEvent, 'calendarId'> = {
  uid: 'one@test',
  summary: 'Stand-up',
  startsWall: '2026-10-20T09:00:00',
  endsWall: '2026-10-20T09:30:00',
  tzid: 'Europe/London',
};

/**
 * Start times in UTC, cut to the minute: the first 16 characters of the ISO text, such as
 * 2026-10-20T08:00.
 */
function starts(store: Store, from: string, to: string, calendarIds: number[] | null = null): string[] {
  return store
    .occurrences({ from: Date.parse(from), to: Date.parse(to), calendarIds })
    .map((one) => new Date(one.startsAt).toISOString().slice(0, 16));
}

test('a meeting keeps its hour across the change of clocks, in a file that was closed and opened again', (t) => {
  const { store, calendarId, reopen } = openStore(t);
  store.putEvent({ ...MEETING, calendarId, rrule: 'FREQ=WEEKLY;COUNT=3' });
  const again = reopen();
  // Stepping by seven times 24 hours would give 08:00 UTC for all three. The wall hour is what
  // repeats, so the two after the change come an hour later in UTC.
  assert.deepEqual(starts(again, '2026-10-01T00:00:00Z', '2026-12-01T00:00:00Z'), [
    '2026-10-20T08:00',
    '2026-10-27T09:00',
    '2026-11-03T09:00',
  ]);
  // The span runs from the first start to the end of the last occurrence, hence 09:30 and not
  // 09:00 on 3 November.
  const row = again.eventByUid('one@test');
  assert.equal(row?.first_at, Date.parse('2026-10-20T08:00:00Z'));
  assert.equal(row?.last_at, Date.parse('2026-11-03T09:30:00Z'));
});

test('a time that the clocks skip is moved and says so, and a night keeps its clock', (t) => {
  const { store, calendarId } = openStore(t);
  const night = { calendarId, summary: 'Night', tzid: 'Europe/London', rrule: 'FREQ=DAILY' };
  // On 29 March 2026 London goes from 01:00 straight to 02:00, so 01:30 doesn't exist that day. It
  // becomes 02:30 summer time, which is 01:30 UTC, keeps its 15 minutes and is marked as skipped.
  store.putEvent({ ...night, uid: 'gap', startsWall: '2026-03-28T01:30:00', endsWall: '2026-03-28T01:45:00' });
  // From 22:00 to 06:00 by the clock, but the lost hour makes this night seven hours long. It
  // began before the window and is still found.
  store.putEvent({ ...night, uid: 'shift', startsWall: '2026-03-28T22:00:00', endsWall: '2026-03-29T06:00:00' });
  const found = store.occurrences({ from: Date.parse('2026-03-29T00:00Z'), to: Date.parse('2026-03-29T03:00Z') });
  assert.deepEqual(
    found.map((one) => [one.skipped, new Date(one.startsAt).toISOString(), (one.endsAt - one.startsAt) / 60_000]),
    [
      [false, '2026-03-28T22:00:00.000Z', 7 * 60],
      [true, '2026-03-29T01:30:00.000Z', 15],
    ],
  );
});

test('an all-day event stays on its day wherever the computer is', (t) => {
  const { store, calendarId } = openStore(t, 'Pacific/Auckland');
  // The tzid is given on purpose: a write drops it for an all-day event, so London must have no
  // say in where the day falls.
  const day = { calendarId, uid: 'day', summary: 'Holiday', allDay: true, tzid: 'Europe/London', rrule: 'FREQ=DAILY' };
  const id = store.putEvent({ ...day, startsWall: '2026-08-12T00:00:00', endsWall: '2026-08-12T00:00:00' });
  // The offsets are those in force in August. They are written out so that the expected midnights
  // don't come from the code under test.
  for (const [zone, offset] of [
    ['Pacific/Auckland', '+12:00'],
    ['Pacific/Honolulu', '-10:00'],
    ['Asia/Kolkata', '+05:30'],
  ]) {
    process.env.TZ = zone;
    const midnight = (date: string) => Date.parse(`${date}T00:00:00${offset}`);
    const found = store.occurrences({ from: midnight('2026-08-11'), to: midnight('2026-08-13') });
    // The series is daily, yet one day comes back: the 13th starts exactly at the window's end,
    // which is not part of the window. Equal start and end dates still make a whole day.
    assert.deepEqual(
      found.map((one) => [one.startsAt, one.endsAt]),
      [[midnight('2026-08-12'), midnight('2026-08-13')]],
      zone,
    );
  }
  // Taken out in one zone, it is gone in the others.
  assert.equal(store.excludeOccurrence(id, Date.parse('2026-08-13T00:00:00+05:30')), true);
  // Midnight of the 13th in Kolkata is 18:30 UTC on the 12th. What is stored is the day itself, as
  // UTC midnight of the 13th; months count from 0, so 7 is August.
  assert.equal(store.getEvent(id)?.exdates, JSON.stringify([Date.UTC(2026, 7, 13)]));
  process.env.TZ = 'Pacific/Honolulu';
  // Midnight in Honolulu is 10:00 UTC, so this window covers the 12th to the 14th there, and the
  // 13th is missing.
  assert.deepEqual(starts(store, '2026-08-12T10:00Z', '2026-08-15T10:00Z'), ['2026-08-12T10:00', '2026-08-14T10:00']);
  // Its midnight is skipped there.
  process.env.TZ = 'America/Santiago';
  // Santiago's clocks jump from midnight to 01:00 on 6 September 2026. The day has 23 hours, so
  // adding 24 to its start would overshoot the next midnight. A window of one millisecond at noon
  // finds whatever covers that moment.
  const noon = Date.parse('2026-09-06T12:00:00-03:00');
  const [short] = store.occurrences({ from: noon, to: noon + 1 });
  assert.equal(short?.endsAt, Date.parse('2026-09-07T00:00:00-03:00'));
});

test('a date taken out of a series stays out when the series moves to another hour', (t) => {
  const { store, calendarId } = openStore(t);
  const series = { ...MEETING, calendarId, rrule: 'FREQ=DAILY;COUNT=3' };
  const id = store.putEvent(series);
  const last = Date.parse('2026-10-22T08:00Z');
  assert.equal(store.excludeOccurrence(id, last), true);
  assert.equal(store.excludeOccurrence(id, last), false);
  // Taking a date out raises the sequence by one; the second try changed nothing and so doesn't
  // count.
  assert.equal(store.getEvent(id)?.sequence, 1);
  // Excluding a date leaves the span as it was. Only after this call does last_at fall back from
  // the 22nd to the 21st.
  store.refreshEventSpan(id);
  assert.equal(store.getEvent(id)?.last_at, Date.parse('2026-10-21T08:30Z'));

  store.putEvent({
    ...series,
    startsWall: '2026-10-20T15:00:00',
    endsWall: null,
    exdates: store.getEvent(id)?.exdates ?? '',
  });
  // The excluded date still uses up one of the three in COUNT, so two remain and no 23rd appears.
  assert.deepEqual(starts(store, '2026-10-01T00:00Z', '2026-11-01T00:00Z'), ['2026-10-20T14:00', '2026-10-21T14:00']);
  // The exclusion moved with the series, from 08:00 to 14:00 UTC, which is 15:00 in London.
  assert.equal(store.getEvent(id)?.exdates, JSON.stringify([Date.parse('2026-10-22T14:00Z')]));
});

test('a window holds what reaches into it, from the calendars that were asked for', (t) => {
  const { store, calendarId } = openStore(t);
  const hidden = store.addCalendar({ name: 'Hidden', colour: '#ef4444' });
  store.updateCalendar(hidden, { visible: false });
  // No tzid is given, so these wall times count as UTC.
  const event = (uid: string, id: number, startsWall: string, endsWall: string | null = null) =>
    store.putEvent({ calendarId: id, uid, summary: uid, startsWall, endsWall });
  event('long', calendarId, '2026-01-01T00:00:00', '2026-08-12T10:01:00');
  event('ended', calendarId, '2026-08-12T09:00:00', '2026-08-12T10:00:00');
  event('point', calendarId, '2026-08-12T10:00:00');
  event('next', calendarId, '2026-08-12T11:00:00');
  event('put away', hidden, '2026-08-12T10:30:00');
  const names = (calendarIds?: number[]) =>
    store
      .occurrences({ from: Date.parse('2026-08-12T10:00Z'), to: Date.parse('2026-08-12T11:00Z'), calendarIds })
      .map((one) => one.summary);
  // "long" reaches in by one minute. "ended" stops exactly where the window starts and is out,
  // "point" has no length but stands on the first instant and is in, and "next" starts on the
  // excluded end.
  assert.deepEqual(names(), ['long', 'point']);
  // A hidden calendar is left out unless it is asked for by id. An empty list asks for none, which
  // differs from giving no list.
  assert.deepEqual(names([hidden]), ['put away']);
  assert.deepEqual(names([]), []);
});

test("strangers' rules cost little and say when dates are missing", (t) => {
  const { store, calendarId } = openStore(t);
  const feed = store.addCalendar({ name: 'Feed', colour: '#ef4444', kind: 'subscribed' });
  // 30 February never comes, so the first rule searches without end and the second never reaches
  // its count. Each rule goes to 200 events that start in 1700.
  const rules = ['FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30', 'FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30;COUNT=9', 'FREQ=HOURLY'];
  // One transaction around writeEvent, since putEvent would open one for each of the 600.
  store.transaction(() => {
    for (let index = 0; index < 600; index++) {
      const rrule = rules[index % 3] ?? null;
      store.writeEvent({ calendarId: feed, uid: `${index}`, summary: '', startsWall: '1700-01-01T00:00:00', rrule });
    }
  });
  store.putEvent({ ...MEETING, calendarId, rrule: 'FREQ=DAILY;COUNT=3000' });
  const began = process.threadCpuUsage();
  assert.equal(starts(store, '2030-01-01T00:00Z', '2030-01-08T00:00Z').length, 7);
  // Processor time in microseconds, so the limit is one second. A busy machine would upset a
  // wall-clock measure far more.
  assert.ok(process.threadCpuUsage(began).user < 1_000_000);

  const all = store.occurrences({ from: Date.parse('2026-01-01'), to: Date.parse('2036-01-01') });
  // All 3,000 days of the series lie inside these ten years. The answer stops at 1,000, and every
  // occurrence in it says that it was cut short.
  assert.equal(all.length, 1_000);
  assert.ok(all.every((one) => one.partialReason === 'truncated'));
  const first = store.occurrences({
    from: Date.parse('1700-01-01'),
    to: Date.parse('1700-01-03'),
    calendarIds: [feed],
  });
  assert.deepEqual(new Set(first.map((one) => one.partialReason)), new Set([null, 'unsupported']));
  assert.equal(first.length, 600);
});

test('writing again keeps what the writer does not speak of', (t) => {
  const { store, calendarId } = openStore(t);
  const id = store.putEvent({
    ...MEETING,
    calendarId,
    reminderMinutes: 0,
    receivedSequence: 4,
    rawIcs: 'BEGIN:VCALENDAR',
    attendees: [{ address: 'Ann@Example.org', name: 'Ann', status: 'accepted' }, { address: 'bob@example.org' }],
  });
  assert.equal(store.putEvent({ ...MEETING, calendarId, summary: 'Later' }), id);
  const kept = store.getEvent(id);
  // The reminder of 0 must survive although it is falsy. The raw text is not carried over, and
  // answers are stored in capitals, with NEEDS-ACTION where none was given.
  assert.deepEqual(
    [kept?.summary, kept?.reminder_minutes, kept?.received_sequence, kept?.raw_ics, kept?.attendees],
    [
      'Later',
      0,
      4,
      null,
      [
        { address: 'Ann@Example.org', name: 'Ann', partstat: 'ACCEPTED' },
        { address: 'bob@example.org', name: '', partstat: 'NEEDS-ACTION' },
      ],
    ],
  );
  // Null and an empty list are answers, not silence, so both clear what was kept.
  store.putEvent({ ...MEETING, calendarId, reminderMinutes: null, attendees: [] });
  assert.equal(store.getEvent(id)?.reminder_minutes, null);
  assert.deepEqual(store.getEvent(id)?.attendees, []);
  assert.throws(() => store.putEvent({ ...MEETING, calendarId, startsWall: '2026-02-30T09:00:00' }), {
    code: 'BAD_TIME',
  });
});

test('an event moves to another calendar with its id, and leaves nothing behind when its calendar goes', (t) => {
  const { store, calendarId } = openStore(t);
  const work = store.addCalendar({ name: 'Work', colour: '#3b82f6' });
  const id = store.putEvent({ ...MEETING, calendarId });
  const copy = store.putEvent({ ...MEETING, calendarId: work, attendees: [{ address: 'ann@example.org' }] });
  // The copy with the same uid already stands in the target calendar. It gives way, and the moved
  // event keeps its id.
  assert.equal(store.putEvent({ ...MEETING, id, calendarId: work, attendees: [{ address: 'bob@example.org' }] }), id);
  assert.equal(store.getEvent(copy), null);
  assert.equal(store.getEvent(id)?.calendar_id, work);
  // Called inside a transaction, to show that removal can be nested. The number is of calendars
  // removed, not of events.
  assert.equal(
    store.transaction(() => store.removeCalendar(work)),
    1,
  );
  assert.equal(store.removeCalendar(work), 0);
  assert.equal(store.db.prepare('SELECT count(*) FROM event_attendees').pluck().get(), 0);
  assert.equal(store.eventByUid('one@test'), null);
});

test("answers and cancellations count against the organiser's numbers", (t) => {
  const { store, calendarId } = openStore(t);
  const id = store.putEvent({
    ...MEETING,
    calendarId,
    sequence: 9,
    receivedSequence: 2,
    attendees: [{ address: 'Ann@Example.org' }],
  });
  // Addresses match whatever their capitals. The same answer again, or one from a stranger,
  // changes nothing and gives false.
  assert.equal(store.setAttendeeStatus(id, 'ann@example.org', 'declined'), true);
  assert.equal(store.setAttendeeStatus(id, 'ann@example.org', 'DECLINED'), false);
  assert.equal(store.setAttendeeStatus(id, 'stranger@example.org', 'ACCEPTED'), false);
  // The number to beat is the 2 that was received, not the event's own 9. An equal number is
  // accepted, and once cancelled the event says so before any number is compared.
  assert.deepEqual(store.cancelEvent(id, { sequence: 1 }), { changed: false, reason: 'stale-sequence', held: 2 });
  assert.deepEqual(store.cancelEvent(id, { sequence: 2 }), { changed: true });
  assert.deepEqual(store.cancelEvent(id, { sequence: 3 }), { changed: false, reason: 'already-cancelled', held: 2 });
});

test('mail about a meeting is found in every mailbox, the newest first', (t) => {
  const { store } = openStore(t);
  const add = store.db.prepare(
    `INSERT INTO messages (account_id, folder, uidvalidity, uid, date_utc, calendar_uid, calendar_method)
     VALUES (?, 'INBOX', 1, ?, ?, 'one@test', ?)`,
  );
  add.run(1, 1, 100, 'REPLY');
  add.run(2, 2, 300, 'REPLY');
  add.run(1, 3, 200, 'REPLY');
  add.run(1, 4, 400, 'REQUEST');
  const found = store.messagesAbout('one@test', { method: 'reply', limit: 2 });
  // The REQUEST is newest but of the wrong method, and the reply dated 100 falls to the limit. The
  // two left come from different accounts.
  assert.deepEqual(
    found.map((one) => one.uid),
    [2, 3],
  );
});
