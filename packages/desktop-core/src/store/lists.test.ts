/*
 * Checks the lists, counts and marks of a store held in memory, which is made anew for every test.
 * Messages go in through one helper that gives them rising uids and dates, and the tests then
 * compare what the lists say with fixed answers. Two tests go further: one changes rows at random
 * with plain SQL and compares the store with a recount from the messages, the other collects the
 * SQL that the lists run and looks at its query plans.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, test } from 'node:test';
import type { Ms } from '../records.ts';
import { Store } from './index.ts';
import type { MessageRow, PutMessage } from './messages.ts';

const ME = 'me@example.org';
const ANN = 'Ann <ann@example.com>';
let store: Store;
let accountId: number;
let nextUid: number;

beforeEach(() => {
  store = new Store(':memory:');
  accountId = store.addAccount(ME);
  nextUid = 1;
});
afterEach(() => store.close());

/**
 * Dates follow the uids, 1000 for the first message and 2000 for the second, so a later put is the
 * newer message unless a test gives its own date. Without references a message is a conversation
 * of its own.
 */
function put(fields: Partial<PutMessage>): PutMessage {
  const uid = nextUid++;
  const message = { accountId, folder: 'INBOX', uidvalidity: 1, uid, fromAddr: ANN, dateUtc: uid * 1000, ...fields };
  store.putMessage(message);
  return message;
}
const courts = () => store.threadCounts({ accountId });
/**
 * An `at` of 0 is dropped like a missing one, and setDone then takes the current time.
 */
const done = (threadId: string, at?: Ms) => store.setDone({ accountId, threadId, done: true, ...(at && { at }) });

test('on a full disk lists show what they showed, and catch up afterwards', () => {
  put({});
  assert.equal(courts().yours, 1);
  for (let count = 0; count < 40; count += 1) put({ subject: 'x'.repeat(900) });
  // Not one page more.
  store.db.pragma('max_page_count = 1');
  // SQLite does not lower the limit below the pages in use, so the database is frozen at its
  // present size. The 40 new messages are stored, but settling them finds no room and both answers
  // stay at 1.
  assert.deepEqual([courts().yours, store.threads({ accountId, limit: 99 }).length], [1, 1]);
  store.db.pragma('max_page_count = 100000');
  // With room again the next read settles what was left over: 1 + 40.
  assert.equal(courts().yours, 41);
});

describe('whose move it is', () => {
  // Messages are put in the order given, but the newest by date decides. In the last case the own
  // answer is dated 9e6 and the question put after it gets 2000, so the answer still counts as the
  // last word.
  const cases: { name: string; messages: Partial<PutMessage>[]; court: 'yours' | 'theirs' | 'none' }[] = [
    { name: 'received last', messages: [{ fromAddr: ME }, {}], court: 'yours' },
    {
      name: 'answered last',
      messages: [{}, { fromAddr: `Me <${ME.toUpperCase()}>`, folder: 'Sent' }],
      court: 'theirs',
    },
    { name: 'a mailing list', messages: [{ listUnsubscribe: '<https://x.example>' }], court: 'none' },
    { name: 'a half-written answer', messages: [{}, { fromAddr: ME, flags: '["\\\\Draft"]' }], court: 'yours' },
    { name: 'answered by a program', messages: [{}, { fromAddr: ME, automatic: true }], court: 'yours' },
    { name: 'forwarded by a program', messages: [{ fromAddr: ME, automatic: true }], court: 'none' },
    {
      name: 'an invitation that was answered',
      messages: [{ calendarMethod: 'REQUEST' }, { fromAddr: ME, calendarMethod: 'REPLY' }],
      court: 'none',
    },
    {
      name: 'a question marked as deleted',
      messages: [{ fromAddr: ME }, { flags: '["\\\\Deleted"]' }],
      court: 'theirs',
    },
    { name: 'nothing but a draft', messages: [{ fromAddr: ME, flags: '["\\\\Draft"]' }], court: 'none' },
    {
      name: 'answered before the question arrived here',
      messages: [{ fromAddr: ME, dateUtc: 9e6 }, {}],
      court: 'theirs',
    },
  ];
  for (const { name, messages, court } of cases) {
    test(`${name}: ${court}`, () => {
      // The shared reference joins the messages of a case into one conversation, so exactly one
      // court may hold 1.
      for (const message of messages) put({ references: '<root@x>', ...message });
      assert.deepEqual(courts(), { yours: 0, theirs: 0, none: 0, [court]: 1 });
    });
  }
});

