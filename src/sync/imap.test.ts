/*
 * Drives a real `ImapClient` over a socket against a scripted server and checks both what the
 * client answers and which commands reached the server. `setUp` gives a test its own server and
 * client, so messages, refusals and the command log are not shared between tests. The certificates
 * trusted by default are shared, so a test that changes them has to put them back. The client
 * connects at its first call, which is why few tests call `connect` themselves. Folder numbering
 * is predictable: INBOX has UIDVALIDITY 1000, the first folder added after it 1001, and messages
 * count up from UID 1.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { setDefaultCACertificates } from 'node:tls';
import { inspect } from 'node:util';
import { trustTestServers } from '../../test/support/certificate.ts';
import { FakeImap, type FakeImapOptions } from '../../test/support/fake-imap.ts';
import { type ConnectDetails, ImapClient, ImapError } from './imap.ts';

// Has to come before the first connection: without it the certificates of the test servers are
// refused, as the first test shows on purpose.
trustTestServers();

const PASSWORD = 'correct horse';
/**
 * The UIDVALIDITY that INBOX starts with. After `renumber` the same value is out of date, which
 * the test of stale numbers relies on.
 */
const NUMBERED = { uidvalidity: 1000 };
const mail = (subject: string) => `From: ann@example.org\r\nSubject: ${subject}\r\n\r\nwords`;

/**
 * One options object feeds both the server and the client. It is spread last, so a test can
 * replace the address, the user or the password as well.
 */
async function setUp(t: TestContext, options: FakeImapOptions & Partial<ConnectDetails> = {}) {
  const imap = await FakeImap.start(options);
  const client = new ImapClient({ ...imap.address, user: 'me', pass: PASSWORD, ...options });
  // Runs after a failed test too. The client goes first, so that it can still take its leave of a
  // server that is there.
  t.after(async () => {
    await client.close();
    await imap[Symbol.asyncDispose]();
  });
  // Filters the log afresh at each call, so a later call sees later commands. Commands are logged
  // without their tag, hence patterns such as `^SELECT`.
  const asked = (pattern: RegExp) => imap.commands.filter((command) => pattern.test(command));
  return { imap, client, asked };
}

test('a password leaves only for a server that proved itself, over a protected connection', async (t) => {
  const given: string[] = [];
  // `push` answers the new length, which is at least 1, so this server accepts whatever secret it
  // gets and keeps a record of it.
  const accept = ({ secret }: { secret: string }) => Boolean(given.push(secret)) as true;
  const bare = await setUp(t, { protection: 'none', accept });
  await assert.rejects(bare.client.connect(), { code: 'CONNECT_FAILED' });

  // With no authority trusted, the server's certificate cannot be verified. The `after` hook
  // restores trust even if an assertion below fails; otherwise the following tests would fail with
  // it.
  setDefaultCACertificates([]);
  t.after(trustTestServers);
  for (const protection of ['tls', 'starttls'] as const) {
    const { client } = await setUp(t, { protection, accept });
    await assert.rejects(client.connect(), { code: 'INSECURE_CERTIFICATE' });
  }
  // Covers the three attempts above together: no encryption, and an unverified certificate with
  // either way of encrypting.
  assert.deepEqual(given, []);

  // The counterpart: once the certificate is trusted, the same two protections let the password
  // through, once per connection. This also proves that `accept` would have recorded a password
  // sent too early.
  trustTestServers();
  for (const protection of ['tls', 'starttls'] as const)
    await (await setUp(t, { protection, accept })).client.connect();
  assert.deepEqual(given, [PASSWORD, PASSWORD]);
});

test('a refused sign-in is explained, hangs up at once and tells the password to nobody', async (t) => {
  const { imap, client } = await setUp(t, { accept: () => '[AUTHENTICATIONFAILED] Invalid credentials' });
  // `openFolder` connects first, so the refused sign-in comes out of an ordinary call under its
  // own code and not as `FOLDER_OPEN_FAILED`.
  const failure = await client.openFolder('INBOX').catch((error: unknown) => error);
  assert.ok(failure instanceof ImapError);
  assert.equal(failure.code, 'AUTH_FAILED');
  // Prints nested and non-enumerable properties too, so a password left in the cause of an error
  // or in an options object would show up here.
  assert.ok(!inspect([failure, client], { depth: 20, showHidden: true }).includes(PASSWORD));
  assert.ok(!imap.commands.includes('LOGOUT'));

  // Accepts nothing but the token. The client made by `setUp` carries a password, so a second one
  // is built with `accessToken` alone; no hook knows of it, so it is closed by hand.
  const key = await setUp(t, {
    accept: ({ mechanism, secret }) => (mechanism === 'XOAUTH2' && secret === 'key') || 'No',
  });
  const signedIn = new ImapClient({ ...key.imap.address, user: 'me', accessToken: 'key' });
  await signedIn.connect();
  await signedIn.close();
});

