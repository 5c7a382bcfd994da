import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { TemporaryStore } from './temporary-store.ts';

const EVENTS = 3_000;

test('a large calendar appears whole, published or brought in, also while somebody writes all the time', async (t) => {
  const { store } = new TemporaryStore(t);
  const events = Array.from(
    { length: EVENTS },
    (_, number) => `BEGIN:VEVENT\nUID:${number}\nDTSTART:20260810T090000Z\nSUMMARY:Meeting\nEND:VEVENT\n`,
  );
  const text = `BEGIN:VCALENDAR\n${events.join('')}END:VCALENDAR\n`;
  for (const [way, kind] of [
    ['storeFeed', 'subscribed'],
    ['importEvents', 'local'],
  ] as const) {
    const calendarId = store.addCalendar({ name: 'Team', colour: '#3b82f6', kind });
    const held = () => store.sql('SELECT COUNT(*) FROM events WHERE calendar_id = ?').pluck().get(calendarId);
    let stored = false;
    const storing = store[way]({ calendarId, text: text.replaceAll('UID:', `UID:${way}`) }).finally(() => {
      stored = true;
    });
    const seen = new Set<unknown>();
    while (!stored) {
      store.updateCalendar(calendarId, { visible: true });
      seen.add(held());
      await nextTurn();
    }
    await storing;
    seen.add(held());
    assert.deepEqual([...seen], [0, EVENTS], way);
  }
});
