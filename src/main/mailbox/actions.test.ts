/*
 * Runs the conversation actions of a mailbox against a scripted IMAP server and compares what the
 * server holds, what the local store holds and what the action answered. Messages are numbered
 * across all folders in order of delivery, and that number is the subject, so subjectsAt and held
 * can name them briefly. The local copy learns of deliveries and of new places through fetch, so
 * checks made before a fetch show the state in between. Refusals and delays are set with imap.when
 * ahead of the action they should hit.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { servedMailbox } from '../../../test/support/mailbox.ts';
import { leaveList } from './actions.ts';

/**
 * No delivered message has this id. Messages belong together because they name it in References,
 * and the actions take it as the thread id. A message with joins false is its own thread, named
 * after its own Message-ID.
 */
const CONVERSATION = '<root@example.net>';

interface Delivered {
  from?: string;
  folder?: string;
  /** False: a conversation of its own. */
  joins?: boolean;
  headers?: string[];
}

/** A mailbox whose server marks its own Trash and Junk, in words that tell nothing. */
async function setUp(t: TestContext) {
  // The second group is the namespace of other users, so a folder below user/ counts as somebody
  // else's.
  const opened = await servedMailbox(t, { namespaces: '(("" "/")) (("user/" "/")) NIL' });
  const { mailbox, imap } = opened;
  imap.addFolder('Papierkorb', { specialUse: '\\Trash' });
  imap.addFolder('Werbung', { specialUse: '\\Junk' });
  for (const folder of ['Sent', 'Archive']) imap.addFolder(folder);
  let count = 0;
  const deliver = ({
    from = 'Bob <bob@example.net>',
    folder = 'INBOX',
    joins = true,
    headers = [],
  }: Delivered = {}) => {
    count += 1;
    // Each message is dated one second after the one before, so date order is delivery order even
    // when a test delivers them within a millisecond.
    const date = new Date(Date.now() + count * 1000);
    const lines = [`From: ${from}`, `Subject: ${count}`, `Message-ID: <${count}@x>`, `Date: ${date.toUTCString()}`];
    if (joins) lines.push(`References: ${CONVERSATION}`);
    return imap.deliver(folder, `${[...lines, ...headers].join('\r\n')}\r\n\r\nwords`, { date });
  };
  const fetch = () => mailbox.sync(1, { deep: true });
  // In the order the server's folder holds them, so a message moved in later stands last. held
  // sorts by number instead.
  const subjectsAt = (folder: string) =>
    imap.folder(folder).messages.map(({ raw }) => Number(/Subject: (\d+)/.exec(raw.toString())?.[1]));
  /** Folder and subject of every message held here. */
  const held = () =>
    mailbox.store.db
      .prepare("SELECT folder || ' ' || subject FROM messages ORDER BY CAST(subject AS INTEGER)")
      .pluck()
      .all();
  return { ...opened, deliver, fetch, subjectsAt, held };
}