test('trouble that comes when nobody asks anything is noted, and ends no process', async (t) => {
  // The limit counts while connecting as well, which a busy machine may take its time for.
  const { client } = await setUp(t, { timeoutMs: 2000 });
  await client.openFolder('INBOX');
  // Polls without sending anything, so the timeout strikes while no request is waiting that could
  // carry the error.
  while (client.lastSocketError === null) await pause(10);
  assert.equal(client.lastSocketError, 'ETIMEOUT');
  await assert.rejects(client.fetchRange('INBOX', 1, 50), { code: 'FETCH_FAILED' });
});

test('every refusal is an error, never an empty result and never a thing done', async (t) => {
  const { imap, client } = await setUp(t);
  for (const name of ['Trash', 'Archive']) imap.addFolder(name);
  imap.deliver('INBOX', mail('one'));
  // Each row holds the command to refuse, the code expected and the call that sends it.
  // `markAllSeen` stands twice, since it can fail at opening or at storing. `/^nothing/` matches
  // no command: there the server itself refuses, because Archive exists already. The later rows
  // need Archive, which stays because the move, rename and delete are refused.
  const cases: [on: RegExp, code: string, call: () => Promise<unknown>][] = [
    [/^EXAMINE/, 'FOLDER_OPEN_FAILED', () => client.openFolder('INBOX')],
    [/^SELECT/, 'FOLDER_OPEN_FAILED', () => client.markAllSeen('INBOX')],
    [/^UID FETCH/, 'FETCH_FAILED', () => client.fetchRange('INBOX', 1, 50)],
    [/^LIST/, 'LIST_FAILED', () => client.findTrash()],
    [/^UID SEARCH/, 'SEARCH_REFUSED', () => client.searchByMessageId('INBOX', '<a@b>')],
    [/^UID SEARCH/, 'SEARCH_REFUSED', () => client.searchServer('INBOX', { text: 'a' })],
    [/^UID SEARCH/, 'SEARCH_REFUSED', () => client.allUids('INBOX')],
    [/^APPEND/, 'APPEND_FAILED', () => client.appendMessage('INBOX', 'x')],
    [/^UID STORE/, 'FLAG_REFUSED', () => client.markSeen('INBOX', 1, NUMBERED)],
    [/^UID STORE/, 'FLAG_REFUSED', () => client.setFlag('INBOX', 1, '\\Flagged', false, NUMBERED)],
    [/^STORE/, 'FLAG_REFUSED', () => client.markAllSeen('INBOX')],
    [/^UID MOVE/, 'MOVE_REFUSED', () => client.moveMessage('INBOX', 1, 'Archive', NUMBERED)],
    [/^UID EXPUNGE/, 'DELETE_REFUSED', () => client.deleteForever('INBOX', [1])],
    [/^CREATE/, 'CREATE_FAILED', () => client.createFolder('New')],
    [/^nothing/, 'CREATE_FAILED', () => client.createFolder('Archive')],
    [/^RENAME/, 'RENAME_FAILED', () => client.renameFolder('Archive', 'New')],
    [/^STATUS/, 'STATUS_FAILED', () => client.folderStatus('Archive')],
    [/^DELETE/, 'DELETE_FAILED', () => client.deleteFolder('Archive')],
  ];
  for (const [on, code, call] of cases) {
    // The refusal is lifted again after each row, so the next one meets its own alone. One client
    // serves all rows, so a refusal must leave the connection usable.
    imap.when(on, { refuse: 'Not now' });
    await assert.rejects(call(), { name: 'ImapError', code }, `${on}`);
    imap.recover();
  }
  // Neither 0 nor 2: the refused move and deletion took nothing away, and the refused append added
  // nothing.
  assert.equal(imap.folder('INBOX').messages.length, 1);

  // The library answers alike when the connection is lost.
  imap.when(/^UID STORE/, { dropAfter: 0 });
  // A different code from `FLAG_REFUSED`: here the server never said no, so a caller cannot know
  // whether the change was made.
  await assert.rejects(client.markSeen('INBOX', 1, NUMBERED), { code: 'FLAG_FAILED' });
});

