/*
 * Builds raw messages line by line, parses them and compares the fields, texts and attachments
 * that come out. Most cases go through one helper that turns strings into bytes, so a test can
 * write bytes that fit no declared charset. The tests cover headers, the split between letter and
 * files, joined HTML, signed letters and charsets. Two of them also use the sanitiser or build
 * binary envelopes by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseMessage } from './message-text.ts';
import { sanitiseHtml } from './sanitise.ts';

/** Lines as bytes: each character below U+0100 is one. */
function message(...lines: string[]): Buffer {
  // No line end follows the last line, so a message that stops after its headers needs two empty
  // strings at the end: one ends the last header, the other makes the blank line. A character
  // above U+00FF would lose its high bits here, so other scripts must be written as their bytes.
  return Buffer.from(lines.join('\r\n'), 'latin1');
}

// The group "Team" is flattened into its two members, and 10:00 at +0100 is expected as 9:00 UTC.
// The unsubscribe header keeps its fold, because the header map holds what came and does not
// unfold it.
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

  // A date that cannot be parsed gives null, not NaN. The text is an empty string rather than
  // null, since a message without HTML counts as having its own text.
  const bare = await parseMessage(message('Date: yesterday', '', ''));
  assert.deepEqual(
    [bare.from, bare.date, bare.subject, bare.messageId, bare.html, bare.text, bare.attachments],
    [null, null, null, null, null, '', []],
  );
});

// The calendar part is neither a letter type nor one of the versions that may be dropped, so it is
// listed although it stands among alternatives.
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
  // The index counts files only, not the multiparts or the letter. Sizes are those of the decoded
  // content: four base64 characters give 3 bytes, and the line end before a boundary is not
  // counted in the 15. The image has a content id but stands in no multipart/related, so it is not
  // related. Its name keeps the "../" as written.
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