// Messages 1 and 4 are in INBOX and 2 in Sent, all in the conversation; message 3 is in INBOX on
// its own. UIDs count per folder, so in INBOX message 1 has UID 1, message 3 has UID 2 and message
// 4 has UID 3.
test('a message leaves this computer only when the server has moved it, and comes back as what it was', async (t) => {
  const { mailbox, imap, deliver, fetch, subjectsAt, held } = await setUp(t);
  deliver();
  deliver({ from: 'ann@example.org', folder: 'Sent' });
  deliver({ joins: false });
  deliver();
  await fetch();
  mailbox.store.setDone({ accountId: 1, threadId: CONVERSATION, done: true });
  // The server refuses the read mark once, so Seen stands in the local store alone when the
  // messages start to move.
  imap.when(/STORE/, { refuse: 'Later' }, 1);
  await mailbox.markThreadRead(1, CONVERSATION);
  // UID 3 is message 4, the last to be moved. Messages 1 and 2 have gone to the bin by the time
  // this refusal arrives.
  imap.when(/^UID MOVE 3 /, { refuse: 'Not this one' }, 1);

  await assert.rejects(mailbox.deleteThread(1, CONVERSATION), { code: 'MOVE_REFUSED' });
  assert.deepEqual(subjectsAt('Papierkorb'), [1, 2]);
  // Messages 1 and 2 are in no local folder now: their rows went with the move, and the bin has
  // not been fetched yet. Message 4 keeps its row because the server kept it.
  assert.deepEqual(held(), ['INBOX 3', 'INBOX 4']);
  assert.deepEqual(await mailbox.deleteThread(1, CONVERSATION), { moved: 1, trash: 'Papierkorb' });
  assert.deepEqual(subjectsAt('INBOX'), [3]);

  await fetch();
  assert.deepEqual(held(), ['Papierkorb 1', 'Papierkorb 2', 'INBOX 3', 'Papierkorb 4']);
  const settled = mailbox.store.threadMessages({ accountId: 1, threadId: CONVERSATION });
  // The rows are new ones, read from the bin. Done, and the Seen that the server refused, must
  // have been carried over from the old rows.
  assert.ok(settled.every(({ done_at, flags }) => done_at !== null && flags.includes('Seen')));
  assert.equal(mailbox.folderKind(1, 'Papierkorb'), 'trash');

  assert.deepEqual(await mailbox.moveThread(1, CONVERSATION, ' Archive '), { moved: 3, folder: 'Archive' });
  assert.deepEqual(subjectsAt('Archive'), [1, 2, 4]);
  // The blank target is refused before the conversation is looked up, so it does not matter that
  // the thread is unknown.
  await assert.rejects(mailbox.moveThread(1, 'unknown', ' '), { code: 'NO_FOLDER' });
  const connections = imap.commands.length;
  assert.deepEqual(await mailbox.moveThread(1, 'unknown', 'Archive'), { moved: 0 });
  // With no messages to move, the server gets no command.
  assert.equal(imap.commands.length, connections);
});

test('a Done conversation stays Done when its new folder is fetched before the move is answered', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  const conversation = { accountId: 1, threadId: CONVERSATION };
  const connect = mailbox.connect;
  // Connections opened from here on run a whole fetch between the server's move and the answer to
  // it. The store then meets the message in its new folder while moveMessages is still waiting,
  // which is the branch where takeBack finds the noted marks already used.
  mailbox.connect = async (details) => {
    const client = await connect(details);
    const move = client.moveMessage.bind(client);
    client.moveMessage = async (...message) => {
      const moved = await move(...message);
      await fetch();
      return moved;
    };
    return client;
  };
  deliver();
  await fetch();
  mailbox.store.setDone({ ...conversation, done: true });
  // The refused move has already noted the message as Done, and that note has to be taken back.
  imap.when(/^UID MOVE/, { refuse: 'Not now' }, 1);
  await assert.rejects(mailbox.moveThread(1, CONVERSATION, 'Archive'));

  mailbox.store.setDone({ ...conversation, done: false });
  await mailbox.moveThread(1, CONVERSATION, 'Archive');
  // The conversation was reopened before this move. A note left over from the refused attempt
  // would have made it Done again, and the count would be 0.
  assert.equal(mailbox.inbox(1).counts.yours, 1);
  mailbox.store.setDone({ ...conversation, done: true });
  await mailbox.moveThread(1, CONVERSATION, 'Sent');
  assert.equal(mailbox.inbox(1).counts.yours, 0);
  assert.equal(mailbox.store.threadMessages(conversation)[0]?.folder, 'Sent');
});

test('what is done with a conversation while a rule still moves it counts, here and on the server', async (t) => {
  const { mailbox, imap, deliver, fetch, subjectsAt } = await setUp(t);
  // Starts a move by rule, waits until the server has been asked for it, and runs the deed while
  // the answer is held back for 100 ms. The fetch at the end brings in the new places before
  // anything is compared.
  const moveMeanwhile = async (deed: () => Promise<unknown>) => {
    // Without this the second use would start with the UID MOVE of the first still in the list.
    imap.commands.length = 0;
    imap.when(/^UID MOVE/, { delayMs: 100 }, 1);
    const moving = mailbox.moveThread(1, CONVERSATION, 'Archive', { byRule: true });
    await imap.asked(/^UID MOVE/);
    await Promise.all([moving, deed()]);
    await fetch();
  };
  deliver();
  await fetch();
  await moveMeanwhile(() => {
    mailbox.setDone(1, CONVERSATION);
    return Promise.all([mailbox.setStarred(1, CONVERSATION), mailbox.markThreadRead(1, CONVERSATION)]);
  });
  // The marks were asked for while the message was known under its INBOX number. They reach the
  // copy in Archive because each deed looks up where earlier ones took the message.
  assert.deepEqual(
    [subjectsAt('Archive'), [...(imap.folder('Archive').messages[0]?.flags ?? [])]],
    [[1], ['\\Flagged', '\\Seen']],
  );
  const [held] = mailbox.store.threadMessages({ accountId: 1, threadId: CONVERSATION });
  assert.ok(held?.starred && held.done_at !== null && held.flags.includes('Seen'));

  deliver();
  await fetch();
  // Message 1 is in Archive already, so the rule moves only message 2. The delete began with
  // message 2 still in INBOX and must follow it to Archive to bring both to the bin.
  await moveMeanwhile(() => mailbox.deleteThread(1, CONVERSATION));
  assert.deepEqual([subjectsAt('Papierkorb'), subjectsAt('Archive')], [[1, 2], []]);

  await mailbox.moveThread(1, CONVERSATION, 'INBOX');
  await fetch();
  // The other way round: the delete is started first and not awaited, so the rule's move has to
  // wait behind it. It then leaves out what the delete has moved, and Archive stays empty.
  const byPerson = mailbox.deleteThread(1, CONVERSATION);
  await mailbox.moveThread(1, CONVERSATION, 'Archive', { byRule: true });
  await byPerson;
  assert.deepEqual([subjectsAt('Papierkorb'), subjectsAt('Archive')], [[1, 2], []]);
});

