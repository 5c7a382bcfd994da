import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import type { EventInput } from '../../bridge/operations/calendar.ts';
import { Calendar } from './index.ts';

const LONDON = 'Europe/London';

const meeting = (more: Partial<EventInput>): EventInput => ({
  id: null,
  calendarId: 1,
  summary: 'Planning',
  location: '',
  description: '',
  startsWall: '2026-03-24T09:00:00',
  endsWall: '2026-03-24T10:00:00',
  tzid: LONDON,
  allDay: false,
  rrule: null,
  attendees: [],
  ...more,
});

const yearOf = (calendar: Calendar): string[] =>
  calendar
    .occurrences(Date.UTC(2026, 0, 1), Date.UTC(2027, 0, 1))
    .map(({ startsAt }) => new Date(startsAt).toISOString().slice(0, 16));

test('a series keeps its hour over a change of clocks, and a date left out stays out when it moves', (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  assert.deepEqual(
    calendar.calendars().map(({ name }) => name),
    ['Personal'],
  );
  const { id, uid } = calendar.saveEvent(meeting({ rrule: 'FREQ=WEEKLY;COUNT=3' }));
  assert.deepEqual(yearOf(calendar), ['2026-03-24T09:00', '2026-03-31T08:00', '2026-04-07T08:00']);

  calendar.excludeOccurrence(id, Date.UTC(2026, 2, 31, 8));
  assert.match(calendar.fileForEvent(id).ics, /EXDATE;TZID=Europe\/London:20260331T090000\r\n/);
  // From Tuesday at nine to Wednesday at half past ten.
  const moved = { startsWall: '2026-03-25T10:30:00', endsWall: '2026-03-25T11:30:00', rrule: 'FREQ=WEEKLY;COUNT=3' };
  assert.deepEqual(calendar.saveEvent(meeting({ id, ...moved })), { id, uid });
  assert.deepEqual(yearOf(calendar), ['2026-03-25T10:30', '2026-04-08T09:30']);
  assert.equal(calendar.event(id)?.sequence, 2);

  const whole = { allDay: true, rrule: 'FREQ=DAILY;COUNT=3', endsWall: null, startsWall: '2026-07-01T00:00:00' };
  const days = calendar.saveEvent(meeting(whole)).id;
  calendar.excludeOccurrence(days, new Date(2026, 6, 2).getTime());
  calendar.saveEvent(meeting({ ...whole, id: days, location: 'Hall' }));
  assert.equal(calendar.event(days)?.exdates, JSON.stringify([Date.UTC(2026, 6, 2)]));
});

test('what a drag cannot mean is refused, and a subscribed calendar takes nothing', (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  calendar.calendars();
  const theirs = store.addCalendar({ name: 'Theirs', colour: '#000000', kind: 'subscribed' });
  const there = store.putEvent({ calendarId: theirs, uid: 'x', summary: 'Match', startsWall: '2026-03-24T09:00:00' });
  const saved = (more: Partial<EventInput>) => calendar.saveEvent(meeting(more)).id;
  const target = { startsWall: '2026-03-24T11:00:00', endsWall: '2026-03-24T12:00:00', zone: LONDON };
  const refusals: [deed: () => unknown, why: RegExp][] = [
    [() => calendar.moveEvent(saved({ rrule: 'FREQ=DAILY;COUNT=2' }), target), /That meeting repeats/],
    [() => calendar.moveEvent(saved({ allDay: true }), target), /That is an all-day event/],
    [() => calendar.moveEvent(saved({ tzid: 'America/New_York' }), target), /kept in America\/New_York, and this grid/],
    [() => calendar.moveEvent(saved({}), { ...target, endsWall: '2026-03-24T10:59:59' }), /ends before it starts/],
    [() => calendar.moveEvent(there, target), /so moving an event here would be undone/],
    [() => calendar.removeEvent(there), /so deleting an event here/],
    [() => saved({ calendarId: theirs }), /so adding or changing an event here/],
    [() => saved({ id: there }), /so adding or changing an event here/],
    [() => saved({ summary: ' ' }), /Give the event a name/],
    [() => calendar.updateCalendar(theirs, { name: 'Mine' }), /Rename it where you manage/],
    [() => calendar.removeCalendar(theirs), /Unsubscribe from it instead/],
  ];
  for (const [deed, why] of refusals) assert.throws(deed, why);

  const id = saved({
    attendees: [{ address: 'Bob <bob@x.test>', name: null, status: 'ACCEPTED' }],
    reminderMinutes: 45,
  });
  calendar.moveEvent(id, target);
  const { starts_wall, sequence, reminder_minutes, attendees } = calendar.event(id) ?? {};
  assert.deepEqual([starts_wall, sequence, reminder_minutes], [target.startsWall, 1, 45]);
  assert.deepEqual(attendees, [{ address: 'bob@x.test', name: 'Bob', partstat: 'ACCEPTED' }]);
});

