import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { FakeMessage } from '../../../test/support/fake-imap.ts';
import { servedMailbox } from '../../../test/support/mailbox.ts';

/** A mailbox and its server, on which a test plays the phone. */
async function setUp(t: TestContext) {
  const opened = await servedMailbox(t);
  const { mailbox, imap } = opened;
  const { store } = mailbox;
  let minutes = 0;
  return {
    ...opened,
    store,
    deliver: (name: string, folder = 'INBOX', more: Partial<FakeMessage> = {}) => {
      minutes += 1;
      const day = new Date(Date.UTC(2026, 0, 1) + minutes * 60_000);
      const headers = `From: bob@example.net\r\nSubject: ${name}\r\nMessage-ID: <${name}@x>\r\nDate: ${day.toUTCString()}`;
      return imap.deliver(folder, `${headers}\r\n\r\nwords of ${name}`, { date: day, ...more });
    },
    /** The phone takes a message out of its folder, perhaps into another. */
    take: (message: FakeMessage, from: string, to?: string) => {
      const { messages } = imap.folder(from);
      messages.splice(messages.indexOf(message), 1);
      if (to) imap.deliver(to, message.raw, { flags: new Set(message.flags) });
    },
    fetch: () => mailbox.sync(1, { deep: true }),
    waiting: () =>
      store
        .threads({ accountId: 1, state: 'yours', limit: 1000 })
        .map(({ subject }) => subject)
        .sort(),
    /** Where each message is held, with "gone" for what the server no longer has. */
    held: () =>
      store.db
        .prepare("SELECT subject || ' ' || CASE absent WHEN 0 THEN folder ELSE 'gone' END FROM messages ORDER BY 1")
        .pluck()
        .all(),
  };
}

test('what is read, starred, moved and deleted on the phone is so here, and what was marked here offline stays', async (t) => {
  const { mailbox, imap, store, deliver, take, fetch, waiting, held } = await setUp(t);
  imap.addFolder('Archive');
  const [read, starred, moved, deleted, offline] = ['read', 'starred', 'moved', 'deleted', 'offline'].map((name) =>
    deliver(name),
  );
  const unstarred = deliver('unstarred', 'INBOX', { flags: new Set(['\\Seen', '\\Flagged']) });
  const draft = deliver('draft', 'INBOX', { flags: new Set(['\\Draft']) });
  assert.ok(read && starred && moved && deleted && offline);
  await fetch();
  store.setDone({ accountId: 1, threadId: '<moved@x>', done: true, at: 7 });
  imap.when(/STORE/, { refuse: 'No' });
  await mailbox.markThreadRead(1, '<offline@x>');
  await mailbox.setStarred(1, '<offline@x>', true);
  imap.recover();

  read.flags.add('\\Seen');
  starred.flags.add('\\Flagged');
  take(moved, 'INBOX', 'Archive');
  unstarred.flags.clear();
  take(unstarred, 'INBOX', 'Archive');
  take(deleted, 'INBOX');
  take(draft, 'INBOX');
  const outcome = await fetch();
  assert.deepEqual([outcome.incoming, outcome.followed], [0, 6]);
  assert.deepEqual(held(), [
    'deleted gone',
    'moved Archive',
    'offline INBOX',
    'read INBOX',
    'starred INBOX',
    'unstarred Archive',
  ]);
  assert.deepEqual(waiting(), ['offline', 'read', 'starred', 'unstarred']);
  const marks = store.db.prepare(
    "SELECT subject, starred, done_at FROM messages WHERE starred OR done_at OR flags <> '[]' ORDER BY 1",
  );
  assert.deepEqual(marks.raw().all(), [
    ['moved', 0, 7],
    ['offline', 1, null],
    ['read', 0, null],
    ['starred', 1, null],
  ]);
  assert.deepEqual(
    mailbox
      .search(1, 'words')
      .hits.map(({ subject, gone }) => [subject, gone])
      .filter(([, gone]) => gone),
    [['deleted', true]],
  );

  // The phone takes back what it did, and puts the deleted message back.
  read.flags.clear();
  starred.flags.clear();
  imap.deliver('Archive', deleted.raw);
  assert.equal((await fetch()).followed, 2);
  assert.equal((await fetch()).followed, 0);
  assert.deepEqual(held().slice(0, 2), ['deleted Archive', 'moved Archive']);
  assert.deepEqual(waiting(), ['deleted', 'offline', 'read', 'starred', 'unstarred']);
  assert.deepEqual(store.db.prepare('SELECT subject FROM messages WHERE starred').pluck().all(), ['offline']);
});

test('only a whole answer changes anything, and a message that no request brought is fetched', async (t) => {
  const { imap, store, deliver, take, fetch, held } = await setUp(t);
  const [first, second, third] = ['1', '2', '3'].map((name) => deliver(name));
  assert.ok(first && second && third);
  second.unmentioned = true;
  await fetch();
  assert.deepEqual(held(), ['1 INBOX', '3 INBOX']);
  first.flags.add('\\Seen');
  take(third, 'INBOX');
  assert.equal((await fetch()).followed, 0);
  imap.when(/^FETCH/, { refuse: 'Busy' });
  second.unmentioned = false;
  assert.equal((await fetch()).followed, 0);
  imap.recover();
  assert.deepEqual(held(), ['1 INBOX', '3 INBOX']);
  assert.equal((await fetch()).followed, 2);
  assert.deepEqual(held(), ['1 INBOX', '2 INBOX', '3 gone']);
  assert.deepEqual(store.folders({ accountId: 1 }), [{ name: 'INBOX', total: 2, unread: 1 }]);
});

