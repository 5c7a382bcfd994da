/*
 * Checks how a typed query becomes server criteria, then runs whole searches against a served IMAP
 * mailbox. Those tests deliver mail, sync so that part of it is held here, search, and compare the
 * counts that come back with what the store then holds.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { servedMailbox } from '../../../test/support/mailbox.ts';
import { serverCriteria } from './server-search.ts';

/**
 * Each message has tea in its body, so a search for it finds whatever is not held yet. Text given
 * as more has to end its own header line.
 */
const mail = (name: string, more = '') =>
  `From: bob@example.net\r\nSubject: ${name}\r\nMessage-ID: <${name}@example.net>\r\n${more}\r\nwords about tea`;

async function setUp(t: TestContext) {
  const opened = await servedMailbox(t);
  const { imap } = opened;
  const deliver = (count: number, folder = 'INBOX', from = 1) => {
    for (let each = from; each < from + count; each += 1) imap.deliver(folder, mail(`${folder}${each}`));
  };
  return { ...opened, deliver };
}

test('a typed query becomes what a server can be asked, and one word of it', () => {
  const midnight = new Date(2025, 2, 1);
  // A later value for the same criterion wins, so is:UNREAD replaces is:read. An unreadable date
  // or an unknown key drops out, while to: without a value counts as a word and loses to the
  // longer from:ann.
  const cases: [string, object, string?][] = [
    ['from:ann tea biscuits', { from: 'ann', text: 'biscuits' }],
    ['four five', { text: 'four' }],
    ['is:read is:UNREAD Sender:bob', { seen: false, from: 'bob' }],
    ['after:2025-03-01 before:yesterday is:flagged', { since: midnight, flagged: true }],
    ['"from:ann" to:', { text: 'from:ann' }],
    ['has:attachment colour:blue', {}],
    ['in:Archive', {}, 'Archive'],
  ];
  for (const [query, criteria, folder = null] of cases) assert.deepEqual(serverCriteria(query), { criteria, folder });
});

test('the server brings what is missing here, newest first and filed Done, and no more than the limit', async (t) => {
  const { mailbox, imap, deliver } = await setUp(t);
  const { store } = mailbox;
  deliver(250);
  imap.addFolder('Other');
  deliver(5, 'Other');
  mailbox.setAccountPref(1, 'syncedFolders', '["INBOX","Other"]');
  mailbox.setAccountPref(1, 'depth', '10');
  await mailbox.sync(1);
  // A conversation with mail that arrived here stays as it is.
  imap.deliver('Other', mail('reply', 'References: <INBOX250@example.net>\r\n'));

  const found = await mailbox.searchServer(1, 'tea');
  // UIDs 241 to 250 are held, so 240 are missing, and the newest 200 of those reach down to 41.
  // That spends the limit before Other has its turn.
  assert.deepEqual(found, { fetched: 200, matched: 240, capped: true, limit: 200 });
  assert.equal(store.db.prepare('SELECT MIN(uid) FROM messages').pluck().get(), 41);
  assert.ok(!imap.commands.includes('EXAMINE Other'));
  assert.equal(store.threadCounts({ accountId: 1 }).yours, 10);

  // A folder alone asks for all it holds: five messages and the reply. The five are filed Done and
  // the reply joins a conversation already counted, so the count below stays 10.
  assert.partialDeepStrictEqual(await mailbox.searchServer(1, 'in:other'), { fetched: 6, matched: 6, capped: false });
  assert.equal(store.threadCounts({ accountId: 1 }).yours, 10);
});

test('mail that landed since the last fetch is new, also when a search meets it first', async (t) => {
  const { mailbox, deliver } = await setUp(t);
  deliver(1);
  await mailbox.sync(1);
  // UIDs 2 and 3 lie above the highest one fetched, so the search first syncs the folder as usual
  // and counts what that brought.
  deliver(2, 'INBOX', 2);
  assert.partialDeepStrictEqual(await mailbox.searchServer(1, 'tea'), { fetched: 2, matched: 2 });
  assert.equal(mailbox.store.threadCounts({ accountId: 1 }).yours, 3);
});

test('a search that meets a folder numbered afresh keeps what was done with its mail', async (t) => {
  const { mailbox, imap, deliver } = await setUp(t);
  deliver(3);
  await mailbox.sync(1);
  mailbox.store.setStarred({ accountId: 1, threadId: '<INBOX2@example.net>' });
  imap.renumber('INBOX');
  await mailbox.searchServer(1, 'tea');
  await mailbox.sync(1);
  const rows = mailbox.store.db.prepare('SELECT uidvalidity, starred, fetched_at > 0 FROM messages ORDER BY uid');
  // The star is still on the second message under the new numbering, and the last column shows
  // that all three still count as arrived.
  assert.deepEqual(rows.raw().all(), [
    [2000, 0, 1],
    [2000, 1, 1],
    [2000, 0, 1],
  ]);
});

test('a refusal says why, and one folder that refuses does not spoil the others', async (t) => {
  const { mailbox, imap, deliver } = await setUp(t);
  await assert.rejects(mailbox.searchServer(1, 'has:attachment'), { code: 'NO_QUERY' });
  const missing = { code: 'NO_FOLDER', message: 'There is no folder called Nowhere here.' };
  await assert.rejects(mailbox.searchServer(1, 'in:Nowhere'), missing);

  imap.addFolder('Other');
  deliver(1, 'Other');
  mailbox.setAccountPref(1, 'syncedFolders', '["Other"]');
  const fetching = mailbox.sync(1);
  await assert.rejects(mailbox.searchServer(1, 'tea'), { code: 'BUSY' });
  await fetching;
  const searching = mailbox.searchServer(1, 'tea');
  assert.partialDeepStrictEqual(await mailbox.sync(1), { skipped: true });
  await searching;

  deliver(1, 'Other', 2);
  // INBOX is searched although the setting names only Other. Its refusal is passed over, but once
  // both folders refuse, the search as a whole fails.
  imap.when(/^EXAMINE INBOX/, { refuse: 'Not today' });
  assert.partialDeepStrictEqual(await mailbox.searchServer(1, 'tea'), { fetched: 1 });
  imap.when(/SEARCH/, { refuse: 'Busy' });
  await assert.rejects(mailbox.searchServer(1, 'tea'), { code: 'SEARCH_REFUSED' });
  assert.equal(mailbox.syncing.size, 0);
});
