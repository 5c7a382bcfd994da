import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseInvite } from '@veltrane/desktop-core';
import { LivePage } from '../support/page.ts';
import { ANN } from '../support/sample-mail.ts';

const KIM = 'kim@harbour.example';
const BOB = 'bob@harbour.example';

/** Sends what waits in every outbox of one computer to the other, and answers what left. */
async function post(from: LivePage, to: LivePage) {
  const sent = from.smtp.messages.length;
  for (const id of [1, 2]) {
    await from.program.run(({ frame }, each) => frame.mailbox?.flushOutbox(each, { now: Date.now() + 20_000 }), id);
  }
  const messages = from.smtp.messages.slice(sent);
  for (const { raw } of messages) to.imap.deliver('INBOX', raw);
  await to.getAllMail();
  return messages.map(({ raw, to: guests }) => [parseInvite(String(raw))?.organiser.address, ...guests]);
}

/** What the newest calendar message says, done as its card does it. */
const act = (live: LivePage, deed: 'answerInvite' | 'applyReply' | 'applyCancellation') =>
  live.program
    .run(({ frame }) =>
      frame.mailbox?.store
        .sql(
          `SELECT folder, uidvalidity, uid FROM messages
            WHERE account_id = 1 AND folder = 'INBOX' AND calendar_uid IS NOT NULL ORDER BY uid DESC`,
        )
        .get(),
    )
    .then((message) =>
      live.run(
        async (_page, what, ref) => {
          const answer = await vtr[what](1, ref as never, 'ACCEPTED');
          if (!answer.ok) throw new Error(answer.message);
        },
        deed,
        message,
      ),
    );

const diary = (live: LivePage) =>
  live.run(async ({ call }) => {
    const found = await call(vtr.occurrences(Date.UTC(2027, 3, 1), Date.UTC(2027, 4, 1)));
    return found.map(({ startsAt, summary, status }) => `${new Date(startsAt).toISOString()} ${summary} ${status}`);
  });

test('two diaries agree on a meeting that moves, loses a guest and is called off, whichever mailbox is in hand', async () => {
  await using ann = await LivePage.withMail();
  await using kim = await LivePage.open();
  await ann.addMailbox('ann.private@home.example');
  await kim.addMailbox(KIM);
  await kim.addMailbox('kim.private@home.example');
  for (const live of [ann, kim]) await live.reload();
  const times = (hour: number) => ({
    startsWall: `2027-04-07T${hour}:00:00`,
    endsWall: `2027-04-07T${hour + 1}:00:00`,
  });
  const save = (id: number | null, guests: string[], hour: number) =>
    ann.run(
      async ({ call }, event, attendees) => {
        const about = { calendarId: 1, summary: 'Planning', location: '', description: '', tzid: 'UTC' };
        return (await call(vtr.saveEvent({ ...about, ...event, allDay: false, rrule: null, attendees }))).id;
      },
      { id, ...times(hour) },
      guests.map((address) => ({ address, name: null, status: null })),
    );
  /** Opens the card, presses one of its buttons twice, and answers what that button was called. */
  const tell = async (button: 'ev-invite' | 'ev-cancel-meeting', eventId: number) => {
    const at = { eventId, startsAt: Date.UTC(2027, 3, 7, 9), endsAt: Date.UTC(2027, 3, 7, 10) };
    await ann.run(({ VtrCalendar }, date) => VtrCalendar.openEvent(date), at);
    const words = () => ann.run(({ $ }, id) => $(id).textContent?.trim(), button);
    const before = await words();
    for (let press = 0; press < 2; press++) await ann.click(`#${button}`);
    await ann.until(({ $ }) => /queued/i.test($('event-error').textContent ?? ''));
    if (button === 'ev-invite') {
      await ann.until(({ $ }) => $('ev-invite').textContent?.trim() === 'Send invitations');
    }
    await ann.click('#event-close');
    return before;
  };

  await ann.run(({ VtrCalendar }) => VtrCalendar.showView('calendar'));
  await ann.run(({ neighbours }) => neighbours.mail?.takeInHand(1));
  const id = await save(null, [KIM, BOB], 10);
  assert.equal(await tell('ev-invite', id), 'Send invitations');
  assert.deepEqual(await post(ann, kim), [[ANN, KIM, BOB]]);
  await act(kim, 'answerInvite');
  assert.deepEqual(await diary(kim), ['2027-04-07T10:00:00.000Z Planning CONFIRMED']);
  assert.deepEqual(await post(kim, ann), [[ANN, ANN]]);
  await act(ann, 'applyReply');

  await ann.run(({ neighbours }) => neighbours.mail?.takeInHand(2));
  await ann.run(({ call }, eventId, target) => call(vtr.moveEvent(eventId, target)).then(() => {}), id, {
    ...times(14),
    zone: 'UTC',
  });
  assert.equal(await tell('ev-invite', id), 'Tell guests it changed');
  assert.deepEqual(await post(ann, kim), [[ANN, KIM, BOB]]);
  await act(kim, 'answerInvite');
  assert.deepEqual(await diary(kim), ['2027-04-07T14:00:00.000Z Planning CONFIRMED']);

  await save(id, [KIM], 14);
  await tell('ev-invite', id);
  assert.deepEqual(await post(ann, kim), [[ANN, KIM]]);
  await act(kim, 'answerInvite');

  await tell('ev-cancel-meeting', id);
  assert.deepEqual(await post(ann, kim), [[ANN, KIM, BOB]], 'who was taken off still has the meeting');
  await act(kim, 'applyCancellation');
  assert.deepEqual(await diary(kim), ['2027-04-07T14:00:00.000Z Planning CANCELLED']);
  assert.deepEqual(await diary(ann), await diary(kim));
});