test("a colleague's copy stays in the colleague's folder, unless it is the only one", async (t) => {
  const { mailbox, imap, deliver, fetch, held } = await setUp(t);
  imap.addFolder('user/bob');
  deliver();
  deliver({ folder: 'user/bob' });
  deliver({ from: 'ann@example.org', folder: 'Sent' });
  await fetch();
  // Messages 1 and 3 are in the person's own folders, and message 1 was written by someone else,
  // so the copy in user/bob is left where it is.
  await mailbox.deleteThread(1, CONVERSATION);
  await fetch();
  assert.deepEqual(held(), ['Papierkorb 1', 'user/bob 2', 'Papierkorb 3']);
  // Only message 2 is outside the bin now. With no message of the person's own left to move, the
  // colleague's copy goes too.
  await mailbox.deleteThread(1, CONVERSATION);
  await fetch();
  assert.deepEqual(held(), ['Papierkorb 1', 'Papierkorb 2', 'Papierkorb 3']);
});

test('after the server has numbered a folder afresh, no action touches the mail that took the old number', async (t) => {
  const { mailbox, imap, deliver, fetch, subjectsAt, held } = await setUp(t);
  deliver({ folder: 'Papierkorb' });
  deliver({ folder: 'Papierkorb', joins: false });
  await fetch();
  imap.folder('Papierkorb').messages.shift();
  // Message 1 had UID 1 and message 2 had UID 2. With message 1 gone and the folder numbered
  // afresh, UID 1 is message 2, while the local row of message 1 still says UID 1 under the old
  // uidvalidity.
  imap.renumber('Papierkorb');

  const moves = {
    move: () => mailbox.moveThread(1, CONVERSATION, 'Archive'),
    junk: () => mailbox.junkThread(1, CONVERSATION),
    'not junk': () => mailbox.notJunkThread(1, CONVERSATION),
    'delete for good': () => mailbox.deleteForever(1, CONVERSATION),
  };
  // One after the other, each against the same stale row. The name tells which action failed to
  // refuse.
  for (const [name, move] of Object.entries(moves)) await assert.rejects(move(), { code: 'STALE_FOLDER' }, name);
  // Marks do not reject as moves do: they are kept here, and the answer says that the server was
  // not told.
  assert.equal((await mailbox.setStarred(1, CONVERSATION)).server, false);
  assert.deepEqual(await mailbox.markThreadRead(1, CONVERSATION), { changed: 1, server: false });
  assert.deepEqual(await mailbox.markUnread(1, CONVERSATION), { changed: 1, server: false });
  assert.deepEqual(subjectsAt('Papierkorb'), [2]);
  // Message 2 now has the number that the marks were meant for, so a flag on it would mean that
  // the uidvalidity was ignored.
  assert.equal(imap.folder('Papierkorb').messages[0]?.flags.size, 0);
  assert.deepEqual(held(), ['Papierkorb 1', 'Papierkorb 2']);
  // The refused junk action must not leave a rule for the sender behind.
  assert.deepEqual(mailbox.rules(), []);
});

