import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseMessage } from './message-text.ts';

/** Lines as bytes: each character below U+0100 is one. */
function message(...lines: string[]): Buffer {
  return Buffer.from(lines.join('\r\n'), 'latin1');
}

test('a message gives its people, dates and references, and null for what it lacks', async () => {
  const full = await parseMessage(
    message(
      'From: =?utf-8?Q?Eva_L=C3=B6v?= <eva@xn--bcher-kva.example>',
      'To: Team: "Lind, Bo" <bo@b.example>, c@c.example;',
      'Date: Mon, 1 Jan 2024 10:00:00 +0100 (CET)',
      'Subject: =?iso-8859-1?Q?Gr=FC=DFe?=',
      'References: <1@a>',
      ' <2@a>',
      'List-Unsubscribe: <https://a.example/1>,',
      ' <mailto:x@a.example>',
      'Content-Type: Text/Plain; charset=utf-8',
      '',
      'Hi',
    ),
  );
  assert.deepEqual(full.from, { name: 'Eva Löv', address: 'eva@xn--bcher-kva.example' });
  assert.deepEqual(
    full.to.map((each) => each.address),
    ['bo@b.example', 'c@c.example'],
  );
  assert.deepEqual([full.date, full.subject, full.text], [Date.UTC(2024, 0, 1, 9), 'Grüße', 'Hi']);
  assert.deepEqual([full.references, full.contentType], [['<1@a>', '<2@a>'], 'text/plain']);
  assert.equal(full.headers.get('list-unsubscribe'), '<https://a.example/1>,\r\n <mailto:x@a.example>');

  const bare = await parseMessage(message('Date: yesterday', '', ''));
  assert.deepEqual(
    [bare.from, bare.date, bare.subject, bare.messageId, bare.html, bare.text, bare.attachments],
    [null, null, null, null, null, '', []],
  );
});

test('every part that is not the message itself is an attachment, an invitation among the alternatives too', async () => {
  const { text, attachments } = await parseMessage(
    message(
      'Content-Type: multipart/mixed; boundary=m',
      '',
      '--m',
      'Content-Type: multipart/alternative; boundary=a',
      '',
      '--a',
      'Content-Type: text/plain',
      '',
      'Hi',
      '--a',
      'Content-Type: text/calendar; method=REQUEST',
      '',
      'BEGIN:VCALENDAR',
      '--a--',
      '--m',
      'Content-Type: image/png',
      'Content-ID: <logo@a>',
      'Content-Disposition: inline; filename="../a.png"',
      'Content-Transfer-Encoding: base64',
      '',
      'iVBO',
      '--m--',
    ),
  );
  assert.equal(text, 'Hi');
  assert.deepEqual(attachments, [
    {
      index: 0,
      filename: null,
      contentType: 'text/calendar',
      size: 15,
      cid: null,
      disposition: null,
      related: false,
      content: Buffer.from('BEGIN:VCALENDAR'),
    },
    {
      index: 1,
      filename: '../a.png',
      contentType: 'image/png',
      size: 3,
      cid: 'logo@a',
      disposition: 'inline',
      related: false,
      content: Buffer.from('iVBO', 'base64'),
    },
  ]);
});

test('an embedded message stays whole, and an empty one does not keep the parser waiting', {
  timeout: 5000,
}, async () => {
  const type = 'Content-Type: message/rfc822';
  for (const inner of ['', 'Subject: a\r\n\r\nb']) {
    const { attachments } = await parseMessage(message(type, 'Content-Disposition: inline', '', inner));
    assert.deepEqual(
      attachments.map(({ content }) => content.toString()),
      [inner],
    );
  }
  const cutOff = await parseMessage(message(type, 'Content-Disposition: inline', ''));
  assert.equal(cutOff.attachments.length, 1);
});

test('text and HTML each hold every word, also when parts of both kinds follow each other', async () => {
  const { text, html } = await parseMessage(
    message(
      'Content-Type: multipart/mixed; boundary=m',
      '',
      '--m',
      'Content-Type: text/html',
      '',
      '<style>p{}</style><p>Hello</p>',
      '--m',
      'Content-Type: text/plain',
      '',
      'Leave this list: <x@a.example>',
      '--m--',
    ),
  );
  assert.equal(text, 'Hello\n\nLeave this list: <x@a.example>');
  assert.match(html ?? '', /<p>Hello<\/p>.*Leave this list: &#60;x@a.example&#62;/s);
});

test('mail with a missing or wrong charset is readable, and its attachments stay as they are', async () => {
  const russian = '\xc4\xee\xe1\xf0\xfb\xe9 \xe4\xe5\xed\xfc';
  const cases: [type: string, body: string, text: string][] = [
    ['text/plain', russian, 'Добрый день'],
    ['text/plain; charset=utf-8', russian, 'Добрый день'],
    ['text/plain; charset="us-ascii"', 'Gr\xfc\xdfe', 'Grüße'],
    ['text/plain; charset=iso-8859-1', 'Gr\xc3\xbc\xc3\x9fe', 'Grüße'],
    ['text/html', '<meta charset=windows-1253><p>\xe1\xe2\xe3\xe4', 'αβγδ'],
    ['text/plain; charset=windows-1251', russian, 'Добрый день'],
    ['text/plain', 'Gr\xfc\xdfe\r\nContent-Type: a; charset=utf-8', 'Grüße\nContent-Type: a; charset=utf-8'],
  ];
  for (const [type, body, text] of cases) {
    assert.equal((await parseMessage(message(`Content-Type: ${type}`, '', body))).text, text, type);
  }

  const { subject, from, attachments } = await parseMessage(
    message(
      `Subject: ${russian}`,
      `From: ${russian} <eva@a.example>`,
      'Content-Type: multipart/mixed; boundary=m',
      '',
      '--m',
      `Content-Type: message/rfc822; name="${russian}.eml"`,
      'Content-Disposition: attachment',
      '',
      'Content-Type: text/plain; charset=utf-8',
      '',
      russian,
      '--m--',
    ),
  );
  assert.deepEqual([subject, from?.name, attachments[0]?.filename], ['Добрый день', 'Добрый день', 'Добрый день.eml']);
  assert.deepEqual(attachments[0]?.content, message('Content-Type: text/plain; charset=utf-8', '', russian));
});
