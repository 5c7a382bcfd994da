/*
 * Fills one test mailbox with mail, an alias and address book entries, then checks whom `contacts`
 * suggests and in what order. Every assertion reads that same store, so a message added to the
 * setup can shift all the expected lists.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';

const DAY = 86_400_000;

test('people are suggested by when they were last in touch, never the person or a machine', (t) => {
  const { mailbox } = testMailbox(t);
  const { store } = mailbox;
  let uid = 0;
  const mail = (fromAddr: string, to: string, daysAgo: number, folder = 'INBOX') => {
    uid += 1;
    store.putMessage({
      accountId: 1,
      folder,
      uidvalidity: 1,
      uid,
      fromAddr,
      to,
      dateUtc: Date.now() - daysAgo * DAY,
    });
  };
  mailbox.addAlias(1, 'sales@example.org', '');
  // With the copy in Junk this makes 41 messages, yet 1000/301 + ln 42 is only about 7, well below
  // the single message from 21 days ago at about 46.
  for (let count = 0; count < 40; count += 1) mail('old@a.test', 'ann@example.org', 300);
  mail('Today@a.test', 'ANN@example.org', 0);
  mail('Sales@example.org', '"Lee, Dan" <dan@b.test>, SALES@example.org, nobody', 3);
  for (const machine of ['no-reply', 'Do-Not-Reply', 'bounce', 'MAILER-DAEMON', 'postmaster', 'team-noreply']) {
    mail(`${machine}@a.test`, 'ann@example.org', 0);
  }
  mail('Your Bank <pest@a.test>', 'ann@example.org', 0, 'Junk');
  mail('old@a.test', 'ann@example.org', 300, 'Junk');
  // The pattern takes "bounce" only as the whole name before the "@", so this address counts as a
  // person.
  mail('bounces@a.test', 'ann@example.org', 21);
  // A date this far ahead is left out of `last`, which falls to 0 and puts the sender at the
  // bottom.
  mail('tomorrow@a.test', 'ann@example.org', -9000);
  const [book] = store.contactBooks();
  for (const [fullName, value] of [
    ['Eve Book', 'eve@c.test'],
    ['Today Person', 'today@a.test'],
    ['Me', 'ann@example.org'],
  ] as const) {
    store.putContact({ bookId: book?.id ?? 1, fullName, fields: [{ kind: 'email', label: null, value }] });
  }
  const found = (prefix?: string, limit?: number) => mailbox.contacts(1, prefix, limit).map(({ display }) => display);

  assert.deepEqual(found(), [
    'Today Person <today@a.test>',
    '"Lee, Dan" <dan@b.test>',
    'Eve Book <eve@c.test>',
    'bounces@a.test',
    'old@a.test',
    'tomorrow@a.test',
  ]);
  assert.deepEqual(found(' LEE'), ['"Lee, Dan" <dan@b.test>']);
  // A limit of -1 is raised to 1, while 0 falls back to the usual 8, which leaves room for all
  // six.
  assert.deepEqual([found('', -1).length, found('', 0).length], [1, 6]);
});
