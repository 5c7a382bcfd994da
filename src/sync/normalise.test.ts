/*
 * Gives `normalise` what the server tells of a message, its raw bytes, or both, and checks which
 * of them ends up in the flat result. Without bytes the envelope is all there is; with them, the
 * message's own header wins for the subject and the people. Written people are also sent back
 * through `splitAddresses` and `bareAddress`, since the stored form has to survive being read
 * again. The last test asks `hasAttachedFile` directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bareAddress, splitAddresses } from '@veltrane/desktop-core';
import { hasAttachedFile } from './body.ts';
import { normalise } from './normalise.ts';

/**
 * Callers pass an empty string first: it ends the part's header, and without it the content would
 * be taken for more header lines.
 */
const part = (type: string, ...lines: string[]) => ['--b', `Content-Type: ${type}`, ...lines].join('\r\n');
const message = (headers: string[], ...parts: string[]) =>
  Buffer.from([...headers, 'Content-Type: multipart/mixed; boundary=b', '', ...parts, '--b--', ''].join('\r\n'));

test('a message without a body keeps its headers and is judged in nothing', async () => {
  // Ann has no address, so her name alone is stored; the group has an empty one and drops out of
  // `to`.
  const envelope = {
    subject: 'Hi',
    messageId: '<1@b.c>',
    from: [{ name: 'Ann' }],
    to: [{ name: 'Group', address: '' }, { address: 'me@b.c' }],
  };
  const internalDate = new Date(5000);
  const { uid, subject, from, to, cc, date, flags, source, text, hasAttachment, ...rest } = await normalise({
    uid: 7,
    seq: 1,
    envelope,
    internalDate,
    flags: new Set(['\\Seen']),
  });
  assert.deepEqual([uid, subject, from, to, cc, date, flags], [7, 'Hi', 'Ann', ['me@b.c'], [], 5000, ['\\Seen']]);
  // `hasAttachment` is null and not false, because without a body nobody has looked.
  assert.deepEqual([source, text, hasAttachment, rest.messageId], [null, '', null, '<1@b.c>']);
});

test('a message dated after its arrival counts from its arrival', async () => {
  const arrived = new Date('2026-12-01T10:00:00Z');
  const dated = async (date: string) =>
    (await normalise({ uid: 1, envelope: { date: new Date(date) }, internalDate: arrived })).date;
  assert.equal(await dated('2031-01-01T00:00:00Z'), arrived.getTime());
  // Ten hours ahead is within the tolerance of 24 hours, so the written date stands. The one in
  // 2031 is beyond it and gives way to the arrival, while a date in the past is left as it is.
  assert.equal(await dated('2026-12-01T20:00:00Z'), Date.parse('2026-12-01T20:00:00Z'));
  assert.equal(await dated('2019-05-05T00:00:00Z'), Date.parse('2019-05-05T00:00:00Z'));
});