test('for good goes only what lies in a bin, under the numbering it was read with', async (t) => {
  const { mailbox, imap, deliver, fetch, subjectsAt, held } = await setUp(t);
  deliver();
  deliver({ folder: 'Papierkorb' });
  deliver({ folder: 'Papierkorb', joins: false });
  deliver({ folder: 'Werbung' });
  await fetch();
  const { uidvalidity } = imap.folder('Papierkorb');
  // Left over from an earlier numbering: its number now belongs to another conversation's message.
  mailbox.store.putMessage({
    accountId: 1,
    folder: 'Papierkorb',
    uidvalidity: uidvalidity - 1,
    uid: 2,
    subject: '5',
    inReplyTo: CONVERSATION,
    dateUtc: Date.now() + 60_000,
  });

  // The bin's messages are deleted in groups of one uidvalidity. Message 2 goes under the current
  // numbering; the group of the leftover row is then refused, and the call ends before it gets to
  // Werbung.
  await assert.rejects(mailbox.deleteForever(1, CONVERSATION), { code: 'STALE_FOLDER' });
  // In the current numbering UID 2 is message 3, which is still there. Message 1 is in no bin and
  // was not considered.
  assert.deepEqual([subjectsAt('Papierkorb'), subjectsAt('INBOX')], [[3], [1]]);
  mailbox.store.db.exec("DELETE FROM messages WHERE subject = '5'");
  // Only message 4 in Werbung is left to delete, as message 2 went in the refused call.
  assert.deepEqual(await mailbox.deleteForever(1, CONVERSATION), { deleted: 1 });
  assert.deepEqual([subjectsAt('Werbung'), held()], [[], ['INBOX 1', 'Papierkorb 3']]);
  const bytes = mailbox.store.db.prepare('SELECT COUNT(*) FROM blobs').pluck();
  // The two are the bytes of messages 1 and 3.
  assert.equal(bytes.get(), 2, 'bytes of a deleted message stayed');
  await assert.rejects(mailbox.deleteForever(1, CONVERSATION), { code: 'NOT_IN_TRASH' });

  // Not awaited, so the delete below reads its rows while they still say Papierkorb. By its turn
  // the message has been moved to INBOX, and it must be judged by that place.
  const rescued = mailbox.moveThread(1, '<3@x>', 'INBOX');
  await assert.rejects(mailbox.deleteForever(1, '<3@x>'), { code: 'NOT_IN_TRASH' });
  assert.equal((await rescued).moved, 1);
});

test('what the server no longer has is kept, told apart, and dealt with on this computer alone', async (t) => {
  const { mailbox, imap, deliver, fetch, held, subjectsAt } = await setUp(t);
  for (let count = 0; count < 3; count += 1) deliver();
  await fetch();
  const gone = () => mailbox.conversation(1, CONVERSATION).map((message) => message.gone === true);
  // Removed on the server alone; the local store still believes that message 1 is in INBOX.
  imap.folder('INBOX').messages.splice(0, 1);
  // It learns by the move itself, before it has looked through the folder again.
  assert.deepEqual(await mailbox.moveThread(1, CONVERSATION, 'Archive'), { moved: 2, folder: 'Archive' });
  // The two moved rows are gone until Archive is fetched. Message 1 was not found by the move, so
  // its row stays and is marked as gone.
  assert.deepEqual([held(), gone()], [['INBOX 1'], [true]]);
  await fetch();
  assert.deepEqual(
    [held(), gone()],
    [
      ['INBOX 1', 'Archive 2', 'Archive 3'],
      [true, false, false],
    ],
  );
  assert.deepEqual(await mailbox.deleteThread(1, CONVERSATION), { moved: 2, trash: 'Papierkorb' });
  assert.deepEqual([subjectsAt('Papierkorb'), held()], [[2, 3], ['INBOX 1']]);

  const asked = imap.commands.length;
  const words = { code: 'GONE_FROM_SERVER', message: /only on this computer/ };
  await assert.rejects(mailbox.moveThread(1, CONVERSATION, 'Archive'), words);
  await assert.rejects(mailbox.deleteThread(1, CONVERSATION), words);
  await assert.rejects(mailbox.junkThread(1, CONVERSATION), words);
  // True although no command is sent: the server has none of these messages, so there is nothing
  // it would need to hear.
  assert.deepEqual(await mailbox.markThreadRead(1, CONVERSATION), { changed: 1, server: true });
  // With every message gone from the server the rows are dropped here, and no bin is asked for.
  assert.deepEqual(await mailbox.deleteForever(1, CONVERSATION), { deleted: 1 });
  assert.deepEqual([held(), imap.commands.length], [[], asked]);
});

