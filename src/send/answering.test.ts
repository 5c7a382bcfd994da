/*
 * Checks how an answer is derived from the message it answers: its recipients, its reference
 * chain, its subject, the layout of its body and the address it is sent from. The cases are tables
 * of plain values run through the functions directly, with stored rows made by a small helper and
 * sharing one list of the person's own addresses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { composeBody, forwardSubject, identityWrittenTo, quote, replyHeaders, replySubject } from './answering.ts';

const self = ['Ann@example.org', 'sales@example.org'];
const row = (from_addr: string, to_addrs: string, cc_addrs = '') => ({ from_addr, to_addrs, cc_addrs });

test('a reply goes to the others and never back to the person', () => {
  // Replying to all drops sales as the person's own address, and cat, who stands in both To and
  // Cc, is copied once.
  const theirs = row(
    'Bob <bob@example.org>',
    'Sales <sales@example.org>, cat@example.org',
    'CAT@example.org, dan@example.org',
  );
  // The sender is the person, so the reply goes to bob from To; bob is then left out of the copies
  // although Cc names him too.
  const ours = row('sales@example.org', 'bob@example.org, ann@example.org', 'bob@example.org, cat@example.org');
  const cases: [string, Parameters<typeof replyHeaders>[0], boolean, string[], string[]][] = [
    ['to the sender', theirs, false, ['bob@example.org'], []],
    ['to all', theirs, true, ['bob@example.org'], ['cat@example.org', 'dan@example.org']],
    ['to their own message', ours, false, ['bob@example.org'], []],
    ['to all of their own message', ours, true, ['bob@example.org'], ['cat@example.org']],
    ['to a note to themselves', row('ann@example.org', 'ann@example.org'), true, ['ann@example.org'], []],
    ['where Reply-To says', { replyTo: 'list@example.org', from: 'bob@example.org' }, false, ['list@example.org'], []],
  ];
  for (const [what, message, all, to, cc] of cases) {
    const headers = replyHeaders(message, { self, all });
    assert.deepEqual([headers.to, headers.cc], [to, cc], what);
  }
});

test('a reply continues the chain of references', () => {
  const chain = (message: object) => {
    const { inReplyTo, references } = replyHeaders(message, { self });
    return [inReplyTo, references];
  };
  // A folded header is split at its white space, and the answered message's own id goes last.
  assert.deepEqual(chain({ refs: '<a>\r\n <b>', message_id: '<c>' }), ['<c>', '<a> <b> <c>']);
  assert.deepEqual(chain({ references: ['<a>', '<b>'] }), [null, '<a> <b>']);
  assert.deepEqual(chain({}), [null, null]);
});

test('a subject gets its prefix once', () => {
  // Only a colon right after the letters counts as a prefix, so "Re : Plans" gets another, while "
  // RE: Plans" is merely trimmed.
  assert.deepEqual(['Plans', ' RE: Plans', '', 'Fwd: Plans', 'Re : Plans'].map(replySubject), [
    'Re: Plans',
    'RE: Plans',
    'Re: (no subject)',
    'Re: Fwd: Plans',
    'Re: Re : Plans',
  ]);
  assert.deepEqual(['Plans', 'FW: Plans', 'fwd: Plans', ' '].map(forwardSubject), [
    'Fwd: Plans',
    'FW: Plans',
    'fwd: Plans',
    'Fwd: (no subject)',
  ]);
});

test('a body leaves room above the sign-off and the quote', () => {
  const quoted = quote('one\n\ntwo', 'Bob <bob@example.org>', null);
  // A null date leaves its place blank, which keeps the expected text free of the machine's
  // locale.
  assert.equal(quoted, '\n\nOn , Bob <bob@example.org> wrote:\n> one\n> \n> two\n');
  assert.equal(composeBody({}), '');
  assert.equal(composeBody({ signature: 'Ann\n' }), '\n\n-- \nAnn\n');
  // The line breaks before the note are dropped, and the three after it shrink to two, leaving one
  // blank line.
  assert.equal(
    composeBody({ signature: 'Ann', quoted: `\n[note]\n${quoted}` }),
    '\n\n-- \nAnn\n\n[note]\n\nOn , Bob <bob@example.org> wrote:\n> one\n> \n> two\n',
  );
});

test('a message is answered from the address it was written to', () => {
  // The sender wins if it is the person's own. Otherwise To is searched before Cc, and in the
  // second case ann wins over sales by standing first in the person's list, not in the header.
  const cases: [ReturnType<typeof row>, string | null][] = [
    [row('sales@example.org', 'ann@example.org'), 'sales@example.org'],
    [row('bob@example.org', 'sales@example.org, ann@example.org'), 'ann@example.org'],
    [row('bob@example.org', 'cat@example.org', 'SALES@example.org'), 'sales@example.org'],
    [row('bob@example.org', 'everybody@example.org'), null],
  ];
  for (const [message, identity] of cases) assert.equal(identityWrittenTo(message, self), identity);
});
