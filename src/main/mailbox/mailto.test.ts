import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MailtoDraft } from '../../bridge/operations/pushes.ts';
import { mailtoFromArgv, parseMailto } from './mailto.ts';

const empty: MailtoDraft = { to: [], cc: [], bcc: [], subject: '', body: '' };

test('an email link fills the fields of a composer and nothing else', () => {
  const cases: [link: string, fields: Partial<MailtoDraft> | null][] = [
    ['https://a.example', null],
    ['', null],
    ['MAILTO:a@b.c?subject=Hi', { to: ['a@b.c'], subject: 'Hi' }],
    ['mailto:a@b.c?to=x@y.z', { to: ['a@b.c'] }],
    ['mailto:?to=x@y.z&bcc=b@c.d&from=me@e.f', { to: ['x@y.z'], bcc: ['b@c.d'] }],
    ['mailto:a@b.c?SUBJECT=one&subject=two', { to: ['a@b.c'], subject: 'one' }],
    ['mailto:a+b@c.d?cc=e%2Bf@g.h&body=1+%2B+1%0A?', { to: ['a+b@c.d'], cc: ['e+f@g.h'], body: '1 + 1\n?' }],
    ['mailto:a@b.c?body=Hello,%0D%0A%0D%0ABye%0DAnn', { to: ['a@b.c'], body: 'Hello,\n\nBye\nAnn' }],
    ['mailto:a@b.c?subject=100%+sure', { to: ['a@b.c'], subject: '100%+sure' }],
    ['mailto:%22Doe, Jane%22 <jane@b.c>,nobody', { to: ['"Doe, Jane" <jane@b.c>'] }],
  ];
  for (const [link, fields] of cases) assert.deepEqual(parseMailto(link), fields && { ...empty, ...fields }, link);
});

test('a link cannot flood the composer', () => {
  const many = Array.from({ length: 51 }, (_, index) => `p${index}@b.c`).join(',');
  const draft = parseMailto(`mailto:${many}?subject=${'s'.repeat(600)}&body=${'b'.repeat(25_000)}`);
  assert.deepEqual([draft?.to.length, draft?.subject.length, draft?.body.length], [50, 500, 20_000]);
});

test('the first email link of a command line counts, in any letter case', () => {
  assert.equal(mailtoFromArgv(['node', '--hidden', 'MailTo:a@b.c', 'mailto:d@e.f']), 'MailTo:a@b.c');
  assert.equal(mailtoFromArgv(['node', 'x mailto:a@b.c']), null);
});