test('new mail brings a Done conversation back; old mail and the copy of the last answer do not', () => {
  put({ references: '<root@x>' });
  done('<root@x>', 50_000);
  const old = put({ references: '<root@x>' });
  // A fetched_at of 0 marks the message as old mail: without a done_at of its own it does not open
  // a Done conversation. plainCount applies the same rule.
  store.db.prepare('UPDATE messages SET fetched_at = 0 WHERE uid = ?').run(old.uid);
  put({ references: '<root@x>', fromAddr: ME, folder: 'Sent', dateUtc: 49_000 });
  // Dated 59,000, after the Done at 50,000, yet sent by a program, so it does not bring the
  // conversation back. The received mail of 60,000 below does.
  put({ references: '<root@x>', fromAddr: ME, folder: 'Sent', dateUtc: 59_000, automatic: true });
  assert.equal(store.recentlyDone({ accountId })[0]?.threadId, '<root@x>');
  put({ references: '<root@x>', dateUtc: 60_000 });
  assert.deepEqual(store.recentlyDone({ accountId }), []);
  assert.equal(courts().yours, 1);

  // The copy of a scheduled message bears a date one day after the conversation was marked Done.
  // It must not reopen it, because the message was already queued at that time.
  const dateUtc = Date.now() + 86_400_000;
  store.queueSend({ accountId, messageId: '<tomorrow@x>', raw: 'words', to: ANN, sendAt: dateUtc });
  done('<root@x>');
  put({ references: '<root@x>', fromAddr: ME, folder: 'Sent', messageId: '<tomorrow@x>', dateUtc });
  assert.equal(store.recentlyDone({ accountId }).length, 1, 'what was scheduled before');
});

test('a postponed conversation is hidden until its hour, also from new mail, and is not Done any more', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  put({ references: '<root@x>' });
  done('<root@x>');
  store.snooze({ accountId, threadId: '<root@x>', until: 2_000_000 });
  put({ references: '<root@x>' });
  assert.deepEqual([courts().yours, store.snoozedCount({ accountId })], [0, 1]);
  assert.equal(store.threads({ accountId, snoozed: true, limit: 9 }).length, 1);
  // The hour itself counts as back: hidden means later than now, and 2,000,000 is not later than
  // 2,000,000. One millisecond earlier, as asked below, the conversation is still hidden.
  t.mock.timers.setTime(2_000_000);
  assert.deepEqual([courts().yours, store.snoozedCount({ accountId })], [1, 0]);
  assert.equal(store.threadCounts({ accountId, now: 1_999_999 }).yours, 0, 'as it was before');
});

test('a list stays light whatever a sender put into one message', () => {
  // About 3.5 million characters in three headers; the row may carry just the beginnings of them.
  put({ fromAddr: `${'a'.repeat(1e6)} <a@example.org>`, subject: 'b'.repeat(1e6), to: 'c@example.org, '.repeat(1e5) });
  assert.ok(JSON.stringify(store.threads({ accountId, limit: 1 })).length < 25_000);
  // A message without a thread goes by folder, uidvalidity and uid.
  done('INBOX:1:1');
  assert.ok(JSON.stringify(store.recentlyDone({ accountId })).length < 25_000);
});