test('what nobody touched on the card stays as it is stored by now, also for one date of a series', (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const calendarId = calendar.writableCalendar();
  const guest = (address: string, status: string | null = null) => ({ address, name: null, status });
  const opened = meeting({ calendarId, rrule: 'FREQ=WEEKLY', attendees: [guest('bob@x.test')] });
  const { id } = calendar.saveEvent(opened);
  const updated = { location: 'Pier 4', startsWall: '2026-03-24T14:00:00', endsWall: '2026-03-24T14:30:00' };
  calendar.saveEvent({ ...opened, ...updated, id, attendees: [guest('bob@x.test', 'ACCEPTED')] });

  const untouched = ['location', 'startsWall', 'endsWall', 'tzid', 'allDay', 'rrule'];
  const attendees = [guest('Bob@x.test'), guest('eve@x.test')];
  calendar.saveEvent({ ...opened, id, description: 'Bring tea.', attendees, untouched });
  const held = calendar.event(id);
  assert.partialDeepStrictEqual(held, { location: 'Pier 4', description: 'Bring tea.', rrule: 'FREQ=WEEKLY' });
  assert.deepEqual([held?.starts_wall, held?.ends_wall], [updated.startsWall, updated.endsWall]);
  assert.deepEqual(
    held?.attendees.map(({ partstat }) => partstat),
    ['ACCEPTED', 'NEEDS-ACTION'],
  );

  const seen = { startsWall: '2026-04-07T09:00:00', endsWall: '2026-04-07T10:00:00', rrule: null };
  const alone = calendar.saveEvent({
    ...opened,
    ...seen,
    summary: 'Planning, at last',
    takenFrom: id,
    untouched: [...untouched, 'attendees'],
  });
  const date = calendar.event(alone.id);
  assert.partialDeepStrictEqual(date, { summary: 'Planning, at last', location: 'Pier 4', rrule: null });
  assert.deepEqual([date?.starts_wall, date?.ends_wall], ['2026-04-07T14:00:00', '2026-04-07T14:30:00']);
  assert.deepEqual(
    date?.attendees.map(({ partstat }) => partstat),
    ['NEEDS-ACTION', 'NEEDS-ACTION'],
    'nobody was asked to it yet',
  );
});

test('a calendar file brought in again doubles nothing, and keeps the guests and the reminder chosen here', async (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const { id, uid } = calendar.saveEvent(
    meeting({
      calendarId: calendar.writableCalendar(),
      reminderMinutes: 45,
      attendees: [{ address: 'bob@x.test', name: null, status: null }],
    }),
  );
  const { ics } = calendar.fileForEvent(id);
  const silent = ics.replace(/BEGIN:VALARM.*END:VALARM\r\n/s, '').replace('Planning', 'Budget 50% cut');
  assert.deepEqual(await calendar.importFile(silent), { added: 1, skipped: 0, name: '' });
  const again = calendar.event(id);
  assert.deepEqual([again?.uid, again?.reminder_minutes, again?.attendees.length], [uid, 45, 1]);
  assert.deepEqual(
    calendar.search('50%').events.map(({ summary }) => summary),
    ['Budget 50% cut'],
  );
  assert.equal(calendar.search('50_').reason, 'nothing');

  const event = (...lines: string[]) => ['BEGIN:VEVENT', 'UID:choir', 'SUMMARY:Choir', ...lines, 'END:VEVENT'];
  const file = (...events: string[][]) => ['BEGIN:VCALENDAR', ...events.flat(), 'END:VCALENDAR'].join('\r\n');
  const series = event('DTSTART:20260601T090000Z', 'RRULE:FREQ=WEEKLY;COUNT=2');
  const moved = event('DTSTART:20260609T090000Z', 'RECURRENCE-ID:20260608T090000Z');
  const june = () => yearOf(calendar).filter((start) => start.startsWith('2026-06'));
  await calendar.importFile(file(series, moved));
  assert.deepEqual(june(), ['2026-06-01T09:00', '2026-06-09T09:00']);
  await calendar.importFile(file(series));
  assert.deepEqual(june(), ['2026-06-01T09:00', '2026-06-08T09:00'], 'a date that was moved back is there once');

  const another = event('DTSTART:20260610T090000Z').with(1, 'UID:choir#1');
  const nameless = event('DTSTART:20260611T090000Z').with(1, 'UID:');
  const imported = await calendar.importFile(file(another, nameless));
  assert.deepEqual(imported, { added: 1, skipped: 1, unreadable: 1, name: '' });
  calendar.removeEvent(store.eventByUid('choir')?.id ?? 0);
  assert.deepEqual(june(), ['2026-06-10T09:00'], 'one that is only named alike is no date of the series');
  await assert.rejects(calendar.importFile('Dear Ann'), /did not have any events in it/);
});
