import assert from 'node:assert/strict';
import { syncBuiltinESMExports } from 'node:module';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { servedMailbox } from '../../../test/support/mailbox.ts';
import { saveConfig } from './config.ts';

async function setUp(t: TestContext, count: number) {
  const opened = await servedMailbox(t);
  const { mailbox, imap } = opened;
  saveConfig(mailbox, 1, { host: 'imap.example.org' });
  const threads = Array.from({ length: count }, (_, index) => `<${index}@x>`);
  for (const id of threads) imap.deliver('INBOX', `From: bob@x.test\r\nSubject: Hi\r\nMessage-ID: ${id}\r\n\r\nwords`);
  await mailbox.sync(1);
  const signIns = () => imap.commands.filter((command) => /^(LOGIN|AUTHENTICATE)/.test(command)).length;
  const fetches = signIns();
  const flags = () => imap.folder('INBOX').messages.map((message) => [...message.flags].join(' '));
  return { ...opened, threads, flags, signIns: () => signIns() - fetches };
}

test('many deeds in a row sign in once, and anew only when the last sign-in is of no more use', async (t) => {
  const { mailbox, imap, threads, flags, signIns } = await setUp(t, 30);
  for (const thread of threads) assert.ok((await mailbox.setStarred(1, thread)).server);
  assert.deepEqual([signIns(), new Set(flags())], [1, new Set(['\\Flagged'])]);

  const [first = ''] = threads;
  imap.renumber('INBOX');
  assert.equal((await mailbox.setStarred(1, first, false)).server, false, 'the folder was opened before');
  await mailbox.sync(1);
  const useless = {
    'the server hung up during a pause': () => {
      imap.when(/^NOOP/, { dropAfter: 0 }, 1);
      return pause(1100);
    },
    'the computer slept': () => mailbox.deeds.hangUp(),
    'the password changed': () => mailbox.changePassword(1, 'new'),
    'a check brings its own server': () => {
      mailbox.connect = mailbox.connect.bind(null);
    },
  };
  for (const [name, happens] of Object.entries(useless)) {
    await happens();
    const before = signIns();
    assert.ok((await mailbox.setStarred(1, first)).server, name);
    assert.equal(signIns(), before + 1, name);
  }
});

test('the server ends with the last wish, however slow it was with the first', async (t) => {
  const { mailbox, imap, threads, flags } = await setUp(t, 2);
  const [one = '', two = ''] = threads;
  imap.when(/^(LOGIN|AUTHENTICATE)/, { delayMs: 200 }, 1);
  imap.when(/^UID STORE 2 /, { delayMs: 200 }, 1);
  await Promise.all([
    mailbox.markThreadRead(1, one),
    mailbox.markThreadRead(1, two),
    mailbox.markUnread(1, one),
    imap.asked(/^UID STORE 2 /).then(() => mailbox.markUnread(1, two)),
  ]);
  assert.deepEqual(flags(), ['', '']);
  assert.deepEqual(
    imap.commands.filter((command) => command.startsWith('UID STORE 1 +')),
    [],
    'what nobody wants any more is not told',
  );
});

test('for the rest of one press a server that failed is not asked again, and a new press asks anew', async (t) => {
  const { mailbox, imap, threads, signIns } = await setUp(t, 4);
  const [first = '', second = '', third = '', last = ''] = threads;
  imap.when(/^(LOGIN|AUTHENTICATE)/, { refuse: 'Too busy' }, 1);
  const pressedAt = Date.now() - 1;
  assert.equal((await mailbox.markThreadRead(1, first, pressedAt)).server, false);
  assert.equal((await mailbox.markThreadRead(1, second, pressedAt)).server, false);
  await assert.rejects(mailbox.moveThread(1, third, 'Archive', { pressedAt }), /Too busy|password/);
  assert.equal(signIns(), 1);
  assert.deepEqual(mailbox.conversation(1, second)[0]?.unread, false);
  assert.equal((await mailbox.markThreadRead(1, last)).server, true);
  mailbox.deeds.hangUp();
  imap.when(/^(LOGIN|AUTHENTICATE)/, { refuse: 'Too busy' }, 1);
  const pressedMeanwhile = await Promise.all([mailbox.markUnread(1, first), mailbox.markUnread(1, second)]);
  assert.deepEqual(
    pressedMeanwhile.map(({ server }) => server),
    [false, true],
  );
});

test('marks that wait for a silent server hold up no move for long', async (t) => {
  const { mailbox, imap, threads, signIns } = await setUp(t, 5);
  imap.when(/^(LOGIN|AUTHENTICATE)/, { refuse: 'Too busy' });
  const [last = '', ...read] = threads;
  const marks = read.map((thread) => mailbox.markThreadRead(1, thread));
  await assert.rejects(mailbox.moveThread(1, last, 'Archive'));
  await Promise.all(marks);
  assert.equal(signIns(), 2);
});

test('a sign-in without an answer in time costs its own deed and none behind it, be it lost or only slow', {
  timeout: 30_000,
}, async (t) => {
  for (const { name, delayMs, times } of [
    { name: 'lost', delayMs: 3_600_000, times: 1 },
    { name: 'slow', delayMs: 25_000, times: 9 },
  ]) {
    const { mailbox, imap, threads, signIns } = await setUp(t, 2);
    const [first = '', second = ''] = threads;
    imap.when(/^(LOGIN|AUTHENTICATE)/, { delayMs }, times);
    t.mock.timers.enable({ apis: ['setTimeout'] });
    syncBuiltinESMExports();
    const deeds = [mailbox.markThreadRead(1, first), mailbox.setStarred(1, second)];
    while (signIns() < 1) await nextTurn();
    t.mock.timers.tick(20_000);
    await deeds[0];
    t.mock.timers.tick(5_000);
    const told = (await Promise.all(deeds)).map(({ server }) => server);
    t.mock.timers.reset();
    syncBuiltinESMExports();
    assert.deepEqual(told, [false, true], name);
  }
});

test('what is done with a message that was moved several times meanwhile finds it', async (t) => {
  const { mailbox, imap, threads } = await setUp(t, 1);
  const [thread = ''] = threads;
  for (const name of ['All', 'B']) imap.addFolder(name);
  // A message has one number there for good, whatever other folders it is in.
  Object.defineProperty(imap.folder('All'), 'uidnext', { get: () => 1, set() {} });
  const moves = ['All', 'B', 'All'].map((folder) => mailbox.moveThread(1, thread, folder));
  assert.ok((await mailbox.setStarred(1, thread)).server);
  await Promise.all(moves);
  assert.deepEqual([...(imap.folder('All').messages[0]?.flags ?? [])], ['\\Flagged']);
});
