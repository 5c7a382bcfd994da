/*
 * Builds whole messages and checks both the raw bytes and what a mail parser reads back from them.
 * The raw checks cover what a parser would hide, such as line ends, transfer encodings and traces
 * of blind recipients; the parsed ones show that words, names and attachments survive the round
 * trip.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inviteRequest } from '@veltrane/desktop-core';
import { simpleParser } from 'mailparser';
import { build } from './compose.ts';

const FROM = 'Ann <ann@example.org>';

test('a message arrives as it was written, and a blind recipient stands nowhere in it', async () => {
  // Bytes that are changed on their way unless the composer guards them.
  const awkward = Buffer.from('From me\r.\n\0\xff\r\n--', 'latin1');
  // An .eml name maps to a message type, which attachmentPart replaces by a general one so that
  // base64 can be used. The last name needs both an encoding for its accent and care with its
  // quotes and comma.
  const names = ['notes.txt', 'forwarded.eml', 'backup.gzip', 'Übersicht, "final".pdf'];
  // Each line is a hazard in transit: a lone dot, spaces at both ends, a line starting with
  // "from", and one of over 1500 characters, beyond the 998 that SMTP allows.
  const text = `Dear Zoë,\n.\n  indented  \nfrom here on the line is long: ${'word '.repeat(300)}\n-- \nAnn`;
  const { raw, to, messageId } = await build({
    from: FROM,
    to: ['"Bee, Bob" <bob@example.org>', 'cat@example.org'],
    cc: ['dan@example.org'],
    bcc: ['secret@example.org'],
    subject: 'Plans – für heute',
    text,
    html: '<p>Something <b>else</b></p>',
    inReplyTo: '<b@example.org>',
    references: '<a@example.org> <b@example.org>',
    headers: { 'Auto-Submitted': 'auto-replied' },
    attachments: names.map((filename) => ({ filename, content: awkward })),
  });

  // Reading as latin1 gives one character for each byte, so the patterns see exactly what is sent.
  assert.doesNotMatch(raw.toString('latin1'), /secret|^bcc:/im);
  // The three alternatives find a CR without its LF, an LF without its CR, and a message that does
  // not end in a line end.
  assert.doesNotMatch(raw.toString('latin1'), /\r(?!\n)|(?<!\r)\n|[^\n]$/, 'a server changes such line ends');
  assert.deepEqual(to, ['"Bee, Bob" <bob@example.org>', 'cat@example.org']);
  const read = await simpleParser(raw);
  assert.equal(read.messageId, messageId);
  assert.equal(read.subject, 'Plans – für heute');
  assert.equal([read.to].flat()[0]?.text, '"Bee, Bob" <bob@example.org>, cat@example.org');
  assert.equal(read.text?.trimEnd(), text);
  assert.match(String(read.html), /<p>Something <b>else<\/b><\/p>/);
  assert.deepEqual([read.inReplyTo, read.references], ['<b@example.org>', ['<a@example.org>', '<b@example.org>']]);
  assert.equal(read.headers.get('auto-submitted'), 'auto-replied');
  assert.deepEqual(
    read.attachments.map((attachment) => [attachment.filename, attachment.content]),
    names.map((name) => [name, awkward]),
  );
});

test('a calendar part stays readable, with accents and long lines, also beside an attachment', async () => {
  // The accents make ReadablePart answer 8bit; with ASCII alone it would answer 7bit and the marks
  // below would be missing.
  const summary = `Café über Österreich ${'und noch ein Wort '.repeat(20)}`;
  const content = inviteRequest(
    {
      uid: 'lunch@example.org',
      sequence: 2,
      summary,
      location: '',
      description: '',
      startsWall: '2026-08-12T14:00:00',
      endsWall: '2026-08-12T15:00:00',
      tzid: 'Europe/London',
      allDay: false,
      rrule: null,
      exdates: [],
      reminderMinutes: null,
      organiser: { address: 'ann@example.org' },
      attendees: [{ address: `${'long'.repeat(14)}@example.org`, status: 'NEEDS-ACTION' }],
    },
    { method: 'REQUEST' },
  );
  const attachments = [{ filename: 'map.png', content: Buffer.from('map') }];
  const { raw } = await build({ from: FROM, to: 'bob@example.org', calendar: { content }, attachments });

  const message = raw.toString();
  assert.ok(message.includes(content), 'the text stands in the message as it was written');
  // No method was passed with the calendar, so REQUEST here is the composer's own default.
  assert.match(
    message,
    /Content-Type: text\/calendar; charset=utf-8; method=REQUEST\r\nContent-Transfer-Encoding: 8bit/,
  );
  // The three are the calendar part, the multipart/alternative around it and the multipart/mixed
  // that the attachment calls for. The attachment itself is base64.
  const marked = message.match(/^Content-Transfer-Encoding: 8bit\r$/gm);
  assert.equal(marked?.length, 3, 'both wholes around the part are marked like it');
});

test('a message without words still has a text part and an id of its own', async () => {
  const [one, other] = await Promise.all([1, 2].map(() => build({ from: FROM, to: 'bob@example.org' })));
  assert.notEqual(one?.messageId, other?.messageId);
  // This is the shape of a random UUID: the third group starts with the version, 4, and the fourth
  // with 8, 9, a or b.
  assert.match(one?.messageId ?? '', /^<[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}@[a-z.]+>$/);
  // A single part is not wrapped, so the empty text part is the message itself.
  assert.match(one?.raw.toString() ?? '', /^Content-Type: text\/plain; charset=utf-8\r$/m);
  // The epoch is still written, because a Date object is truthy even when its time is 0.
  const given = await build({ from: FROM, to: '', messageId: '<mine@example.org>', date: new Date(0) });
  assert.match(
    given.raw.toString(),
    /^Message-ID: <mine@example.org>\r\n(?:.*\r\n)*Date: Thu, 01 Jan 1970 00:00:00 \+0000\r$/m,
  );
  // An empty address is filtered out rather than returned as a recipient.
  assert.deepEqual(given.to, []);
});
