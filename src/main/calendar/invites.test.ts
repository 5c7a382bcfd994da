import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { inviteReply, type OutboxInvite, type ParsedInvite, parseInvite } from '@veltrane/desktop-core';
import { keep } from '../../../test/support/kept-mail.ts';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { Calendar } from './index.ts';
import { cancelMeeting, sendInvitations } from './send.ts';

function invited(t: TestContext) {
  const { mailbox } = testMailbox(t);
  const { store } = mailbox;
  const calendar = new Calendar({ store });
  const input = {
    calendarId: calendar.writableCalendar(),
    summary: 'Planning',
    location: '',
    description: '',
    tzid: 'Europe/London',
    allDay: false,
    rrule: null,
  };
  const guests = ['Ann@example.org', 'bob@x.test', 'eve@x.test'];
  const save = (id: number | null, hour: string, location = '') =>
    calendar.saveEvent({
      ...input,
      id,
      location,
      startsWall: `2026-09-15T${hour}:00:00`,
      endsWall: null,
      attendees: guests.map((address) => ({
        address,
        name: null,
        status: (id && calendar.event(id)?.attendees.find((guest) => guest.address === address)?.partstat) || null,
      })),
    }).id;
  const id = save(null, '09');
  const send = () => sendInvitations(calendar, mailbox, { accountId: 1, eventId: id, note: 'Bring tea.' });
  const queued = (entryId: number): string =>
    String(store.sql('SELECT raw FROM outbox WHERE id = ?').pluck().get(entryId));
  const answers = () => calendar.event(id)?.attendees.map(({ partstat }) => partstat);
  return { mailbox, store, calendar, input, id, save, send, queued, answers };
}

const read = (text: string): ParsedInvite => {
  const invitation = parseInvite(text);
  assert.ok(invitation);
  return invitation;
};

test('a meeting that moves is asked anew, and taking the message back leaves everything as it was', async (t) => {
  const { store, calendar, id, save, send, queued, answers } = invited(t);
  const first = await send();
  assert.partialDeepStrictEqual(first, { to: ['bob@x.test', 'eve@x.test'], update: false, askedAgain: 0, invited: 2 });
  assert.match(queued(first.id), /Planning\r\n.*\r\n\r\nBring tea\.\r\n\r\nThis invitation was sent from/s);
  assert.equal(read(queued(first.id)).attendees.length, 3, 'the list in the invitation is the meeting');
  store.setAttendeeStatus(id, 'bob@x.test', 'ACCEPTED');

  save(id, '09', 'Room 4');
  const corrected = await send();
  assert.deepEqual([corrected.update, corrected.askedAgain, answers()?.[1]], [true, 0, 'ACCEPTED']);
  const before = calendar.event(id);
  save(id, '10');
  const moved = await send();
  assert.equal(read(queued(moved.id)).sequence, 2);
  assert.deepEqual([moved.askedAgain, answers()], [3, Array(3).fill('NEEDS-ACTION')]);

  store.setAttendeeStatus(id, 'eve@x.test', 'DECLINED');
  calendar.forgetInvited(id, moved.undo);
  const after = calendar.event(id);
  assert.deepEqual(
    [after?.invited_sequence, after?.invited_when, after?.asked_sequence],
    [before?.invited_sequence, before?.invited_when, before?.asked_sequence],
  );
  assert.deepEqual(answers(), ['NEEDS-ACTION', 'ACCEPTED', 'DECLINED'], 'what came meanwhile stays');

  // The outbox gives up on an old message after a newer one has gone out, and the person tries it again.
  const newest = await send();
  const { undo, sequence, when, rescheduled } = JSON.parse(
    String(store.sql('SELECT invite FROM outbox WHERE id = ?').pluck().get(corrected.id)),
  ) as OutboxInvite;
  calendar.forgetInvited(id, undo);
  calendar.reassertInvited(id, { sequence, when, rescheduled, answers: undo.answers });
  assert.equal(calendar.event(id)?.invited_sequence, read(queued(newest.id)).sequence);
});

