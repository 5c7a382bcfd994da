import assert from 'node:assert/strict';
import { test } from 'node:test';
import { damage, keep } from '../../../test/support/kept-mail.ts';
import { testMailbox } from '../../../test/support/mailbox.ts';

test('a reply goes where the sender asks, from the address they wrote to', async (t) => {
  const { mailbox } = testMailbox(t);
  const added = mailbox.addAlias(1, 'Sales@Example.org', '');
  assert.ok(added.ok);
  const cases: [what: string, from: string, replyTo: string, all: boolean, to: string[], cc: string[]][] = [
    ['nothing asked', 'bob@b.test', '', false, ['bob@b.test'], []],
    ['to all', 'bob@b.test', '', true, ['bob@b.test'], ['cat@c.test']],
    ['by name', '"B, Bob" <BOB@b.test>', 'bob@b.test', true, ['"B, Bob" <BOB@b.test>'], ['cat@c.test']],
    ['asked', 'bob@b.test', 'team@b.test, Boss <boss@b.test>', false, ['team@b.test', 'Boss <boss@b.test>'], []],
    ['asked, to all', 'bob@b.test', 'cat@c.test', true, ['cat@c.test'], []],
    ['asked to answer oneself', 'bob@b.test', 'ann@example.org', false, ['bob@b.test'], []],
    ['one’s own message', 'ann@example.org', 'team@b.test', false, ['cat@c.test'], []],
  ];
  for (const [what, from, replyTo, all, to, cc] of cases) {
    const key = await keep(mailbox, {
      lines: [`From: ${from}`, `Reply-To: ${replyTo}`, 'To: sales@example.org, cat@c.test', 'Subject: Plans', '', 'Hi'],
    });
    const prefill = await mailbox.replyDraft(1, key, { all });
    assert.deepEqual([prefill?.to, prefill?.cc], [to, cc], what);
    assert.equal(prefill?.fromAlias, from === 'ann@example.org' ? null : added.id);
  }
});

test('the quoted message stands below the sign-off, and a forward says what it leaves behind', async (t) => {
  const { mailbox } = testMailbox(t);
  mailbox.setSignature(1, 'Ann');
  const key = await keep(mailbox, {
    lines: [
      'From: bob@b.test',
      'Message-ID: <2@b>',
      'References: <1@b>',
      'Content-Type: multipart/mixed; boundary=m',
      '',
      '--m',
      '',
      'one',
      'two',
      '--m',
      'Content-Type: application/pdf; name=a.pdf',
      '',
      'x',
      '--m--',
    ],
  });
  const reply = await mailbox.replyDraft(1, key);
  assert.match(reply?.text ?? '', /^\n\n-- \nAnn\n\nOn .*, bob@b\.test wrote:\n> one\n> two\n$/);
  assert.deepEqual([reply?.subject, reply?.inReplyTo, reply?.references], ['Re: (no subject)', '<2@b>', '<1@b> <2@b>']);
  const forward = await mailbox.forwardDraft(1, key);
  assert.match(
    forward?.text ?? '',
    /Ann\n\n\[1 attachment\(s\) on the original were not forwarded\.\]\n\nOn .*\n> one/,
  );
  assert.deepEqual([forward?.to, forward?.subject], [[], 'Fwd: (no subject)']);

  damage(mailbox, key);
  assert.match((await mailbox.replyDraft(1, key))?.text ?? '', /bob@b\.test wrote:\n>\n$/);
});