test('nothing is changed under a number that means another message by now', async (t) => {
  const { imap, client, asked } = await setUp(t);
  imap.addFolder('Archive');
  for (const subject of ['one', 'two']) imap.deliver('INBOX', mail(subject));
  // The client has seen the folder under 1000 before it is renumbered, so a remembered UIDVALIDITY
  // would wrongly let the calls through.
  await client.openFolder('INBOX');
  imap.renumber('INBOX');
  const calls = [
    () => client.markSeen('INBOX', 1, NUMBERED),
    () => client.setFlag('INBOX', 1, '\\Flagged', true, NUMBERED),
    () => client.moveMessage('INBOX', 1, 'Archive', NUMBERED),
    () => client.deleteForever('INBOX', [1], NUMBERED),
  ];
  for (const call of calls) await assert.rejects(call(), { code: 'STALE_FOLDER' });
  // The pattern has no anchor, so it finds `UID STORE` and `UID MOVE` too: the calls stopped
  // before sending any change.
  assert.deepEqual(asked(/STORE|MOVE|EXPUNGE/), []);
});

test('a message is read, starred, moved and found again under its new number', async (t) => {
  // The second round offers neither extension, so the client must move by other commands and find
  // out the new UID without being told.
  for (const capabilities of [['UIDPLUS', 'MOVE'], []]) {
    const { imap, client, asked } = await setUp(t, { capabilities });
    // Starting at 7 makes the new UID differ from the old one, 1, so an answer that merely repeats
    // the old number fails.
    imap.addFolder('Archive', { uidnext: 7 });
    // This is the server's own set of flags, not a copy, so it shows what the client changes
    // later.
    const { flags } = imap.deliver('INBOX', mail('one'));
    // Another program marked this one as deleted, and has not emptied the folder yet.
    imap.deliver('INBOX', mail('two'), { flags: new Set(['\\Deleted']) });
    await client.markSeen('INBOX', 1, NUMBERED);
    await client.setFlag('INBOX', 1, '\\Flagged', true, NUMBERED);
    assert.deepEqual([...flags], ['\\Seen', '\\Flagged']);
    assert.deepEqual(await client.moveMessage('INBOX', 1, 'Archive', NUMBERED), {
      moved: true,
      uid: 7,
      uidvalidity: 1001,
    });
    assert.equal(asked(/^SELECT/).length, 1, 'changes in one folder open it once');
    // Finding it with `seen: true` shows that the flag travelled along with the message.
    assert.deepEqual(await client.searchServer('Archive', { subject: 'one', seen: true }), {
      uids: [7],
      uidvalidity: 1001,
    });
    const again = await client.moveMessage('INBOX', 1, 'Archive', NUMBERED);
    assert.equal(again.moved, false, 'it is there no more');
    // A plain EXPUNGE would have removed this message as well, since it carries `\Deleted`. It
    // must stay, mark included.
    const [other] = imap.folder('INBOX').messages;
    assert.deepEqual([other?.uid, [...(other?.flags ?? [])]], [2, ['\\Deleted']]);
  }
});

test('a server without MOVE that keeps the original keeps no copy, unless the connection is lost', async (t) => {
  const { imap, client } = await setUp(t, { capabilities: ['UIDPLUS'] });
  const archive = imap.addFolder('Archive');
  const { flags } = imap.deliver('INBOX', mail('one'));
  // Refused once only, so that the client can still expunge its copy from Archive afterwards.
  imap.when(/^UID EXPUNGE/, { refuse: 'Not yours' }, 1);
  await assert.rejects(client.moveMessage('INBOX', 1, 'Archive', NUMBERED), { code: 'MOVE_REFUSED' });
  // The original is there without a leftover `\Deleted`, which would let the next program that
  // empties the folder remove it.
  assert.deepEqual([imap.folder('INBOX').messages.length, archive.messages, [...flags]], [1, [], []]);

  imap.when(/^UID STORE/, { dropAfter: 0 });
  await assert.rejects(client.moveMessage('INBOX', 1, 'Archive', NUMBERED), { code: 'MOVE_FAILED' });
  // The copy was made before the connection broke and can no longer be taken back. Mail in two
  // places is accepted here, mail in none is not.
  assert.deepEqual([imap.folder('INBOX').messages.length, archive.messages.length], [1, 1]);
});