test('every order is that of the whole list, cut afterwards', () => {
  const rows: [from: string, subject: string, date: number][] = [
    ['"Zoe" <a@x.org>', 'Item 10', 5000],
    ['ann@x.org', 'item 9', 1000],
    ['Émile <e@x.org>', 'Été', 4000],
    ['Bob <b@x.org>', ' eta', 3000],
    [ME, 'zz', 2000],
  ];
  for (const [fromAddr, subject, dateUtc] of rows) put({ fromAddr, subject, dateUtc });
  // The limit of 3 is below the 5 rows, so an order applied after the cut would show up as wrong
  // dates.
  const dates = (sort: string) => store.threads({ accountId, limit: 3, sort }).map((row) => row.date);
  assert.deepEqual(dates('nonsense'), [5000, 4000, 3000]);
  assert.deepEqual(dates('old'), [1000, 2000, 3000]);
  assert.deepEqual(dates('waiting'), [1000, 2000, 3000]);
  assert.deepEqual(dates('sender'), [1000, 3000, 4000]);
  // The leading space of " eta" counts and puts it first; without it the subject would equal "Été"
  // in this comparison and the newer date, 4000, would lead. "item 9" stands before "Item 10"
  // because digits compare as numbers.
  assert.deepEqual(dates('subject'), [3000, 4000, 1000]);
});

test('lists and counts are right whatever SQL of the callers changed', () => {
  const random = seeded(7);
  const pick = <T>(...choices: [T, ...T[]]): T => choices[Math.floor(random() * choices.length)] ?? choices[0];
  const folder = () => pick('INBOX', 'Sent', 'Trash', 'Junk', 'Work/Old');
  const run = (sql: string, ...values: unknown[]) => store.db.prepare(sql).run(...values);
  // The uid of some stored message, or 0 while there are none, which matches no row.
  const someone = () => {
    const uids = store.db.prepare('SELECT uid FROM messages ORDER BY uid').pluck().all() as number[];
    return uids[Math.floor(random() * uids.length)] ?? 0;
  };
  // Most of these go past the store's own methods, so its bookkeeping has to notice bare SQL too.
  // OR REPLACE deletes a row that already holds the key a message is moved to.
  const deeds = [
    () => put({ folder: folder(), references: pick('<a@x>', '<b@x>', '<c@x>', null), fromAddr: pick(ME, ANN) }),
    () => run('UPDATE OR REPLACE messages SET folder = ? WHERE uid = ?', folder(), someone()),
    () => run('UPDATE OR REPLACE messages SET uid = ?, folder = ? WHERE uid = ?', someone(), folder(), someone()),
    () => run('DELETE FROM messages WHERE uid = ?', someone()),
    () => run('UPDATE messages SET done_at = ?, fetched_at = ? WHERE uid = ?', pick(null, 5), pick(0, 9), someone()),
    () => run('UPDATE messages SET thread_id = ? WHERE uid = ?', pick('<a@x>', null), someone()),
    () =>
      run(`UPDATE messages SET flags = '["Seen"]', snoozed_until = ? WHERE uid = ?`, pick(9e15, 1, null), someone()),
    () => copyOf(someone(), folder(), nextUid++),
  ] as const;
  for (let step = 0; step < 400; step += 1) {
    pick(...deeds)();
    const skipFolders = pick<string[]>([], ['Trash', 'Junk'], ['Trash', 'Junk'], ['Sent']);
    const asked = { accountId, skipFolders, folder: pick(null, null, 'INBOX', 'Trash') };
    const expected = plainCount(asked.folder, skipFolders);
    assert.deepEqual({ ...store.threadCounts(asked), later: store.snoozedCount(asked) }, expected, `step ${step}`);
    const listed = store.threads({ ...asked, limit: 999 });
    // A step adds at most one message, so 400 steps stay below the limit of 999 and the list is
    // complete.
    assert.equal(listed.length, expected.yours + expected.theirs + expected.none, `step ${step}`);
    // Sorting by name fits the order of folders() here, since INBOX is also the first of these
    // names in the alphabet.
    const stored = store.db
      .prepare('SELECT folder AS name, COUNT(*) AS total FROM messages GROUP BY 1 ORDER BY 1')
      .all();
    assert.deepEqual(
      store.folders({ accountId }).map(({ name, total }) => ({ name, total })),
      stored,
      `step ${step}`,
    );
  }
});

