import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Store } from '@veltrane/desktop-core';
import { trustTestServers } from '../../test/support/certificate.ts';
import { FakeImap } from '../../test/support/fake-imap.ts';
import { orderFolders, SyncEngine, type SyncOptions, type SyncProgress, splitIntoChunks } from './engine.ts';
import { ImapClient } from './imap.ts';

trustTestServers();

const accountId = 1;
const mail = (uid: number, body = `words of ${uid}`) =>
  `From: ann@example.org\r\nSubject: number ${uid}\r\nMessage-ID: <${uid}@example.org>\r\n\r\n${body}`;

/** A store, a server whose INBOX holds these UIDs, and runs of the engine between the two. */
async function setUp(t: TestContext, uids: number[]) {
  const store = new Store(':memory:');
  store.db.exec("INSERT INTO accounts (email) VALUES ('me@example.org')");
  const imap = await FakeImap.start();
  t.after(() => imap[Symbol.asyncDispose]());
  for (const uid of uids) imap.deliver('INBOX', mail(uid), { uid });
  const log: string[] = [];
  const progress: SyncProgress[] = [];
  /** One run: its own engine over its own connection. */
  const run = async <Answer>(work: (engine: SyncEngine) => Promise<Answer>): Promise<Answer> => {
    const client = new ImapClient({ ...imap.address, user: 'me', pass: 'secret' });
    try {
      return await work(
        new SyncEngine({
          store,
          client,
          accountId,
          log: (line) => log.push(line),
          onProgress: (step) => progress.push(step),
        }),
      );
    } finally {
      await client.close();
    }
  };
  return {
    store,
    imap,
    log,
    progress,
    run,
    sync: (options?: SyncOptions) => run((engine) => engine.syncFolder('INBOX', options)),
    /** The UID sets of all fetches since the last question. */
    fetches: () => imap.commands.splice(0).flatMap((command) => /^UID FETCH (\S+)/.exec(command)?.[1] ?? []),
    indexed: () =>
      store.db.prepare("SELECT COUNT(*) FROM message_search WHERE message_search MATCH 'words'").pluck().get(),
    held: (columns: string, where = '1') =>
      store.db.prepare(`SELECT ${columns} FROM messages WHERE ${where} ORDER BY uid`).raw().all().flat(),
  };
}

const upTo = (count: number, from = 1) => Array.from({ length: count - from + 1 }, (_, index) => from + index);

test('the newest mail comes first, each chunk once, and everything is stored whole', async (t) => {
  const { store, imap, progress, sync, fetches, held, indexed } = await setUp(t, upTo(120));
  const first = await sync();
  assert.deepEqual(fetches(), ['101:120', '51:100', '1:50']);
  assert.deepEqual(
    [first.fetched, first.chunks, first.complete, first.window, first.older],
    [120, 3, true, 120, false],
  );
  assert.deepEqual(progress.at(-1), { folder: 'INBOX', done: 3, total: 3, fetched: 120 });
  for (const { uid, raw } of imap.folder('INBOX').messages) {
    const row = store.getMessage({ accountId, folder: 'INBOX', uidvalidity: 1000, uid });
    assert.deepEqual(store.getBlob(row?.blob_hash ?? ''), raw);
  }
  assert.equal(indexed(), 120);

  assert.equal((await sync()).fetched, 0);
  assert.deepEqual(fetches(), []);
  assert.equal(held('uid', 'fetched_at > 0').length, 120);
});

test('a number without a message is never asked for again; a lost body thrice and no more', async (t) => {
  const { imap, sync, fetches } = await setUp(t, [1, 2, 9]);
  const [, , ninth] = imap.folder('INBOX').messages;
  if (ninth) ninth.bodyLost = true;
  const runs = [];
  for (let run = 1; run <= 5; run += 1) {
    const { refilled } = await sync();
    runs.push([fetches(), refilled]);
  }
  assert.deepEqual(runs, [
    [['1:9'], { tried: 0, filled: 0, left: 1, givenUp: 0 }],
    [['9'], { tried: 1, filled: 0, left: 1, givenUp: 0 }],
    [['9'], { tried: 1, filled: 0, left: 1, givenUp: 0 }],
    [['9'], { tried: 1, filled: 0, left: 1, givenUp: 1 }],
    [[], { tried: 0, filled: 0, left: 1, givenUp: 1 }],
  ]);
});

test('a body that turns up later is filled in, and a refused request counts as no try', async (t) => {
  const { imap, log, sync, held } = await setUp(t, [1]);
  const [message] = imap.folder('INBOX').messages;
  assert.ok(message);
  message.bodyLost = true;
  await sync();
  imap.when(/^UID FETCH/, { refuse: 'Busy' });
  for (let run = 1; run <= 3; run += 1) {
    assert.deepEqual((await sync()).refilled, { tried: 0, filled: 0, left: 1, givenUp: 0, failed: true });
  }
  assert.match(log.at(-1) ?? '', /^INBOX: could not ask again for missing bodies — /);
  imap.recover();
  message.bodyLost = false;
  assert.deepEqual((await sync()).refilled, { tried: 1, filled: 1, left: 0, givenUp: 0 });
  assert.deepEqual(held('body_complete'), [1]);
});