// The parser waits for the splitter's end event, so the time limit turns a wait without end into a
// failure. Inline disposition does not make an embedded message part of the letter, as its type is
// not a letter type.
test('an embedded message stays whole, and an empty one does not keep the parser waiting', {
  timeout: 60_000,
}, async () => {
  const type = 'Content-Type: message/rfc822';
  for (const inner of ['', 'Subject: a\r\n\r\nb']) {
    const { attachments } = await parseMessage(message(type, 'Content-Disposition: inline', '', inner));
    assert.deepEqual(
      attachments.map(({ content }) => content.toString()),
      [inner],
    );
  }
  // One empty string fewer than above: the input ends after the last header, with no blank line,
  // and must still give an attachment.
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
  // Neither part has a twin of the other kind, so the plain one is turned into markup and the text
  // is taken from the joined HTML. Unless its angle brackets were escaped, the address would be
  // read as a tag and its words lost.
  assert.equal(text, 'Hello\n\nLeave this list: <x@a.example>');
  assert.match(html ?? '', /<p>Hello<\/p>.*Leave this list: &#60;x@a.example&#62;/s);
});

test('what one part leaves open swallows no later one', async () => {
  // Each ending leaves something open, such as a comment, a style, an attribute or a hidden
  // element, that would take in the second part if the two were simply strung together.
  const unclosed = ['<!-- ', '<style>p{', '<div style="display:none">', '<a title="', '<plaintext>', '<select>'];
  for (const end of unclosed) {
    const part = (html: string) => ['--m', 'Content-Type: text/html', '', html];
    const parts = [...part(`<p>First</p>${end}`), ...part('<p>Second</p>')];
    const { text, html } = await parseMessage(
      message('Content-Type: multipart/mixed; boundary=m', '', ...parts, '--m--'),
    );
    assert.equal(text, 'First\n\nSecond', end);
    assert.match(JSON.stringify(sanitiseHtml(html ?? '').nodes), /Second/);
  }
});

test('a text with a name is a file, unless it is the letter or one version of it', async () => {
  // The body of each part is its own type, so the text that comes back tells which parts were read
  // as the letter. A value for X-More that starts with a line end closes that header and adds
  // another one.
  const part = (type: string, more = '') => ['--m', `Content-Type: ${type}`, `X-More: ${more}`, '', type];
  const inline = '\r\nContent-Disposition: inline; filename=notes.txt';
  // In the first row the unnamed text has already marked the whole message as written, so the
  // named one is a file. In the third the named text comes first and joins the letter. Directly
  // under an alternative each part is a version of its own, so names do not matter there. The last
  // row drops the AMP version: it is neither text nor file.
  const cases: [kind: string, parts: string[][], text: string, files: (string | null)[]][] = [
    ['mixed', [part('text/plain'), part('text/plain', inline)], 'text/plain', ['notes.txt']],
    ['mixed', [part('text/html'), part('text/html; name=page.html')], 'text/html', ['page.html']],
    ['mixed', [part('text/plain', inline), part('text/plain')], 'text/plain\ntext/plain', []],
    ['alternative', [part('text/plain; name=a.txt'), part('text/html; name=a.html')], 'text/plain; name=a.txt', []],
    ['alternative', [part('text/plain'), part('text/x-amp-html'), part('text/html')], 'text/plain', []],
  ];
  for (const [kind, parts, text, files] of cases) {
    const read = await parseMessage(
      message(`Content-Type: multipart/${kind}; boundary=m`, '', ...parts.flat(), '--m--'),
    );
    assert.deepEqual([read.text, read.attachments.map(({ filename }) => filename)], [text, files]);
  }
});

test('a letter inside its own signature is read like any other', async () => {
  // Writes a tag, a length and the content. The byte 0x82 announces two length bytes, high one
  // first, so 300 bytes are written as 1 and 44. Content above 65,535 bytes would not fit.
  const value = (tag: number, ...content: (string | Buffer)[]): Buffer => {
    const bytes = Buffer.concat(content.map((each) => Buffer.from(each)));
    return Buffer.concat([Buffer.from([tag, 0x82, bytes.length >> 8, bytes.length & 255]), bytes]);
  };
  const type = (last: number) => value(6, Buffer.from([0x2a, 0x86, 0x48, 0x86, 0xf7, 0x0d, 1, 7, last]));
  const letter = message('Content-Type: text/html', '', '<p>Signed</p>');
  const content = value(0x30, type(1), value(0xa0, value(4, letter)));
  // Both rows wrap the same letter and differ in one byte of the outer type. Only kind 2 is opened
  // as a signature; with kind 3 no letter is found and the text stays empty.
  for (const [kind, text] of [
    [2, 'Signed'],
    [3, ''],
  ] as const) {
    const envelope = value(0x30, type(kind), value(0xa0, value(0x30, value(2, '1'), value(0x31), content)));
    const headers = ['Content-Type: application/pkcs7-mime; name=smime.p7m', 'Content-Transfer-Encoding: base64'];
    assert.equal((await parseMessage(message(...headers, '', envelope.toString('base64')))).text, text);
  }
});

test('mail with a missing or wrong charset is readable, and its attachments stay as they are', async () => {
  // The expected Russian words in windows-1251, one byte for each letter.
  const russian = '\xc4\xee\xe1\xf0\xfb\xe9 \xe4\xe5\xed\xfc';
  // A declared charset gives way when the bytes contradict it: invalid UTF-8 is read as something
  // else, and valid UTF-8 under a Latin label is read as UTF-8. A charset named in the body of a
  // plain text counts for nothing, and a replacement character that the sender really sent is
  // kept.
  const cases: [type: string, body: string, text: string][] = [
    ['text/plain', russian, 'Добрый день'],
    ['text/plain; charset=utf-8', russian, 'Добрый день'],
    ['text/plain; charset="us-ascii"', 'Gr\xfc\xdfe', 'Grüße'],
    ['text/plain; charset=iso-8859-1', 'Gr\xc3\xbc\xc3\x9fe', 'Grüße'],
    ['text/html', '<meta charset=windows-1253><p>\xe1\xe2\xe3\xe4', 'αβγδ'],
    ['text/plain; charset=windows-1251', russian, 'Добрый день'],
    ['text/plain', 'Gr\xfc\xdfe\r\nContent-Type: a; charset=utf-8', 'Grüße\nContent-Type: a; charset=utf-8'],
    ['text/plain; charset=utf-8', 'Don\xef\xbf\xbdt wait f\xc3\xbcr me', 'Don\ufffdt wait für me'],
    ['text/plain; charset=iso-8859-1', 'Stra\xc3\x9fe', 'Straße'],
  ];
  for (const [type, body, text] of cases) {
    assert.equal((await parseMessage(message(`Content-Type: ${type}`, '', body))).text, text, type);
  }

  const seven = '\x1b$B$3$s\x1b(B';
  const japanese = `=?ISO-2022-JP?B?${btoa(seven)}?=`;
  // The fourth row splits "ü" between two encoded words, C3 in one and BC in the other, so the
  // bytes must be joined before they are decoded. The blank between neighbouring encoded words
  // disappears, while the one before "co" stays.
  const subjects: [written: string, read: string][] = [
    ['=?utf-8?Q?Die Fr\xc3\xb6sche?=', 'Die Frösche'],
    ['=?utf-8?Q?Die_Fr\xf6sche?= =?UTF-8?Q?_=26?= co', 'Die Frösche & co'],
    ['=?iso-8859-1?Q?Fr=C3=B6sche?=', 'Frösche'],
    ['=?utf-8?B?ZsM=?=\r\n =?utf-8?B?vHI=?=', 'für'],
    ['=?utf-8?Q?Fr=F6sche?=', 'Frösche'],
    [`${japanese}\r\n ${japanese}`, 'こんこん'],
    [seven, 'こん'],
  ];
  for (const [written, read] of subjects) {
    const { subject, from } = await parseMessage(
      message(`Subject: ${written}`, `From: ${written} <a@b.example>`, '', ''),
    );
    // The same words stand in both headers, so a subject and a sender's name must be read alike,
    // and the address behind the name must survive.
    assert.deepEqual([subject, from], [read, { name: read, address: 'a@b.example' }]);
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
  // The embedded message claims UTF-8 over bytes that are not, yet its content must come back byte
  // for byte: repairs are for words that are shown, not for files.
  assert.deepEqual(attachments[0]?.content, message('Content-Type: text/plain; charset=utf-8', '', russian));
});