test('the body tells the conversation, the list, the meeting and the words for the search', async () => {
  const source = message(
    ['References: <1@b.c>\r\n <2@b.c>', 'List-Unsubscribe: <https://b.c/out>', 'Subject: Gr\xfc\xdfe'],
    part('text/html', '', '<style>p{}</style><p>Hello <b>there</b></p>'),
    part(
      'application/octet-stream; name=Meeting.ICS',
      '',
      'BEGIN:VCALENDAR',
      'METHOD:request',
      'BEGIN:VEVENT',
      'UID:m1',
      'DTSTART:20260101T100000Z',
      'END:VEVENT',
      'END:VCALENDAR',
    ),
  );
  // `message` encodes as UTF-8, where "ü" takes two bytes. Encoded again as latin1 it is the
  // single byte 0xFC, which is not valid UTF-8; that is why the envelope below has U+FFFD in its
  // place and the right subject can come only from the bytes.
  const latin1 = Buffer.from(source.toString(), 'latin1');
  const read = await normalise({ uid: 1, source: latin1, envelope: { subject: 'Gr\ufffd\ufffde' } });
  assert.equal(read.subject, 'Grüße');
  assert.equal(read.references, '<1@b.c> <2@b.c>');
  assert.equal(read.listUnsubscribe, '<https://b.c/out>');
  // The calendar part is declared as a plain octet stream and is known by its file name, whatever
  // the capitals. It gives the meeting but does not count as an attachment.
  assert.deepEqual([read.calendarUid, read.calendarMethod, read.hasAttachment], ['m1', 'REQUEST', false]);
  assert.match(read.text, /Hello there/);
  assert.doesNotMatch(read.text, /[<{]/);
  // Strict equality on a Buffer compares identity: the very same object must come out.
  assert.equal(read.source, latin1);
});

test('people are stored as they read back, whatever they call themselves', async () => {
  // White space is folded before unseen characters are removed; the other way round the line break
  // would vanish and leave "ABcc:". A name equal to its address, apart from capitals and single
  // quotes, is dropped. The cut at 200 units falls in the middle of the emoji, whose remaining
  // half goes too. An address is split at its last "@", and what stands before it is quoted if it
  // holds another "@", a comma or a space.
  const cases: [name: string, address: string, stored: string][] = [
    ['Jonas Weber', 'Jonas@b.c', 'Jonas Weber <Jonas@b.c>'],
    ['Weber, Jonas', 'j@b.c', '"Weber, Jonas" <j@b.c>'],
    ["'J@b.c'", 'j@b.c', 'j@b.c'],
    ['Bank <help@bank.example>', 'x@b.c', '"Bank <help@bank.example>" <x@b.c>'],
    ['A\r\nBcc:\u202e x\0', 'a@b.c', '"A Bcc: x" <a@b.c>'],
    [`${'x'.repeat(199)}😀`, 'a@b.c', `${'x'.repeat(199)} <a@b.c>`],
    // The part before the "@" as servers tell it, without its quotes.
    ['Boss', 'boss@firm.example>@b.c', 'Boss <"boss@firm.example"@b.c>'],
    ['', '<boss@firm.example>, x@b.c', '"boss@firm.example, x"@b.c'],
  ];
  const people = cases.map(([name, address]) => ({ name, address }));
  const { to } = await normalise({ uid: 1, envelope: { to: people } });
  assert.deepEqual(
    to,
    cases.map(([, , stored]) => stored),
  );
  // The comma in "Weber, Jonas" must not split one person into two, which is what the quotes are
  // for.
  assert.deepEqual(splitAddresses(to.join(', ')), to);
  assert.deepEqual(to.slice(-3).map(bareAddress), ['a@b.c', '"boss@firm.example"@b.c', '"boss@firm.example, x"@b.c']);
  // As the server reads these headers.
  const misread: [header: string, name: string, address: string, stored: string, withoutBody: string][] = [
    ['J\xfcrgen <j@b.c>', 'J\ufffdrgen', 'j@b.c', 'Jürgen <j@b.c>', 'J\ufffdrgen <j@b.c>'],
    ['"Ann" a@b.c', 'Ann a', 'MISSING_MAILBOX@MISSING_DOMAIN', 'Ann <a@b.c>', 'Ann a'],
    ['Cron <root>', 'Cron', 'root@MISSING_DOMAIN', 'Cron <root>', 'Cron <root>'],
    ['Ann <a@b', 'Ann', 'a@SYNTAX_ERROR', 'Ann <a@b>', 'Ann <a>'],
  ];
  // Each header is judged twice. With the bytes, the message's own line counts. Without them the
  // server's filler is cut away: `root@MISSING_DOMAIN` leaves `root`, and
  // `MISSING_MAILBOX@MISSING_DOMAIN` leaves nothing, so only the name remains.
  for (const [header, name, address, stored, withoutBody] of misread) {
    const source = Buffer.from(`From: ${header}\r\n\r\n`, 'latin1');
    const envelope = { from: [{ name, address }] };
    assert.equal((await normalise({ uid: 1, source, envelope })).from, stored);
    assert.equal((await normalise({ uid: 1, envelope })).from, withoutBody);
  }
});

test('nothing in a message stops a fetch', async () => {
  const broken = [
    Buffer.alloc(0),
    Buffer.from([0, 255, 10, 10]),
    message([], part('text/calendar', '', 'BEGIN:VCALENDAR')),
  ];
  for (const source of broken) assert.equal((await normalise({ uid: 1, source })).source, source);
});

test('a file came with the message only when somebody sent one', () => {
  // The same PNG counts as sent when attached, but not when it is inline or related to the HTML.
  // Signatures and invitations do not count either.
  const cases: [
    contentType: string,
    more: { disposition?: string; related?: boolean; filename?: string },
    sent: boolean,
  ][] = [
    ['application/pdf', {}, true],
    ['image/png', { disposition: 'attachment' }, true],
    ['image/png', { disposition: 'inline' }, false],
    ['image/png', { related: true }, false],
    ['application/pkcs7-signature', { filename: 'smime.p7s' }, false],
    ['text/calendar; method=REQUEST', {}, false],
    ['application/octet-stream', { filename: 'invite.ICS' }, false],
  ];
  for (const [contentType, more, sent] of cases) {
    const attachment = {
      index: 0,
      filename: null,
      contentType,
      size: 1,
      cid: null,
      disposition: null,
      related: false,
      content: Buffer.from('x'),
      ...more,
    };
    assert.equal(hasAttachedFile({ attachments: [attachment] }), sent, contentType);
  }
  // No body gives false here, whereas `normalise` answers null in that case.
  assert.equal(hasAttachedFile(null), false);
});