test('answers wait in the mail until they are recorded, but for those to an earlier time and of strangers', async (t) => {
  const { mailbox, calendar, id, save, send, queued, answers } = invited(t);
  const first = read(queued((await send()).id));
  save(id, '10');
  const moved = read(queued((await send()).id));
  const reply = async (
    to: ParsedInvite,
    who: string,
    answer: string,
    hour: number,
    change = (text: string) => text,
  ) => {
    const body = change(inviteReply(to, who, answer));
    const date = `Date: Mon, 01 Jun 2026 ${hour}:00:00 +0000`;
    const key = await keep(mailbox, {
      lines: [`From: ${who}`, `Message-ID: <${hour}@x.test>`, date, 'Content-Type: text/calendar', '', body],
    });
    return calendar.applyReply(await mailbox.invite(1, key));
  };
  const unversioned = (text: string) => text.replace(/SEQUENCE:\d+\r\n/, '');
  const ofOneDate = (text: string) => text.replace('SUMMARY', 'RECURRENCE-ID:20260915T090000Z\r\nSUMMARY');
  const refusals = [
    await reply(first, 'bob@x.test', 'ACCEPTED', 11),
    await reply(moved, 'mallory@x.test', 'ACCEPTED', 12),
    await reply(moved, 'bob@x.test', 'DECLINED', 13, ofOneDate),
  ].map((answer) => 'reason' in answer && answer.reason);
  assert.deepEqual(refusals, ['earlier-time', 'not-a-guest', 'one-date']);
  assert.deepEqual(calendar.repliesWaiting(id).waiting, []);

  assert.partialDeepStrictEqual(await reply(moved, 'eve@x.test', 'ACCEPTED', 14, unversioned), { applied: true });
  await reply(moved, 'BOB@x.test', 'ACCEPTED', 15);
  await reply(moved, 'bob@x.test', 'DECLINED', 16);
  calendar.store.setAttendeeStatus(id, 'bob@x.test', 'NEEDS-ACTION');
  assert.deepEqual(calendar.recordWaitingReplies(id), { recorded: 1, of: 1 });
  assert.deepEqual(answers(), ['NEEDS-ACTION', 'DECLINED', 'ACCEPTED']);
});

test('only the organiser calls a meeting off, and the person their own', async (t) => {
  const { mailbox, calendar, id, send, queued } = invited(t);
  await send();
  const off = await cancelMeeting(calendar, mailbox, { accountId: 1, eventId: id, note: '' });
  assert.deepEqual([off.marked, off.told, calendar.event(id)?.status], [true, 2, 'CANCELLED']);
  await assert.rejects(send(), /has been cancelled, so an invitation to it/);

  const stranger = read(queued(off.id));
  calendar.store.sql("UPDATE events SET status = 'CONFIRMED' WHERE id = ?").run(id);
  assert.partialDeepStrictEqual(calendar.applyCancellation(stranger), { reason: 'other-organiser' });
  calendar.store.sql("UPDATE events SET organiser = 'kim@x.test' WHERE id = ?").run(id);
  await assert.rejects(send(), /organised by somebody else, so inviting/);
  await assert.rejects(cancelMeeting(calendar, mailbox, { accountId: 1, eventId: id, note: '' }), /so calling it off/);
});

test('guests count as told exactly when their message is queued, and hear no other name than the first', async (t) => {
  const { mailbox, store, calendar, input, id, send } = invited(t);
  const full = t.mock.method(store, 'queueSend', () => {
    throw new Error('The disk is full.');
  });
  await assert.rejects(send(), /full/);
  assert.equal(calendar.invitationState(id).told, false);
  full.mock.restore();
  await send();

  const other = store.addAccount('ann.private@home.example');
  const attendees = [{ address: 'bob@x.test', name: null, status: null }];
  const day = { startsWall: '2026-09-22T09:00:00', endsWall: null, attendees };
  const inviteToDate = () => {
    const { id: eventId } = calendar.saveEvent({ ...input, ...day, id: null, takenFrom: id });
    return sendInvitations(calendar, mailbox, { accountId: other, eventId, note: '' });
  };
  assert.equal((await inviteToDate()).accountId, 1, 'the guests know one date by the sender of its series');

  const off = () => cancelMeeting(calendar, mailbox, { accountId: other, eventId: id, note: '' });
  store.sql("UPDATE accounts SET email = 'new@example.org' WHERE id = 1").run();
  await assert.rejects(off(), /not set up here any more.*Nothing has been sent/);
  assert.equal(
    (await inviteToDate()).accountId,
    other,
    'a meeting that nobody was invited to yet can come from anywhere',
  );
  store.sql("UPDATE accounts SET email = 'ann@example.org' WHERE id = 1").run();
  const { id: entry } = await off();
  assert.equal(store.sql('SELECT account_id FROM outbox WHERE id = ?').pluck().get(entry), 1);
});