test('what the person did with a conversation is not undone by a move that a rule still owes', async (t) => {
  const { mailbox, deliver, fetch, subjectsAt } = await setUp(t);
  // Puts a move into the queue as a rule would, without carrying it out.
  const owe = (target: string) =>
    mailbox.store.queueRuleAction({
      accountId: 1,
      threadId: CONVERSATION,
      action: 'move',
      target,
      byRule: 'r',
      now: 1,
    });
  deliver();
  await fetch();
  owe('Archive');
  await mailbox.deleteThread(1, CONVERSATION);
  await fetch();
  await fetch();
  // Deleting also forgets the queued move. Had it stayed in the queue, a later fetch could have
  // taken the message on to Archive.
  assert.deepEqual(subjectsAt('Papierkorb'), [1]);
  owe('Archive');
  // The same for not junk, which brings the message back from the bin to INBOX while another move
  // is queued.
  await mailbox.notJunkThread(1, CONVERSATION);
  await fetch();
  await fetch();
  assert.deepEqual(subjectsAt('INBOX'), [1]);
});

test('read marks and stars change here first, and the server hears of each message', async (t) => {
  const { mailbox, imap, deliver, fetch, lines } = await setUp(t);
  const [first, second] = [deliver(), deliver()];
  await fetch();
  const { store } = mailbox;
  const flags = () => store.threadMessages({ accountId: 1, threadId: CONVERSATION }).map((message) => message.flags);
  const { uidvalidity } = imap.folder('INBOX');
  // Makes message 1 read here only, with Seen written without its backslash, to show that both
  // spellings count as read.
  store.setFlags({ accountId: 1, folder: 'INBOX', uidvalidity, uid: 1, flags: ['Seen', '\\Answered'] });

  assert.deepEqual(await mailbox.markThreadRead(1, CONVERSATION), { changed: 1, server: true });
  assert.deepEqual(flags(), ['["Seen","\\\\Answered"]', '["\\\\Seen"]']);
  // Nothing was unread, so this is answered without asking the server.
  assert.deepEqual(await mailbox.markThreadRead(1, CONVERSATION), { changed: 0, server: true });
  await mailbox.setStarred(1, CONVERSATION);
  // Message 1 has the server's Seen flag too, although it was already read here: once one message
  // changes, the whole conversation is sent.
  assert.deepEqual([...first.flags, ...second.flags], ['\\Seen', '\\Flagged', '\\Seen', '\\Flagged']);

  // The next deed has to log in again, and from here on every login is refused.
  mailbox.deeds.hangUp();
  imap.when(/LOGIN|AUTHENTICATE/, { refuse: 'Later' });
  assert.deepEqual(await mailbox.markUnread(1, CONVERSATION), { changed: 2, server: false });
  // Both spellings of Seen are removed and the other flag is kept, though the server could not be
  // told.
  assert.deepEqual(flags(), ['["\\\\Answered"]', '[]']);
  assert.match(lines.at(-1) ?? '', /^could not mark unread on the server: ./);
});

test('a mark on a message that a phone has just moved stays, and nobody is told that the server has it', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  deliver().flags.add('\\Seen');
  await fetch();
  // Moves the message on the server without telling the mailbox, with its Seen flag, as another
  // mail program would.
  for (const { raw, flags } of imap.folder('INBOX').messages.splice(0)) imap.deliver('Archive', raw, { flags });
  assert.equal((await mailbox.markUnread(1, CONVERSATION)).server, false);
  await fetch();
  const [held] = mailbox.store.threadMessages({ accountId: 1, threadId: CONVERSATION });
  // The copy in Archive is still read on the server. The local unread mark must win over it when
  // the message is fetched in its new place.
  assert.deepEqual([held?.folder, held?.flags], ['Archive', '[]']);
});

