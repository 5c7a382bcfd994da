import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import { Reminders } from './reminders.ts';

const NOON = Date.UTC(2026, 5, 1, 12);

test('each date of a meeting is told once, as long before as it asks for', (t) => {
  const { store } = new TemporaryStore(t);
  const calendarId = store.addCalendar({ name: 'Personal', colour: '#000000' });
  const event = (uid: string, clock: string, more: object = {}) =>
    store.putEvent({ calendarId, uid, summary: uid, startsWall: `2026-06-${clock}:00`, tzid: 'UTC', ...more });
  event('soon', '01T12:09');
  event('later', '01T12:11');
  event('began', '01T11:57');
  event('long since', '01T11:40', { endsWall: '2026-06-01T13:00:00' });
  event('in two days', '03T11:00', { reminderMinutes: 2880 });
  event('five before', '01T12:09', { reminderMinutes: 5 });
  event('never', '01T12:05', { reminderMinutes: 0 });
  event('off', '01T12:05', { status: 'CANCELLED' });
  event('all day', '01T00:00', { allDay: true });
  const told: string[] = [];
  let lead = 10;
  const reminders = new Reminders({
    store,
    leadMinutes: () => lead,
    announce: ({ summary, minutesAway }) => told.push(`${summary} ${minutesAway}`),
  });
  const look = (minutes: number) => {
    told.length = 0;
    reminders.tick(NOON + minutes * 60_000);
    return told.toSorted();
  };
  assert.deepEqual(look(0), ['began -3', 'in two days 2820', 'soon 9']);
  assert.deepEqual(look(0.5), []);
  assert.deepEqual(look(4), ['five before 5', 'later 7']);
  assert.deepEqual(look(-1), ['began -2', 'in two days 2821', 'soon 10'], 'the clock was ahead');
  lead = 0;
  assert.deepEqual(reminders.tick(NOON + 2 * 86_400_000), { announced: 0, reason: 'off' });
});
