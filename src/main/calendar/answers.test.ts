import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseInvite } from '@veltrane/desktop-core';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import { liveIn } from '../../../packages/desktop-core/src/test-support/home-zone.ts';
import type { InviteAnswer } from '../mailbox/invites.ts';
import { Calendar } from './index.ts';

const ME = 'ann@example.org';

/** As another program writes it: a zone of its own names, and the person on the guest list. */
const message = (method: string, sequence: number, lines: string[]): string =>
  [
    'BEGIN:VCALENDAR',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    'UID:stand-up',
    `SEQUENCE:${sequence}`,
    'SUMMARY:Stand-up',
    'ORGANIZER:mailto:kim@x.test',
    'ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:Ann@example.org',
    'ATTENDEE;PARTSTAT=ACCEPTED:mailto:bob@x.test',
    ...lines,
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\r\n');

const at = (time: string) => `DTSTART;TZID=GMT Standard Time:2026${time}`;
const WEEKLY = 'RRULE:FREQ=WEEKLY;COUNT=3';

test("an organiser's messages change the meeting in the order they were written, whatever order they are answered in", (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const answer = (word: InviteAnswer, text: string) => calendar.applyAnswer(parseInvite(text), word, ME);
  const diary = () =>
    calendar
      .occurrences(Date.UTC(2026, 0, 1), Date.UTC(2027, 0, 1))
      .map(({ startsAt, status }) => `${new Date(startsAt).toISOString().slice(5, 16)} ${status}`);

  const first = message('REQUEST', 0, [at('0601T090000'), WEEKLY]);
  const later = message('REQUEST', 2, [at('0601T100000'), WEEKLY]);
  assert.partialDeepStrictEqual(answer('ACCEPTED', later), { stored: true, status: 'ACCEPTED' });
  answer('TENTATIVE', first);
  assert.deepEqual(diary(), ['06-01T09:00 TENTATIVE', '06-08T09:00 TENTATIVE', '06-15T09:00 TENTATIVE']);
  const series = store.eventByUid('stand-up');
  assert.deepEqual(
    store.getEvent(series?.id ?? 0)?.attendees.map(({ partstat }) => partstat),
    ['TENTATIVE', 'ACCEPTED'],
  );

  const oneDate = 'RECURRENCE-ID;TZID=GMT Standard Time:20260608T100000';
  answer('ACCEPTED', message('REQUEST', 3, [at('0609T140000'), oneDate]));
  answer('TENTATIVE', later);
  assert.deepEqual(diary(), ['06-01T09:00 TENTATIVE', '06-09T13:00 CONFIRMED', '06-15T09:00 TENTATIVE']);
  const cancel = (sequence: number, lines: string[]) =>
    calendar.applyCancellation(parseInvite(message('CANCEL', sequence, lines)));
  assert.equal(cancel(4, [at('0608T100000'), oneDate]).applied, true);
  assert.deepEqual(diary(), ['06-01T09:00 TENTATIVE', '06-15T09:00 TENTATIVE']);

  assert.partialDeepStrictEqual(cancel(1, [at('0601T100000')]), { reason: 'stale-sequence', held: 2 });
  const unversioned = message('CANCEL', 0, [at('0601T100000')]).replace('SEQUENCE:0\r\n', '');
  assert.equal(calendar.applyCancellation(parseInvite(unversioned)).applied, true);
  answer('ACCEPTED', later);
  assert.deepEqual(diary(), ['06-01T09:00 CANCELLED', '06-15T09:00 CANCELLED'], 'an older invitation revives nothing');
  answer('ACCEPTED', message('REQUEST', 6, [at('0602T100000')]));
  assert.deepEqual(diary(), ['06-02T09:00 CONFIRMED']);
  assert.partialDeepStrictEqual(answer('DECLINED', first), { removed: true });
  assert.deepEqual(diary(), []);
});

test('who declines at one of their addresses still has the meeting that was accepted at another', (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const office = 'office@example.org';
  const invitation = parseInvite(message('REQUEST', 0, [at('0601T090000'), `ATTENDEE:mailto:${office}`]));
  calendar.applyAnswer(invitation, 'ACCEPTED', office);
  calendar.applyAnswer(invitation, 'TENTATIVE', ME);
  calendar.applyAnswer(invitation, 'DECLINED', ME);
  const held = store.getEvent(store.eventByUid('stand-up')?.id ?? 0);
  assert.deepEqual(
    held?.attendees.map(({ partstat }) => partstat),
    ['DECLINED', 'ACCEPTED', 'ACCEPTED'],
  );
  assert.partialDeepStrictEqual(calendar.applyAnswer(invitation, 'DECLINED', office), { removed: true });
});

test('a cancellation finds one day of a series west of Greenwich, and a guest who was invited to that day only', (t) => {
  liveIn(t, 'America/New_York');
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const days = () =>
    calendar
      .occurrences(Date.UTC(2026, 5, 1), Date.UTC(2026, 6, 1))
      .map(({ startsAt, status }) => `${new Date(startsAt).getDate()} ${status}`);
  const [first, second] = [1, 2].map((day) => `DTSTART;VALUE=DATE:2026060${day}`);
  const oneDay = [`${second}`, 'RECURRENCE-ID;VALUE=DATE:20260602'];
  const answer = (word: InviteAnswer, lines: string[]) =>
    calendar.applyAnswer(parseInvite(message('REQUEST', 0, lines)), word, ME);
  const cancel = () => calendar.applyCancellation(parseInvite(message('CANCEL', 0, oneDay))).applied;

  answer('ACCEPTED', oneDay);
  assert.deepEqual([cancel(), days()], [true, ['2 CANCELLED']]);
  answer('DECLINED', oneDay);
  answer('ACCEPTED', [`${first}`, 'RRULE:FREQ=DAILY;COUNT=3']);
  assert.deepEqual([cancel(), days()], [true, ['1 CONFIRMED', '3 CONFIRMED']]);
});

test('no message changes a meeting of the person or of another organiser', (t) => {
  const { store } = new TemporaryStore(t);
  const calendar = new Calendar({ store });
  const calendarId = calendar.writableCalendar();
  const startsWall = '2026-06-01T08:00:00';
  for (const organiser of [null, 'somebody@else.test']) {
    const attendees = [{ address: ME }];
    const id = store.putEvent({ calendarId, uid: 'stand-up', summary: 'Mine', startsWall, organiser, attendees });
    const invitation = parseInvite(message('REQUEST', 9, [at('0601T100000')]));
    for (const answer of ['DECLINED', 'ACCEPTED'] as const) calendar.applyAnswer(invitation, answer, ME);
    const cancellation = calendar.applyCancellation(parseInvite(message('CANCEL', 9, [at('0601T100000')])));
    assert.partialDeepStrictEqual(cancellation, { applied: false, reason: 'other-organiser' });
    const { summary, status, starts_wall, attendees: guests } = store.getEvent(id) ?? {};
    assert.deepEqual(
      [summary, status, starts_wall, guests?.[0]?.partstat],
      ['Mine', 'CONFIRMED', startsWall, 'ACCEPTED'],
    );
  }
});
