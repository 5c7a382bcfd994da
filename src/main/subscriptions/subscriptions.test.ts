import assert from 'node:assert/strict';
import { before, test } from 'node:test';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { PublishedCalendar, published, publishedEvent } from '../../../test/support/published-calendar.ts';
import { Subscriptions } from './index.ts';

before(trustTestServers);

const HOUR = 3_600_000;
const lunch = publishedEvent('lunch', 'Lunch');
const standUp = publishedEvent('stand-up', 'Stand-up', 'RRULE:FREQ=WEEKLY', 'SEQUENCE:1');

test('a copy follows what is published, and keeps what it has when that cannot be read whole', async (t) => {
  await using calendar = await PublishedCalendar.start();
  const kept = new TemporaryStore(t);
  const changes: unknown[] = [];
  let now = 1_000_000;
  const open = () =>
    new Subscriptions({ store: kept.store, onChanged: (change) => changes.push(change), now: () => now });
  let feeds = open();
  const titles = () => kept.store.sql('SELECT summary FROM events ORDER BY uid').pluck().all();

  calendar.answer = published(lunch, standUp);
  const { id, rewritten, refresh } = await feeds.subscribe({ url: calendar.address.replace('https', 'WebCal') });
  assert.deepEqual([rewritten, refresh.ok, titles()], [true, true, ['Lunch', 'Stand-up']]);
  assert.equal(feeds.get(id)?.name, '<b>Team</b>');
  assert.equal(calendar.asked[0]?.path, '/private/team.ics');
  assert.throws(() => feeds.add({ url: calendar.address }), { code: 'DUPLICATE', message: /as "<b>Team<\/b>"\.$/ });
  assert.equal(changes.length, 1);

  kept.reopen();
  feeds = open();
  const unchanged = published(standUp.replace('SEQUENCE:1', 'SEQUENCE:2'), lunch);
  const seen = async (answer: PublishedCalendar['answer']) => {
    calendar.answer = answer;
    changes.length = 0;
    const result = await feeds.refresh(id);
    return [result.code, changes.length, titles()];
  };
  assert.deepEqual(await seen(unchanged), ['OK', 0, ['Lunch', 'Stand-up']]);
  const renamed = published(lunch, standUp.replace('Stand-up', 'Moved'));
  assert.deepEqual(await seen(renamed), ['OK', 1, ['Lunch', 'Moved']]);
  const skipped = renamed.replace('RRULE', 'EXDATE;TZID=Europe/London:20260817T090000\r\nRRULE');
  assert.deepEqual(await seen(skipped), ['OK', 1, ['Lunch', 'Moved']]);

  now += HOUR;
  const failures: [PublishedCalendar['answer'], string][] = [
    [renamed.slice(0, renamed.indexOf('UID:stand-up')), 'TRUNCATED'],
    [`${published(lunch)}${renamed.slice(0, -40)}`, 'TRUNCATED'],
    ['<html>Sign in</html>', 'NOT_A_CALENDAR'],
    [published('BEGIN:VEVENT', 'SUMMARY:Nothing else', 'END:VEVENT'), 'UNUSABLE'],
    [{ status: 404 }, 'BAD_STATUS'],
  ];
  for (const [answer, code] of failures) assert.deepEqual(await seen(answer), [code, 0, ['Lunch', 'Moved']]);
  const { lastOkAt, lastErrorAt, lastError, failures: failed, dueAt } = feeds.get(id) ?? {};
  assert.deepEqual(
    [lastOkAt, lastErrorAt, lastError, failed],
    [now - HOUR, now, 'BAD_STATUS: the server answered 404', 5],
  );
  assert.equal(dueAt, now + 16 * HOUR);

  assert.deepEqual(await seen(published(standUp)), ['OK', 1, ['Stand-up']]);
  assert.equal(feeds.get(id)?.lastError, null);
  assert.deepEqual(feeds.remove(id), { removed: 1 });
  assert.deepEqual([titles(), feeds.list(), (await feeds.refresh(id)).code], [[], [], 'GONE']);
});

test('what a person does while a calendar is fetched holds', async (t) => {
  await using calendar = await PublishedCalendar.start();
  const { store } = new TemporaryStore(t);
  const feeds = new Subscriptions({ store });
  calendar.answer = published(lunch);

  const { id } = feeds.add({ url: calendar.address });
  const [first, second] = [feeds.refresh(id), feeds.refresh(id)];
  feeds.rename(id, ' Our\nteam ');
  assert.deepEqual([(await first).ok, await second, calendar.asked.length], [true, await first, 1]);
  assert.equal(feeds.get(id)?.name, 'Our team');

  const late = feeds.refresh(id);
  feeds.remove(id);
  assert.equal((await late).code, 'GONE');
  assert.deepEqual([store.calendars(), store.eventByUid('lunch')], [[], null]);
});

test('a publisher and a person choose the pace within bounds', async (t) => {
  await using calendar = await PublishedCalendar.start();
  const { store } = new TemporaryStore(t);
  const feeds = new Subscriptions({ store, now: () => 0 });
  const { id } = feeds.add({ url: calendar.address, name: 'Team' });
  const paces: [asked: number, kept: number][] = [
    [60_000, HOUR / 4],
    [2 * HOUR, 2 * HOUR],
    [48 * HOUR, 24 * HOUR],
    [0, HOUR],
    [Number.NaN, HOUR],
  ];
  for (const [asked, refreshMs] of paces) assert.deepEqual(feeds.setRefresh(id, asked), { refreshMs });
  calendar.answer = published('REFRESH-INTERVAL;VALUE=DURATION:PT1S', lunch);
  await feeds.refresh(id);
  assert.deepEqual([feeds.get(id)?.dueAt, feeds.get(id)?.name], [HOUR / 4, 'Team']);
});
