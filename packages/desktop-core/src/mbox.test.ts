/*
 * Checks that mail survives the trip into an mbox file and back, and that files from other
 * programs are split in the right places. In such a file a line starting with "From " separates
 * messages, yet a letter may contain the same words, so most cases probe where one message ends.
 * Raw messages are strings with one character per byte, and line ends come back as CRLF whatever
 * the file used.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildMbox, mboxEntry, parseMbox } from './mbox.ts';

const sent = (raw: string, from = 'ann@example.org') => ({ raw, from, date: 0 });

test('messages come back byte for byte, in any charset and whatever their lines look like', () => {
  // Every byte value except the bare line feed, which would come back as CRLF and so could not
  // match.
  const bytes = String.fromCharCode(...Array.from({ length: 256 }, (_, code) => code).filter((code) => code !== 10));
  // These hold lines that are already quoted, a complete separator after an empty line, carriage
  // returns without a line feed, and a message with no body.
  const messages = [
    `Subject: a\r\n\r\nFrom here on\r\n>From quoted\r\n>>From twice\r\n`,
    `Subject: b\r\n\r\n\r\nFrom bob@example.org Thu Jan  1 00:00:00 1970\r\n\r\n\r\n`,
    `Subject: c\r\n\r\n${bytes}\r\r\nend\rFrom x\r\n`,
    'Subject: only a head\r\n\r\n',
  ];
  const back = parseMbox(buildMbox(messages.map((raw) => sent(raw))));
  assert.deepEqual(
    back.map(({ raw }) => raw),
    messages,
  );
  const raw = Buffer.from(messages[2] ?? '', 'latin1');
  assert.deepEqual(mboxEntry({ raw, from: 'ann@example.org', date: 0 }), mboxEntry(sent(messages[2] ?? '')));
});

test('the separator names the bare sender and the date in UTC', () => {
  const cases = [
    ['Ann Bell <Ann@example.org>', 'ann@example.org'],
    ['Ann Bell', 'ann-bell'],
    ['müller@example.org', 'müller@example.org'],
    ['', 'unknown@localhost'],
  ] as const;
  for (const [from, bare] of cases) {
    const entry = mboxEntry(sent('A: b\r\n\r\nc', from));
    // The unfinished last line gains a newline, and an empty line closes the entry. The separator
    // is written in UTF-8.
    assert.equal(entry.toString('utf8'), `From ${bare} Thu Jan  1 00:00:00 1970\nA: b\n\nc\n\n`);
    // The parser gets the file as one character per byte, so the ü in the address has to be put
    // together again from its two bytes.
    assert.equal(parseMbox(entry.toString('latin1'))[0]?.envelopeFrom, bare);
  }
});

test('files of other programs are read, with CRLF or without', () => {
  const heads = [
    'From - Thu Jan  1 00:00:00 2015',
    'From 123@xxx Thu Jan 01 00:00:00 +0000 2015',
    'From ann@example.org  Thu Jan  1 00:00 2015 +0100',
  ];
  for (const lineEnd of ['\n', '\r\n']) {
    // The header line after each separator ends in a bare newline in both rounds, so the CRLF
    // round also covers a file with mixed line ends.
    const text = heads
      .map((head) => `${head}${lineEnd}X-Status: 0\nA: b${lineEnd}${lineEnd}c${lineEnd}${lineEnd}`)
      .join('');
    const messages = parseMbox(text);
    assert.equal(messages.length, 3);
    for (const { raw } of messages) assert.equal(raw, 'X-Status: 0\r\nA: b\r\n\r\nc\r\n');
  }
});

test('messages without an empty line between them are told apart by a date and a header', () => {
  const head = 'From ann@example.org Thu Jan  1 00:00:00 2015\n';
  // Two near misses sit inside the first message: a dated separator followed by ordinary prose,
  // and a line without a date followed by a header. Neither may split it; only both signs together
  // do.
  const first = `A: b\n\nc\n${head}is how a letter of mine began\nFrom ann@example.org\nA: quoted\n`;
  const read = parseMbox(`${head}${first}${head}A: d\n\ne\n`);
  assert.deepEqual(
    read.map(({ raw }) => raw),
    [first, 'A: d\n\ne\n'].map((raw) => raw.replaceAll('\n', '\r\n')),
  );
});

test('messages whose separators lack a date are told apart by the headers that follow', () => {
  // The body lines that start with "From" also follow an empty line, but no header comes after
  // them, so they stay in the body.
  const entry = (subject: string) => `From ann@example.org\nSubject: ${subject}\n\nFrom: here\n\nFrom now on: all\n\n`;
  // Only the first match is replaced, which is the separator of the second message; its date is
  // not in the usual mbox form.
  const read = parseMbox(entry('a') + entry('b').replace('ann@example.org', 'bob@example.org 2015-01-01 10:00'));
  assert.deepEqual(
    read.map(({ raw, envelopeFrom }) => [raw.slice(0, 10), envelopeFrom]),
    [
      ['Subject: a', 'ann@example.org'],
      ['Subject: b', 'bob@example.org'],
    ],
  );
});

test('a single message is no such file, even when it quotes one', () => {
  assert.deepEqual(parseMbox(''), []);
  assert.deepEqual(parseMbox('From me to you, with love\n'), []);
  // The text opens with a header instead of a separator, so the complete separator further down is
  // taken as quoted mail.
  assert.deepEqual(parseMbox('Subject: a\n\nFrom ann@example.org Thu Jan  1 00:00:00 1970\nSubject: b\n\nc\n'), []);
});
