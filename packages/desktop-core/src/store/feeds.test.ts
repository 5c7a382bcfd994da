import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { TemporaryStore } from './temporary-store.ts';

const EVENTS = 3_000;

test('a large published calendar appears whole, also while somebody writes all the time', async (t) => {
  const { store } = new TemporaryStore(t);
  const calendarId = store.addCalendar({ name: 'Team', colour: '#3b82f6', kind: 'subscribed' });
  const events = Array.from(
    { length: EVENTS },
    (_, number) => `BEGIN:VEVENT\nUID:${number}\nDTSTART:20260810T090000Z\nSUMMARY:Meeting\nEND:VEVENT\n`,
  );
  const text = `BEGIN:VCALENDAR\n${events.join('')}END:VCALENDAR\n`;
  let stored: { kind: string } | null = null;
  const storing = store.storeFeed({ calendarId, text }).then((answer) => {
    stored = answer;
  });
  const seen = new Set<unknown>();
  while (!stored) {
    store.updateCalendar(calendarId, { visible: true });
    seen.add(store.sql('SELECT COUNT(*) FROM events').pluck().get());
    await nextTurn();
  }
  await storing;
  seen.add(store.sql('SELECT COUNT(*) FROM events').pluck().get());
  assert.deepEqual([...seen], [0, EVENTS]);
});