test('a folder that the server numbered afresh is fetched afresh, and no body lands under an old number', async (t) => {
  const { store, imap, log, sync, held, indexed } = await setUp(t, [4, 5, 6]);
  await sync();
  imap.renumber('INBOX');
  const { reset, fetched } = await sync();
  assert.deepEqual([reset, fetched], [true, 3]);
  assert.deepEqual(held('uidvalidity, uid, subject'), [2000, 1, 'number 4', 2000, 2, 'number 5', 2000, 3, 'number 6']);
  assert.equal(indexed(), 3);
  assert.match(log[1] ?? '', /^UIDVALIDITY changed on INBOX \(1000 → 2000\); its mail is fetched afresh/);

  // Numbered afresh between a search and the fetch of what it found.
  await assert.rejects(
    sync()
      .then(() => imap.renumber('INBOX'))
      .then(() => findAndStore()),
    { code: 'STALE_FOLDER' },
  );
  async function findAndStore() {
    const client = new ImapClient({ ...imap.address, user: 'me', pass: 'secret' });
    t.after(() => client.close());
    await new SyncEngine({ store, client, accountId }).fetchAndStore('INBOX', [1], 2000);
  }
});

test('older mail is never taken for new mail, whatever became of the mail above it', async (t) => {
  for (const between of ['', 'DELETE FROM messages WHERE fetched_at > 0']) {
    const { store, run, sync, held } = await setUp(t, upTo(300));
    await sync({ limit: 100 });
    // An old message that a search brought, far below.
    await run((engine) => engine.fetchAndStore('INBOX', [50], 1000));
    store.db.exec(between);
    const older = await sync({ limit: 200 });
    assert.deepEqual([older.fetched, older.older], [100, true]);
    assert.deepEqual(held('uid', 'fetched_at = 0'), [50, ...upTo(200, 101)]);
  }
});

test('a chunk that fails costs itself alone, and the next run asks for it and nothing else', async (t) => {
  const { imap, sync, fetches, held } = await setUp(t, upTo(200));
  imap.when(/^UID FETCH 51:100/, { dropAfter: 20 });
  await assert.rejects(sync(), { code: 'FETCH_FAILED' });
  assert.deepEqual(held('uid'), upTo(200, 101));
  imap.recover();
  fetches();
  const { fetched, complete } = await sync();
  assert.deepEqual([fetches(), fetched, complete], [['51:100', '1:50'], 100, true]);
});

test('one message that the server cannot read holds up no other', async (t) => {
  const { imap, sync, held } = await setUp(t, [1, 2, 3]);
  const [, second] = imap.folder('INBOX').messages;
  if (second) second.unreadable = true;
  const { fetched, complete, refilled } = await sync();
  assert.deepEqual([fetched, complete, refilled?.left], [3, true, 1]);
  assert.deepEqual(held('uid, subject, body_complete'), [1, 'number 1', 1, 2, 'number 2', 0, 3, 'number 3', 1]);
});

test('what is new stays new when it comes late, also in an inbox whose mail has all been filed', async (t) => {
  const { store, imap, sync, held } = await setUp(t, upTo(100));
  await sync();
  store.db.exec('DELETE FROM messages');
  for (const uid of upTo(160, 101)) imap.deliver('INBOX', mail(uid));
  imap.when(/^UID FETCH 101:150/, { refuse: 'Busy' });
  await assert.rejects(sync(), { code: 'FETCH_FAILED' });
  imap.recover();
  await sync();
  assert.deepEqual(held('uid', 'fetched_at > 0'), upTo(160, 101));
});

test('large messages are stored as they come, not held until the chunk is whole', async (t) => {
  const { store, imap, sync, held } = await setUp(t, []);
  const large = 'x'.repeat(70).concat('\r\n').repeat(40_000);
  for (const uid of [1, 2, 3, 4, 5]) imap.deliver('INBOX', mail(uid, large));
  const written: number[] = [];
  const transaction = store.transaction.bind(store);
  t.mock.method(store, 'transaction', (work: () => unknown) => {
    const answer = transaction(work);
    written.push(held('uid').length);
    return answer;
  });
  const { fetched, complete } = await sync();
  assert.deepEqual([fetched, complete, held('uid')], [5, true, [1, 2, 3, 4, 5]]);
  assert.deepEqual(written, [2, 4, 5]);
});

test('one folder that cannot be opened costs the others nothing', async (t) => {
  const { imap, log, run } = await setUp(t, [1]);
  for (const name of ['Archive', 'Shared']) imap.addFolder(name);
  imap.deliver('Archive', mail(1));
  imap.when(/^EXAMINE Shared/, { refuse: 'Not yours' });
  const all = await run((engine) => engine.syncAll());
  assert.deepEqual(
    all.map((summary) => [summary.folder, summary.fetched, 'error' in summary]),
    [
      ['INBOX', 1, false],
      ['Archive', 1, false],
      ['Shared', 0, true],
    ],
  );
  assert.ok(log.includes('Shared: skipped — Could not open the folder "Shared". Not yours'));
  assert.deepEqual(await run((engine) => engine.syncAll({ only: ['Gone'] })), []);
  assert.equal(log.at(-1), 'no folders are selected for fetching');
  assert.ok(!imap.commands.some((command) => command.startsWith('SELECT')), 'reading never opens a folder for change');
});