test('a folder numbered afresh comes back as deep as it was and as nothing new, and keeps what only this computer has', async (t) => {
  const { mailbox, imap, store, deliver, take, fetch, waiting, held } = await setUp(t);
  /** In its place, the folder may bring some older mail than before. */
  const known = () => waiting().filter((subject) => !(Number(subject) <= 100)).length;
  const messages = Array.from({ length: 500 }, (_, index) => deliver(`${index + 1}`));
  await fetch();
  await mailbox.fetchOlder(1);
  const done = (from: number, to: number) => {
    for (let each = from; each <= to; each += 1) store.setDone({ accountId: 1, threadId: `<${each}@x>`, done: true });
  };
  done(101, 450);
  const arrivals = () =>
    store.db
      .prepare('SELECT subject, fetched_at FROM messages WHERE CAST(subject AS INTEGER) > 100 ORDER BY 1')
      .raw()
      .all();
  const before = arrivals();
  mailbox.setRules([
    { id: 'all', when: [{ field: 'from', op: 'domain', value: 'example.net' }], then: [{ action: 'star' }] },
  ]);

  for (const index of [120, 480]) take(messages[index - 1] as FakeMessage, 'INBOX');
  imap.renumber('INBOX');
  for (let count = 0; count < 3; count += 1) deliver(`new-${count}`);
  imap.when(/^UID FETCH 2\d\d:/, { refuse: 'Busy' }, 1);
  await assert.rejects(fetch());
  assert.equal(waiting().length, 53, 'nothing is missing while it is under way');
  await fetch();
  assert.deepEqual(
    held().filter((place) => String(place).endsWith('gone')),
    ['120 gone', '480 gone'],
  );
  assert.deepEqual([known(), store.recentlyDone({ accountId: 1 }).length], [52, 200]);
  assert.deepEqual(arrivals(), before);
  const strangers = store.db.prepare(
    'SELECT COUNT(*) FROM messages WHERE CAST(subject AS INTEGER) BETWEEN 1 AND 100 AND fetched_at > 0',
  );
  assert.equal(strangers.pluck().get(), 0);
  assert.equal(store.db.prepare('SELECT COUNT(*) FROM messages WHERE starred').pluck().get(), 3);
  // Put back by hand, it is what it was.
  imap.deliver('INBOX', messages[119]?.raw ?? '');
  await fetch();
  assert.deepEqual(arrivals(), before);
  assert.equal(known(), 52);
});

test('a small folder numbered afresh comes whole, also when as much is new as was held', async (t) => {
  const { imap, deliver, fetch, held } = await setUp(t);
  for (const name of ['old-1', 'old-2']) deliver(name);
  await fetch();
  imap.renumber('INBOX');
  for (const name of ['new-1', 'new-2']) deliver(name);
  await fetch();
  assert.deepEqual(held(), ['new-1 INBOX', 'new-2 INBOX', 'old-1 INBOX', 'old-2 INBOX']);
});

test('a folder that the phone renames keeps its marks and its place among the chosen; a deleted one is kept here', async (t) => {
  const { mailbox, imap, store, deliver, fetch, waiting, held } = await setUp(t);
  for (const name of ['Work', 'Old', 'Other']) {
    imap.addFolder(name);
    for (let count = 0; count < 250; count += 1) deliver(`${name}-${count}`, name);
  }
  mailbox.setSyncedFolders(1, ['Work', 'Old']);
  mailbox.setAccountPref(1, 'depth', '250');
  await fetch();
  store.setDone({ accountId: 1, threadId: '<Work-1@x>', done: true });
  mailbox.setAccountPref(1, 'depth', '200');
  imap.folder('Work').path = 'Jobs';
  imap.folders.splice(imap.folders.indexOf(imap.folder('Old')), 1);

  imap.when(/^LIST/, { refuse: 'Busy' }, 1);
  await assert.rejects(fetch());
  assert.equal(waiting().length, 499);
  await fetch();
  assert.deepEqual(mailbox.syncedFolders(1), ['INBOX', 'Jobs', 'Old']);
  assert.deepEqual(
    store.folders({ accountId: 1 }).map(({ name, total }) => [name, total]),
    [['Jobs', 250]],
  );
  assert.deepEqual([waiting().length, held().filter((place) => String(place).endsWith('gone')).length], [249, 250]);
  assert.equal(store.recentlyDone({ accountId: 1 }).length, 1);
});

test('copies of one message count and show once, stay Done together, and a deed reaches all of them', async (t) => {
  const { mailbox, imap, store, deliver, fetch, waiting, held } = await setUp(t);
  imap.addFolder('All Mail', { specialUse: '\\All' });
  const message = deliver('letter');
  await fetch();
  store.setDone({ accountId: 1, threadId: '<letter@x>', done: true });
  imap.deliver('All Mail', message.raw);
  await fetch();
  assert.deepEqual([held(), waiting()], [['letter All Mail', 'letter INBOX'], []]);
  store.setDone({ accountId: 1, threadId: '<letter@x>', done: false });
  const [listed] = store.threads({ accountId: 1, limit: 9 });
  assert.deepEqual([listed?.messages, listed?.folder], [1, 'INBOX']);
  const [shown, ...others] = mailbox.conversation(1, '<letter@x>');
  assert.ok(shown && others.length === 0 && mailbox.search(1, 'letter').hits.length === 1);
  await mailbox.markRead(1, shown);
  assert.deepEqual(
    imap.folders.map(({ messages }) => messages[0]?.flags.has('\\Seen')),
    [true, true],
  );
  assert.deepEqual(
    store.folders({ accountId: 1 }).map(({ unread }) => unread),
    [0, 0],
  );
});
