/*
 * Runs searches on a store held in memory and compares the rows that come back, in their order.
 * Two accounts are first filled with the same four messages, and a table of queries then runs
 * against the first. The next two tests add mail of their own to that account, and the last opens
 * a separate store. The messages of the common word stay in the shared store, so a test put after
 * them has to reckon with them.
 */
import assert from 'node:assert/strict';
import { before, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Store } from './index.ts';
import type { PutMessage } from './messages.ts';

const DAY = 86_400_000;
const store = new Store(':memory:');
const accountId = store.addAccount('me@example.org');
const otherAccount = store.addAccount('other@example.org');

/** In Thai, Lao, Khmer and Burmese. */
const UNSPACED = 'พรุ่งนี้มีการประชุมใหญ่ ສະບາຍດີທຸກຄົນ ខ្ញុំទៅផ្សារ မင်္ဂလာပါခင်ဗျား';

/** Each is known by the last word of its subject. */
const MAIL: (Partial<PutMessage> & { subject: string; body?: string; fileNames?: string[] })[] = [
  {
    subject: 'Budget meeting one',
    fromAddr: 'Ann <ann@example.com>',
    body: 'The invoice (AND "costs") is here',
    hasAttachment: true,
    fileNames: ['Quote_4417.pdf', 'U\u0308bersicht.txt'],
  },
  {
    subject: 'Re: budget two',
    fromAddr: 'JOANNA@example.com',
    flags: '["\\\\Seen"]',
    folder: 'Work/Old Mail',
    body: UNSPACED,
  },
  {
    subject: 'Übung three',
    fromAddr: 'Иван <ivan@example.com>',
    body: '明日の会議について',
    cc: 'Bo <bo_b@example.com>',
  },
  { subject: 'café 100% four', fromAddr: 'bob@example.com', to: ['boxb@example.com'], flags: '["Seen","\\\\Flagged"]' },
];

before(() => {
  for (const account of [accountId, otherAccount]) {
    for (const [index, { body, fileNames, ...fields }] of MAIL.entries()) {
      // The messages lie 40, 30, 20 and 10 days back, so `25d` in the table falls between the
      // second and the third.
      const date = Date.now() - (MAIL.length - index) * 10 * DAY;
      const key = { accountId: account, folder: 'INBOX', uidvalidity: 1, uid: index, dateUtc: date, ...fields };
      // The row has to be there first: indexing reads the date for the entry's number from it, and
      // without one counts from second 0.
      store.putMessage(key);
      store.indexMessage({ ...key, sender: fields.fromAddr ?? '', body: body ?? '', fileNames });
    }
  }
});

/**
 * Each row is a query and the last subject words of its hits, newest first. Only the last unquoted
 * word matches as a beginning, so `BUDG` finds two messages and `budg meeting` none. `from:ann`
 * looks anywhere in the sender and finds JOANNA too, while the underscore in `to:bo_b` stands for
 * itself and leaves boxb out.
 */
const CASES: [query: string, ...found: string[]][] = [
  ['budget', 'two', 'one'],
  ['BUDG', 'two', 'one'],
  ['budg meeting'],
  ['"budget meeting"', 'one'],
  ['"meeting budget"'],
  ['cafe', 'four'],
  ['会議', 'three'],
  ['会明'],
  ['ประชุม', 'two'],
  ['ประชม'],
  ['ທຸກຄົນ ផ្សារ ခင်ဗျား', 'two'],
  ['quote 4417.pd', 'one'],
  ['übersicht', 'one'],
  ['body:quote'],
  ['budget -', 'two', 'one'],
  ['budget OR cafe'],
  ['NEAR(budget) subject: *'],
  ['"; DROP TABLE messages; --'],
  ['costs) OR (subject'],
  ['body:budget'],
  ['body:invoice', 'one'],
  ['from:ann', 'two', 'one'],
  ['from:ИВАН', 'three'],
  ["from:' OR 1=1"],
  ['subject:é^'],
  [`subject:${'é'.repeat(60_000)}`],
  ['to:bo_b', 'three'],
  ['subject:0%', 'four'],
  ['subject:%g'],
  ['has:attachment', 'one'],
  ['is:unread', 'three', 'one'],
  ['is:read', 'four', 'two'],
  ['is:starred', 'four'],
  ['in:"old mail"', 'two'],
  ['in:work/OLD budget'],
  ['after:25d', 'four', 'three'],
  ['before:25d budget', 'two', 'one'],
  [''],
  ['???'],
];

