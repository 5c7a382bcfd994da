import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inviteReply, parseInvite } from '@veltrane/desktop-core';
import { LivePage } from '../support/page.ts';
import { ANN } from '../support/sample-mail.ts';

const KIM = 'kim@harbour.example';

/** A message as office programs write it: the calendar as the last of its alternatives, in base64. */
const withCalendar = (from: string, subject: string, method: string, calendar: string): string =>
  [
    `From: ${from}`,
    `To: ${ANN}`,
    `Subject: ${subject}`,
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${encodeURIComponent(subject)}@harbour.example>`,
    'MIME-Version: 1.0',
    'Content-Type: multipart/alternative; boundary="_000_part_"',
    '',
    '--_000_part_',
    'Content-Type: text/plain; charset="utf-8"',
    '',
    'See the calendar part.',
    '--_000_part_',
    `Content-Type: text/calendar; charset="utf-8"; method=${method}`,
    'Content-Transfer-Encoding: base64',
    '',
    ...(Buffer.from(calendar)
      .toString('base64')
      .match(/.{1,76}/g) ?? []),
    '--_000_part_--',
    '',
  ].join('\r\n');

const meeting = (method: string, sequence: number): string =>
  `BEGIN:VCALENDAR
METHOD:${method}
PRODID:Office Server
VERSION:2.0
BEGIN:VTIMEZONE
TZID:W. Europe Standard Time
BEGIN:STANDARD
DTSTART:16010101T030000
TZOFFSETFROM:+0200
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=-1SU;BYMONTH=10
END:STANDARD
BEGIN:DAYLIGHT
DTSTART:16010101T020000
TZOFFSETFROM:+0100
TZOFFSETTO:+0200
RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=-1SU;BYMONTH=3
END:DAYLIGHT
END:VTIMEZONE
BEGIN:VEVENT
ORGANIZER;CN="Kim, Lee":MAILTO:${KIM}
ATTENDEE;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE;CN=Ann Larsen:MAILTO:${ANN}
SUMMARY;LANGUAGE=de-DE:Kai besichtigen
DTSTART;TZID=W. Europe Standard Time:20270712T093000
DTEND;TZID=W. Europe Standard Time:20270712T110000
UID:040000008200E00074C5B7101A82E008
SEQUENCE:${sequence}
STATUS:${method === 'CANCEL' ? 'CANCELLED' : 'CONFIRMED'}
BEGIN:VALARM
DESCRIPTION:REMINDER
TRIGGER;RELATED=START:-PT15M
ACTION:DISPLAY
END:VALARM
END:VEVENT
END:VCALENDAR
`.replaceAll('\n', '\r\n');

async function open(live: LivePage, subject: string): Promise<void> {
  await live.getMail();
  await live.read(subject);
  await live.until((_page, wanted) => document.querySelector('.read-subj')?.textContent === wanted, subject);
  await live.until(() => document.querySelector('.invite button'));
}

/** Sends what waits in the outbox, and answers the calendar in the last message that left. */
async function sendNow(live: LivePage) {
  const before = live.smtp.messages.length;
  await live.program.run(({ frame }) => frame.mailbox?.flushOutbox(1, { now: Date.now() + 20_000 }));
  assert.equal(live.smtp.messages.length, before + 1);
  const { raw, to } = live.smtp.messages.at(-1) ?? {};
  const sent = parseInvite(String(raw));
  assert.ok(sent);
  return { ...sent, to };
}

const diary = (live: LivePage) =>
  live.run(async ({ call }) => {
    const found = await call(vtr.occurrences(Date.UTC(2027, 6, 1), Date.UTC(2027, 7, 1)));
    return found.map(({ startsAt, summary, status }) => [new Date(startsAt).toISOString(), summary, status]);
  });

test("another program's invitation is accepted from its card, and its cancellation marks the meeting", async () => {
  await using live = await LivePage.withMail();
  live.imap.deliver('INBOX', withCalendar(KIM, 'Kai besichtigen', 'REQUEST', meeting('REQUEST', 0)));
  await open(live, 'Kai besichtigen');
  await live.click('.invite .button-row button');
  await live.until(() => document.querySelector('.invite')?.textContent.includes('Accept — the reply is in'));
  const at = '2027-07-12T07:30:00.000Z';
  assert.deepEqual(await diary(live), [[at, 'Kai besichtigen', 'CONFIRMED']]);
  const { to, method, uid, attendees } = await sendNow(live);
  assert.deepEqual([to, method, uid], [[KIM], 'REPLY', '040000008200E00074C5B7101A82E008']);
  assert.deepEqual(attendees, [{ address: ANN, name: 'Ann Larsen', status: 'ACCEPTED' }]);

  // Its card is open when a new time and place are accepted.
  await live.run(
    ({ VtrCalendar }, from) => VtrCalendar.openEvent({ eventId: 1, startsAt: from, endsAt: from }),
    Date.parse(at),
  );
  const moved = meeting('REQUEST', 1).replaceAll('20270712', '20270713').replace('UID:', 'LOCATION:Pier 4\r\nUID:');
  live.imap.deliver('INBOX', withCalendar(KIM, 'Kai, neuer Tag', 'REQUEST', moved));
  await open(live, 'Kai, neuer Tag');
  await live.click('.invite .button-row button');
  await live.until(() => document.querySelector('.invite')?.textContent.includes('Accept — the reply is in'));
  await live.run(({ $ }) => Object.assign($('ev-notes'), { value: 'Bring tea.' }));
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-editor').hidden);
  const { starts_wall, location, description } = (await live.run(({ call }) => call(vtr.event(1)))) ?? {};
  assert.deepEqual([starts_wall, location, description], ['2027-07-13T09:30:00', 'Pier 4', 'Bring tea.']);

  live.imap.deliver('INBOX', withCalendar(KIM, 'Abgesagt: Kai', 'CANCEL', meeting('CANCEL', 2)));
  await open(live, 'Abgesagt: Kai');
  await live.until(() => document.querySelector('.invite-off button'));
  await live.click('.invite-off button');
  await live.until(() => document.querySelector('.invite')?.textContent.includes('Marked as cancelled'));
  assert.deepEqual(await diary(live), [['2027-07-13T07:30:00.000Z', 'Kai besichtigen', 'CANCELLED']]);
});

test("the guests' answers arrive by mail and stand in the meeting after one press", async () => {
  await using live = await LivePage.withMail();
  const guests = ['Tomas <tomas@harbour.example>', KIM];
  const id = await live.run(
    async ({ call, VtrCalendar }, attendees) => {
      await VtrCalendar.showView('calendar');
      const event = {
        id: null,
        calendarId: 1,
        summary: 'Planning',
        location: '',
        description: '',
        tzid: 'Europe/London',
      };
      const times = { startsWall: '2027-07-12T09:00:00', endsWall: null, allDay: false, rrule: null };
      const saved = await call(vtr.saveEvent({ ...event, ...times, attendees }));
      await call(vtr.sendInvitations(1, saved.id));
      return saved.id;
    },
    guests.map((address) => ({ address, name: null, status: null })),
  );
  const invitation = await sendNow(live);
  for (const [index, { address }] of invitation.attendees.entries()) {
    const answer = inviteReply(invitation, address, index === 0 ? 'DECLINED' : 'ACCEPTED');
    live.imap.deliver('INBOX', withCalendar(address, `Re: Planning, ${address}`, 'REPLY', answer));
  }
  await live.getMail();
  const startsAt = Date.UTC(2027, 6, 12, 8);
  const openIt = () =>
    live.run(
      ({ VtrCalendar }, eventId, from) => VtrCalendar.openEvent({ eventId, startsAt: from, endsAt: from }),
      id,
      startsAt,
    );
  await openIt();
  await live.until(({ $ }) => $('ev-unrecorded').textContent?.includes('harbour.example have answered'));
  await live.click('#ev-record-replies');
  await live.until(({ $ }) => $('event-error').textContent === '2 answers recorded.');
  assert.equal(await live.run(({ $ }) => $('ev-answers').textContent), `Tomasnot coming${KIM}coming`);

  // Who is taken off the list still has the meeting, and is told when it is off.
  await live.run(({ $ }) => Object.assign($('ev-guests'), { value: '' }));
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-error').textContent?.includes('taken off this meeting'));
  await live.click('#ev-cancel-meeting');
  await live.click('#ev-cancel-meeting');
  await live.until(({ $ }) => $('event-error').textContent?.startsWith('Queued for 2 guests.'));
  const { method, to } = await sendNow(live);
  assert.deepEqual([method, to], ['CANCEL', ['tomas@harbour.example', KIM]]);
});