test('junk takes what others wrote and remembers the sender as a rule, and not junk undoes both', async (t) => {
  const { mailbox, deliver, fetch, subjectsAt } = await setUp(t);
  deliver({ from: 'early@example.net' });
  deliver({ from: 'Bob <BOB@example.net>' });
  deliver({ from: 'ann@example.org' });
  await fetch();

  // Messages 1 and 2 move, and message 3 does not because the person wrote it. The sender
  // remembered is that of message 2, the later of the two, in lower case.
  const junked = { moved: 2, junk: 'Werbung', sender: 'bob@example.net', remembered: true };
  assert.deepEqual(await mailbox.junkThread(1, CONVERSATION), junked);
  assert.deepEqual([subjectsAt('Werbung'), subjectsAt('INBOX')], [[1, 2], [3]]);
  await fetch();
  // Nothing is left to move and the rule exists already, so the second call changes nothing and
  // still names the sender.
  assert.deepEqual(await mailbox.junkThread(1, CONVERSATION), { ...junked, moved: 0, remembered: false });
  assert.deepEqual(mailbox.rules(), [
    {
      id: 'junk:1:bob@example.net',
      name: 'Junk: bob@example.net',
      enabled: true,
      stop: true,
      accountId: 1,
      match: 'all',
      when: [{ field: 'from', op: 'address', value: 'bob@example.net' }],
      then: [{ action: 'move', folder: 'Werbung' }],
    },
  ]);
  const undone = { moved: 2, sender: 'bob@example.net', forgotten: true };
  assert.deepEqual(await mailbox.notJunkThread(1, CONVERSATION), undone);
  // The messages that came back stand behind message 3, which had stayed in INBOX.
  assert.deepEqual([subjectsAt('INBOX'), mailbox.rules()], [[3, 1, 2], []]);

  await fetch();
  mailbox.setRules(Array(200).fill({}));
  // With 200 rules in place the junk action still succeeds, but adds no rule for the sender.
  assert.equal((await mailbox.junkThread(1, CONVERSATION)).remembered, false);
});

test('everything open from one sender is Done, and nothing that was settled or is from a longer address', async (t) => {
  const { mailbox, deliver, fetch } = await setUp(t);
  // The third address would match if the underscore were read as a wildcard. The fourth and fifth
  // contain the whole address within a longer one, so the query finds them and the exact
  // comparison afterwards drops them.
  for (const from of [
    'a_b@x.test',
    'A_B <A_b@X.test>',
    'aab@x.test',
    'za_b@x.test',
    'a_b@x.test.example',
    'a_b@x.test',
  ]) {
    deliver({ from, joins: false });
  }
  await fetch();
  const { store } = mailbox;
  store.setDone({ accountId: 1, threadId: '<6@x>', done: true, at: 5 });
  // Message 6 is from the same sender but was Done before, so it is not in the answer; taking Done
  // off the listed threads will not reopen it.
  assert.deepEqual(mailbox.doneFromSender(1, ' A_B@x.test '), { threadIds: ['<1@x>', '<2@x>'] });
  const done = store.db.prepare('SELECT subject FROM messages WHERE done_at IS NOT NULL ORDER BY subject').pluck();
  assert.deepEqual(done.all(), ['1', '2', '6']);
  // A bare domain has no @ and matches nobody, though every sender above contains it.
  assert.deepEqual(mailbox.doneFromSender(1, 'x.test'), { threadIds: [] });
});

test('a list is left at the address that its message names, and only by the one-click request', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  const oneClick = 'List-Unsubscribe-Post: List-Unsubscribe=One-Click';
  const way = (address: string) => `List-Unsubscribe: <mailto:off@news.example>, <${address}>`;
  // One good offer, one without the one-click header, and one that points into a private network.
  const headers = [
    [way('https://news.example/off?me'), oneClick],
    [way('https://news.example/off?me')],
    [way('https://192.168.1.1/off'), oneClick],
  ];
  for (const lines of headers) deliver({ headers: lines });
  await fetch();
  const asked: unknown[] = [];
  const options = {
    fetch: async (address: unknown) => {
      asked.push(address);
      return new Response(null, { status: 202 });
    },
  };
  const { uidvalidity } = imap.folder('INBOX');
  // There is no message with UID 4, which gives the last answer, missing.
  const answers = [1, 2, 3, 4].map((uid) => leaveList(mailbox, 1, { folder: 'INBOX', uidvalidity, uid }, options));
  assert.deepEqual(await Promise.all(answers), [
    { ok: true, status: 202, host: 'news.example' },
    { ok: false, status: 0, why: 'not-one-click' },
    { ok: false, status: 0, why: 'unsafe', host: '192.168.1.1' },
    { ok: false, status: 0, why: 'missing' },
  ]);
  // The three refusals were decided before any request was made.
  assert.deepEqual(asked, ['https://news.example/off?me']);
});