// One test for the whole table: the runner loses reports that come faster than it reads them.
test('a search finds exactly what its words and operators ask for', () => {
  for (const [query, ...found] of CASES) {
    const rows = store.search({ accountId, query, limit: 10 });
    const asked = `searched for ${query.slice(0, 60) || 'nothing'}`;
    assert.deepEqual([asked, ...rows.map((row) => row.subject?.split(' ').at(-1))], [asked, ...found]);
    // The other account holds the same subjects, so the comparison above could not tell its rows
    // from these.
    assert.ok(
      rows.every((row) => row.account_id === accountId),
      asked,
    );
  }
});

test('words go with a message into a renamed folder, and a new text replaces the old one', () => {
  const key = { accountId, folder: 'A', uidvalidity: 1, uid: 1 };
  const find = (query: string) => store.search({ accountId, query, limit: 9 }).map((row) => row.folder);
  store.putMessage(key);
  store.indexMessage({ ...key, subject: 'first', sender: '', body: '' });
  store.db.exec("UPDATE messages SET folder = 'B' WHERE folder = 'A'");
  // The search joins on the folder, so this holds only if the index's map followed a rename made
  // in `messages` alone.
  assert.deepEqual(find('first'), ['B']);
  store.indexMessage({ ...key, folder: 'B', subject: 'second', sender: '', body: '' });
  assert.deepEqual([find('first'), find('second')], [[], ['B']]);
  store.db.exec("DELETE FROM messages WHERE folder = 'B'");
  assert.deepEqual(find('second'), []);
  store.unindexMessage({ ...key, folder: 'B' });
});

test('a filter holds for the hits of a very common word too', () => {
  store.transaction(() => {
    // 2500 hits are more than the 2000 looked at one by one, so `dail from:rare` goes through the
    // headers. `daily` has no filter and `other` no hits, so both go through the words.
    for (let uid = 0; uid < 2500; uid += 1) {
      const key = { accountId, folder: 'Log', uidvalidity: 1, uid };
      store.putMessage({ ...key, dateUtc: uid * 1000, fromAddr: uid % 1000 === 7 ? 'rare@x.org' : 'robot@x.org' });
      store.indexMessage({ ...key, subject: 'daily', sender: '', body: '' });
    }
  });
  const uids = (query: string) => store.search({ accountId, query, limit: 2 }).map((row) => row.uid);
  assert.deepEqual(uids('daily'), [2499, 2498]);
  // The rare sender has uids 7, 1007 and 2007; the limit of 2 leaves the newer two.
  assert.deepEqual(uids('dail from:rare'), [2007, 1007]);
  assert.deepEqual(uids('other from:rare'), []);
});

test('filling the index anew adds the names of files and keeps the words of mail whose bytes are lost', async () => {
  const own = new Store(':memory:');
  const inbox = { accountId: own.addAccount('me@example.org'), folder: 'INBOX', uidvalidity: 1 };
  const raw = 'Content-Type: application/pdf\r\nContent-Disposition: attachment; filename=quote.pdf\r\n\r\nx';
  for (const [uid, blobHash] of [own.putBlob(Buffer.from(raw)), 'lost'].entries()) {
    own.putMessage({ ...inbox, uid, blobHash, bodyComplete: true });
    own.indexMessage({ ...inbox, uid, subject: '', sender: '', body: 'words' });
  }
  own.owe({ kind: 'refill-index', below: 3, left: 2 });
  while (own.refilling().search > 0) await nextTurn();
  const found = (query: string) => own.search({ ...inbox, query, limit: 9 }).map(({ uid }) => uid);
  // Message 0 is read again from its bytes, whose body is only `x`: it gains the file name and
  // loses `words`. Message 1 has no bytes to read and keeps what it had.
  assert.deepEqual([found('quote'), found('words')], [[0], [1]]);
  own.close();
});