test('mail is read under numbers that last, also where only opening for change fixes them', async (t) => {
  const { imap, client } = await setUp(t, { numbersAtSelect: true });
  const subjects = async () => (await client.fetchRange('INBOX', 1, 9)).map(({ uid, subject }) => `${uid} ${subject}`);
  for (const subject of ['one', 'two']) imap.deliver('INBOX', mail(subject));
  // Two messages give `uidnext` 3. Had the folder been opened read-only, this server would not
  // have fixed their numbers yet.
  assert.deepEqual(await client.openFolder('INBOX'), { uidvalidity: 1000, uidnext: 3, exists: 2, modseq: null });
  assert.deepEqual(await subjects(), ['1 one', '2 two']);
  for (const subject of ['three', 'four']) imap.deliver('INBOX', mail(subject));
  assert.equal((await client.openFolder('INBOX')).uidnext, 5);
  await client.deleteForever('INBOX', [4], NUMBERED);
  assert.deepEqual(await subjects(), ['1 one', '2 two', '3 three']);
  // Opening for change could have set `\Seen` while reading; no flag may remain from it.
  assert.ok(imap.folder('INBOX').messages.every(({ flags }) => flags.size === 0));
});

test('deleting for good goes in batches, stops at the first refusal and asks whether all went', async (t) => {
  const { imap, client, asked } = await setUp(t);
  for (let count = 1; count <= 121; count += 1) imap.deliver('INBOX', mail('spam'));
  // `allUids` leaves the folder open for change, which allows `deleteForever` to be called below
  // without a UIDVALIDITY.
  const uids = (await client.allUids('INBOX')).slice(0, 120);
  imap.when(/^UID EXPUNGE 51,/, { refuse: 'Not now' });
  await assert.rejects(client.deleteForever('INBOX', uids), { code: 'DELETE_REFUSED' });
  // Batches hold 50: UIDs 1 to 50 went, the batch from 51 was refused, and the one from 101 was
  // not tried. 121 - 50 = 71.
  assert.equal(imap.folder('INBOX').messages.length, 71);
  imap.recover();
  // Answers 120 although 50 were gone already: it counts the UIDs that no longer exist, not those
  // removed by this call.
  assert.equal(await client.deleteForever('INBOX', uids), 120);
  assert.deepEqual(
    imap.folder('INBOX').messages.map(({ uid }) => uid),
    [121],
  );
  assert.ok(asked(/^UID/).every((command) => command.length < 1000));
  // Neither `'x'` nor 0 is a UID, so nothing is left to do and the missing folder raises no error.
  assert.equal(await client.deleteForever('Nowhere', ['x', 0]), 0);
});

test('messages come whole: those with a broken envelope too, and nothing that was not asked for', async (t) => {
  const { imap, client, asked } = await setUp(t);
  imap.deliver('INBOX', mail('one'), { envelope: '("not a list' });
  // The server mentions in passing that another message was read.
  imap.deliver('INBOX', mail('two'), { envelope: 'NIL)\r\n* 9 FETCH (UID 77 FLAGS (\\Seen))\r\n* 2 FETCH (UID 2' });
  // Subject and sender come through despite the unusable envelopes, and UID 77 is left out. The
  // order of the answer is not relied on, hence the sorting.
  const fetched = await client.fetchRange('INBOX', 1, 50);
  assert.deepEqual(fetched.map(({ uid, subject, from }) => [uid, subject, from]).sort(), [
    [1, 'one', 'ann@example.org'],
    [2, 'two', 'ann@example.org'],
  ]);

  const busy = imap.deliver(
    'INBOX',
    'From: System Administrator <root@localhost>\r\nSubject: message unavailable\r\n\r\n',
  );
  // The server sent a notice in place of the mail. The UID is answered with nulls, so the notice
  // is not taken for the message, and asking again later yields the real one.
  assert.partialDeepStrictEqual(await client.fetchUids('INBOX', [3]), [{ uid: 3, subject: null, source: null }]);
  busy.raw = Buffer.from(mail('three'));
  assert.partialDeepStrictEqual(await client.fetchUids('INBOX', [3]), [{ uid: 3, subject: 'three' }]);

  imap.commands.length = 0;
  // `'5'` repeats 5, and 0, -1 and 2.5 are no UIDs, which leaves 2 and 5. No message has UID 5, so
  // one comes back.
  assert.equal((await client.fetchUids('INBOX', [5, '5', 0, -1, 2.5, 2])).length, 1);
  assert.match(asked(/FETCH/)[0] ?? '', /^UID FETCH 2,5 /);
  const tooMany = Array.from({ length: 51 }, (_, index) => index + 1);
  await assert.rejects(client.fetchUids('INBOX', tooMany), { code: 'TOO_MANY_UIDS' });
  // Still the one FETCH from above: neither the oversized nor the empty request reached the
  // server.
  assert.deepEqual([await client.fetchUids('INBOX', []), asked(/FETCH/).length], [[], 1]);
});