test('no list, count or search reads a whole table', (t) => {
  const asked = new Set<string>();
  // The mock still calls the real method; it just records the SQL texts, which are explained
  // afterwards.
  const prepared = t.mock.method(store, 'sql');
  const page = { accountId, limit: 9, skipFolders: ['Trash'] };
  put({ references: '<root@x>', fromAddr: ME });
  store.folders(page);
  store.recentlyDone(page);
  store.threadMessages({ accountId, threadId: '<root@x>' });
  store.snooze({ accountId, threadId: '<root@x>', until: null });
  for (const folder of [null, 'INBOX']) {
    store.threadCounts({ ...page, folder });
    store.snoozedCount({ ...page, folder });
    for (const sort of ['new', 'waiting', 'subject']) store.threads({ ...page, folder, sort });
    store.threads({ ...page, folder, starred: true });
    store.threads({ ...page, folder, snoozed: true });
  }
  for (const query of ['word', 'from:ann', 'word is:unread']) store.search({ ...page, query });
  for (const call of prepared.mock.calls) asked.add(call.arguments[0]);
  // A search by the mailbox alone reads nearly everything. The narrow headers are meant to be read so.
  const whole =
    /^(SCAN (messages|m|conversations|c|other|search_map|e)\b|SEARCH c USING PRIMARY|SEARCH (?!account_aliases|tallies|.*messages_headers).*\(account_id=\?\))/;
  // Parameters become NULL because the plan is asked for without binding values. The pattern finds
  // scans of the big tables and index searches narrowed by nothing but the account, as the closing
  // bracket right after account_id=? tells.
  const slow = [...asked].flatMap((text) => {
    const plan = store.db.prepare(`EXPLAIN QUERY PLAN ${text.replace(/@\w+|\?/g, 'NULL')}`).all() as {
      detail: string;
    }[];
    return plan.filter(({ detail }) => whole.test(detail)).map(({ detail }) => `${detail}: ${text}`);
  });
  assert.deepEqual(slow, []);
});

/**
 * Takes the column names from the row itself, so a copy differs in folder and uid alone. An
 * unknown uid changes nothing.
 */
function copyOf(uid: number, folder: string, newUid: number): void {
  const row = store.db.prepare('SELECT * FROM messages WHERE uid = ?').get(uid) as MessageRow | undefined;
  if (!row) return;
  const columns = Object.keys(row);
  store.db
    .prepare(`INSERT OR REPLACE INTO messages (${columns}) VALUES (${columns.map((column) => `@${column}`)})`)
    .run({ ...row, folder, uid: newUid });
}

/** The rules of the courts read off the stored rows, without any of the store's own bookkeeping. */
function plainCount(folder: string | null, skipFolders: string[]) {
  const rows = store.db.prepare('SELECT * FROM messages').all() as MessageRow[];
  const kept = rows.filter((row) => !skipFolders.includes(row.folder));
  const counts = { yours: 0, theirs: 0, none: 0, later: 0 };
  for (const thread of Map.groupBy(
    kept,
    (row) => row.thread_id ?? `${row.folder}:${row.uidvalidity}:${row.uid}`,
  ).values()) {
    if (folder !== null && !thread.some((row) => row.folder === folder)) continue;
    // Done needs one message marked Done, and every other one marked too or old. This comes before
    // the postponed check, so a Done conversation is not counted as later.
    if (thread.some((row) => row.done_at) && thread.every((row) => row.done_at || row.fetched_at === 0)) continue;
    // Of two messages with the same date, the one fetched later is the newest.
    const newest = thread.sort(
      (one, other) => Number(other.date_utc) - Number(one.date_utc) || other.fetched_at - one.fetched_at,
    )[0];
    // No deed stores drafts, list mail or mail by programs, so `none` stays 0 here.
    if (thread.some((row) => Number(row.snoozed_until) > Date.now())) counts.later += 1;
    else counts[newest?.outbound ? 'theirs' : 'yours'] += 1;
  }
  return counts;
}

/**
 * A Lehmer generator: the same seed gives the same deeds, so a failing step can be repeated.
 * Products stay below 2^53 and are exact. Seed 7 first gives 337,897 / 2,147,483,647, about
 * 0.00016, so the first deed is a put.
 */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
