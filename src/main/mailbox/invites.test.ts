import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseInvite } from '@veltrane/desktop-core';
import { keep } from '../../../test/support/kept-mail.ts';
import { testMailbox } from '../../../test/support/mailbox.ts';

function invitation({
  method = 'REQUEST',
  organiser = 'ORGANIZER:mailto:bob@b.test',
  summary = 'Lunch',
} = {}): string[] {
  return [
    'Content-Type: multipart/mixed; boundary=m',
    '',
    '--m',
    '',
    'Come!',
    '--m',
    'Content-Type: application/octet-stream; name=invite.ICS',
    '',
    'BEGIN:VCALENDAR',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    'UID:lunch@b.test',
    `SUMMARY:${summary}`,
    'DTSTART:20260902T100000Z',
    'DTEND:20260902T110000Z',
    'RRULE:FREQ=WEEKLY;COUNT=6',
    organiser,
    'ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:SALES@example.org',
    'END:VEVENT',
    'END:VCALENDAR',
    '--m--',
  ];
}

test('an invitation is answered to its organiser, as the guest who was invited, after the calendar has it', async (t) => {
  const { mailbox } = testMailbox(t);
  mailbox.addAlias(1, 'sales@example.org', 'Sales');
  const key = await keep(mailbox, { lines: ['Message-ID: <lunch@b.test>', ...invitation()] });
  const read = await mailbox.invite(1, key);
  assert.deepEqual([read?.summary, read?.repeatText], ['Lunch', 'Every Wednesday, 6 times']);

  const record = () => {
    throw new Error('The calendar is full.');
  };
  await assert.rejects(mailbox.answerInvite(1, key, 'ACCEPTED', { record }), /full/);
  assert.deepEqual(mailbox.outbox(1), []);

  const answered = await mailbox.answerInvite(1, key, 'tentative', {
    record: (_, answer, address) => [answer, address],
  });
  assert.deepEqual(answered.calendar, ['TENTATIVE', 'sales@example.org']);
  assert.deepEqual([answered.to, answered.subject], [['bob@b.test'], 'Tentative: Lunch']);
  const raw = mailbox.store.claimNextSend({ accountId: 1, now: Date.now() + 60_000 })?.raw.toString() ?? '';
  const reply = parseInvite(raw);
  assert.match(raw, /^From: Sales <sales@example\.org>/m);
  assert.match(raw, /^In-Reply-To: <lunch@b\.test>/m, 'in its conversation, which then waits for nothing');
  assert.equal(reply?.method, 'REPLY');
  assert.deepEqual(reply?.attendees, [{ address: 'sales@example.org', name: '', status: 'TENTATIVE' }]);
});

test('what cannot be answered is refused before anything is kept or sent', async (t) => {
  const { mailbox } = testMailbox(t);
  const cases: [lines: string[], answer: string, code: string][] = [
    [['', 'Come!'], 'ACCEPTED', 'NO_INVITE'],
    [invitation({ method: 'CANCEL' }), 'ACCEPTED', 'CANCELLED'],
    [invitation({ organiser: 'X-NOBODY:1' }), 'ACCEPTED', 'NO_ORGANISER'],
    [invitation(), 'PERHAPS', 'BAD_ANSWER'],
  ];
  for (const [lines, answer, code] of cases) {
    const key = await keep(mailbox, { lines });
    const record = () => assert.fail('The calendar was asked.');
    await assert.rejects(mailbox.answerInvite(1, key, answer, { record }), { code });
  }
  assert.deepEqual(mailbox.outbox(1), []);
});

test('a meeting with 30,000 others in its file is read while the windows go on', async (t) => {
  const { mailbox } = testMailbox(t);
  const lines = invitation();
  const others = Array.from({ length: 30_000 }, (_, index) =>
    ['BEGIN:VEVENT', `UID:${index}`, 'DTSTART:20260902T100000Z', 'RRULE:FREQ=DAILY', 'END:VEVENT'].join('\r\n'),
  );
  lines.splice(lines.indexOf('END:VCALENDAR'), 0, ...others);
  const key = await keep(mailbox, { lines });
  const started = process.threadCpuUsage();
  assert.equal((await mailbox.invite(1, key))?.summary, 'Lunch');
  assert.ok(process.threadCpuUsage(started).user < 300_000);
});