test('what a search found is stored as old mail, fifty at a time, and marks no range', async (t) => {
  const { run, fetches, sync, held } = await setUp(t, upTo(120));
  const wanted = ['7', 7, 9, 0, -3, ...upTo(120, 11)];
  assert.equal(await run((engine) => engine.fetchAndStore('INBOX', wanted, 1000)), 112);
  assert.deepEqual(
    fetches().map((set) => set.split(',').length),
    [50, 50, 12],
  );
  assert.equal(held('uid', 'fetched_at = 0').length, 112);
  assert.equal((await sync()).fetched, 120);
});

test('the window counts messages, not numbers, and neither deleting nor new mail moves its lower end', async (t) => {
  const tidied = upTo(330).map((each) => each * 100);
  const { imap, sync, fetches, held } = await setUp(t, tidied);
  const { messages } = imap.folder('INBOX');
  assert.partialDeepStrictEqual(await sync({ limit: 200 }), { fetched: 200, chunks: 4, window: 200, older: true });
  assert.deepEqual(fetches(), ['28001:33000', '23001:28000', '18001:23000', '13100:18000']);

  messages.splice(-100, 50);
  for (const uid of upTo(33_060, 33_001)) imap.deliver('INBOX', mail(uid));
  assert.partialDeepStrictEqual(await sync({ limit: 200 }), { fetched: 60, older: true });
  assert.partialDeepStrictEqual(await sync({ limit: 300 }), { fetched: 100, older: true });
  assert.partialDeepStrictEqual(await sync({ limit: 400 }), { fetched: 30, complete: true, older: false });
  assert.equal(held('uid', 'fetched_at = 0').length, 130);
  messages.length = 0;
  fetches();
  assert.equal((await sync({ limit: 400 })).fetched, 0);
  assert.deepEqual(fetches(), []);
});

test('wide holes in the numbering cost nothing where the server refuses to search', async (t) => {
  const { imap, sync, fetches } = await setUp(t, [7, 4_000_000_000]);
  imap.when(/^UID SEARCH/, { refuse: 'Not here' });
  assert.partialDeepStrictEqual(await sync({ limit: 200 }), { fetched: 2, chunks: 1, complete: true });
  assert.deepEqual(fetches(), ['1:4000000000', '1:4000000000']);
});

test('a message that is thrown away while it is fetched again stays away', async (t) => {
  const { store, imap, run, sync, held } = await setUp(t, [1, 2, 3]);
  const lost = imap.folder('INBOX').messages[0];
  assert.ok(lost);
  const again = {
    'an interrupted range': () => sync(),
    'a missing body': () => sync(),
    'a hit of a search': () => run((engine) => engine.fetchAndStore('INBOX', [1, 2, 3], 1000)),
  };
  for (const [what, fetchAgain] of Object.entries(again)) {
    store.db.exec('DELETE FROM messages; DELETE FROM synced_ranges');
    lost.bodyLost = what === 'a missing body';
    await sync();
    if (what === 'an interrupted range') store.db.exec('DELETE FROM synced_ranges');
    imap.commands.length = 0;
    imap.when(/^UID FETCH/, { delayMs: 50 }, 1);
    const running = fetchAgain();
    await imap.asked(/^UID FETCH/);
    store.db.exec('DELETE FROM messages WHERE uid = 1');
    await running;
    assert.deepEqual(held('uid'), [2, 3], what);
  }
});

test('a mailbox that is removed during a fetch leaves nothing behind', async (t) => {
  const { store, imap, sync, held } = await setUp(t, upTo(150));
  imap.when(/^UID FETCH 51:100/, { delayMs: 50 }, 1);
  const running = sync();
  await imap.asked(/^UID FETCH 51:100/);
  store.db.exec('DELETE FROM accounts; DELETE FROM messages; DELETE FROM blobs; DELETE FROM synced_ranges');
  await running;
  assert.deepEqual([held('uid'), store.db.prepare('SELECT * FROM blobs').all()], [[], []]);
});

test('chunks run from the newest down, and folders in the order a person misses them', () => {
  assert.deepEqual(
    splitIntoChunks(
      [
        { lo: 1, hi: 10 },
        { lo: 60, hi: 70 },
      ],
      50,
    ),
    [
      { lo: 60, hi: 70 },
      { lo: 1, hi: 10 },
    ],
  );
  const listed = [
    ['Archive', null],
    ['Sent Items', null],
    ['Trash', null],
    ['INBOX', null],
    ['All Mail', '\\All'],
    ['Junk', '\\Junk'],
    ['Drafts', null],
  ] as const;
  const ordered = orderFolders(listed.map(([name, specialUse]) => ({ name, specialUse })));
  assert.deepEqual(
    ordered.map(({ name }) => name),
    ['INBOX', 'Sent Items', 'Drafts', 'Archive', 'Trash', 'All Mail', 'Junk'],
  );
});