test('a folder that was open is renamed without being closed, which would remove what others marked as deleted', async (t) => {
  const { imap, client, asked } = await setUp(t);
  imap.addFolder('Work');
  imap.deliver('Work', mail('one'), { flags: new Set(['\\Deleted']) });
  // Opens Work for change. From this state, CLOSE would expunge the message marked `\Deleted`.
  await client.markAllSeen('Work');
  assert.equal(await client.revive({ asks: true }), true);
  assert.equal(await client.renameFolder('Work', 'Done'), 'Done');
  assert.deepEqual(asked(/^(CLOSE|UNSELECT)/), []);
  assert.equal(imap.folder('Done').messages.length, 1);
});

test("Trash and Sent are found by mark, then by the name nearest to the top, never among other people's", async (t) => {
  const cases: { folders: [path: string, specialUse?: string][]; trash: string | null; sent: string | null }[] = [
    { folders: [['Trash'], ['Old', '\\TRASH'], ['Sent'], ['Gone', '\\Sent']], trash: 'Old', sent: 'Gone' },
    {
      folders: [['Trash Can'], ['Old/Trash'], ['INBOX.Deleted Items'], ['A/Sent'], ['inbox.sent']],
      trash: 'INBOX.Deleted Items',
      sent: 'inbox.sent',
    },
    { folders: [['Trash Can'], ['Mail/Sent Items'], ['Mail/Unsent']], trash: null, sent: 'Mail/Sent Items' },
    { folders: [['Trash', '\\Archive'], ['All/Trash'], ['All/bob/Sent', '\\Sent']], trash: null, sent: null },
    { folders: [['All/Trash'], ['All/me/old/Trash'], ['All/me/Sent']], trash: 'All/me/old/Trash', sent: 'All/me/Sent' },
  ];
  for (const { folders, trash, sent } of cases) {
    // The person's own folders begin with nothing or `All/me/`, other people's with `All/`. The
    // longest match decides: `All/me/Sent` is own (7 against 4), `All/bob/Sent` is not (0 against
    // 4), even with a mark.
    const namespaces = '(("" "/")("All/me/" "/")) (("All/" "/")) (("" "/"))';
    const { imap, client } = await setUp(t, { namespaces });
    for (const [path, specialUse] of folders) imap.addFolder(path, { specialUse });
    assert.deepEqual([await client.findTrash(), await client.findSent()], [trash, sent]);
    // Must come after the two lookups, since it may create the folder they are expected not to
    // find.
    assert.deepEqual(await client.findOrCreateSent(), { folder: sent ?? 'Sent', created: sent === null });
  }
});

test("paths go to the server as they are, and a bare name is one among the person's own", async (t) => {
  // Own folders begin with `INBOX.` here. `board.Sent` lies outside that and has no mark, so its
  // name does not count and a new `INBOX.Sent` is created instead.
  const { imap, client } = await setUp(t, { namespaces: '(("INBOX." ".")) (("user." ".")) (("" "."))' });
  imap.addFolder('user.bob');
  imap.addFolder('board.Sent');
  imap.deliver('user.bob', mail('one'));
  assert.deepEqual(
    (await client.listFolders()).map(({ name, use }) => [name, use]),
    [
      ['INBOX', null],
      ['user.bob', 'others'],
      ['board.Sent', null],
    ],
  );
  assert.equal((await client.fetchRange('user.bob', 1, 1)).length, 1);
  assert.deepEqual(await client.findOrCreateSent(), { folder: 'INBOX.Sent', created: true });
  assert.equal(await client.createFolder('user.bob.Old'), 'user.bob.Old');
  // The folder created a moment ago is found, so the lookup does not rest on a listing from
  // before.
  assert.equal(await client.findSent(), 'INBOX.Sent');
});

test("folders are listed in the server's order, with those that only hold others apart", async (t) => {
  const { imap, client } = await setUp(t);
  // Being unsubscribed must not hide a folder that holds mail.
  imap.folder('INBOX').subscribed = false;
  imap.addFolder('Work', { selectable: false });
  imap.addFolder('Work/Élan');
  imap.addFolder('Bin', { specialUse: '\\Trash' });
  assert.deepEqual(
    (await client.listFolders()).map(({ name }) => name),
    ['INBOX', 'Work/Élan', 'Bin'],
  );
  const all = await client.listAllFolders();
  assert.deepEqual(
    all.map(({ name, label, selectable }) => [name, label, selectable]),
    [
      ['INBOX', 'INBOX', true],
      ['Work', 'Work', false],
      ['Work/Élan', 'Élan', true],
      ['Bin', 'Bin', true],
    ],
  );
  // Compares the whole object, so a member added to or dropped from the answer fails here.
  assert.deepEqual(all[3], {
    name: 'Bin',
    label: 'Bin',
    delimiter: '/',
    specialUse: '\\Trash',
    selectable: true,
    subscribed: true,
  });
});
