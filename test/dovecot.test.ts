/*
 * Drives ImapClient and SyncEngine against a running Dovecot and compares what the server answers
 * with what the in-memory Store holds. Each test starts its own server and store, so UIDs count
 * from 1 and can be written out as numbers. Within a test the steps build on one another: an
 * append, move or deletion put in between shifts the UIDs and counts expected further down. The
 * first test takes one client through its operations, the second lets two clients share a mailbox.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Store } from '@veltrane/desktop-core';
import { SyncEngine } from '../src/sync/engine.ts';
import { ImapClient } from '../src/sync/imap.ts';
import { trustTestServers } from './support/certificate.ts';
import { Dovecot, whyNoDovecot } from './support/dovecot.ts';

const mail = (subject: string, body = 'words') =>
  Buffer.from(
    `From: Ann <ann@example.org>\r\nMessage-ID: <${subject}@example.org>\r\nSubject: ${subject}\r\n\r\n${body}\r\n`,
  );

// A reason from whyNoDovecot becomes the skip message; null or undefined turns into false and the
// test runs.
test('a real mail server is filled, fetched, searched, tidied and emptied', {
  skip: whyNoDovecot() ?? false,
}, async (t) => {
  trustTestServers();
  await using dovecot = await Dovecot.start();
  const signIn = (pass = 'secret') =>
    new ImapClient({ host: 'localhost', port: dovecot.port, secure: false, user: 'ann', pass });
  const client = signIn();
  t.after(() => client.close());
  const store = new Store(':memory:');
  const accountId = store.addAccount('ann@example.org');
  // A new engine for each call: what one sync knows of the last has to come from the store or the
  // client.
  const sync = (folder: string) => new SyncEngine({ store, client, accountId }).syncFolder(folder);
  const held = (folder: string) =>
    store.db
      .prepare('SELECT uid, uidvalidity, subject, from_addr, blob_hash FROM messages WHERE folder = ? ORDER BY uid')
      .all(folder) as { uid: number; uidvalidity: number; subject: string; from_addr: string; blob_hash: string }[];

  // The host is localhost, neither Google nor Microsoft, so refusedPassword falls through to its
  // general answer, AUTH_FAILED.
  await assert.rejects(signIn('wrong').connect(), { code: 'AUTH_FAILED' });

  // "{5}" looks like the announcement of an IMAP literal, and the body leaves ASCII. The stored
  // blob is compared with this buffer byte for byte, so a misread length or a changed encoding
  // shows.
  const odd = mail('odd', 'no line end, bytes \xff and a "{5}"');
  await client.appendMessage('INBOX', odd, []);
  for (let count = 1; count <= 120; count += 1) await client.appendMessage('INBOX', mail(`n${count}`));
  const { fetched, complete } = await sync('INBOX');
  assert.deepEqual([fetched, complete], [121, true]);
  const [first, second] = held('INBOX');
  assert.ok(first && second);
  assert.deepEqual(
    [first.subject, first.from_addr, store.getBlob(first.blob_hash)],
    ['odd', 'Ann <ann@example.org>', odd],
  );
  const { uidvalidity } = first;

  // The odd message was appended first, hence UID 1, and with an empty flag list, hence unseen.
  assert.deepEqual(await client.searchServer('INBOX', { subject: 'odd', seen: false }), { uids: [1], uidvalidity });
  assert.deepEqual(await client.searchServer('INBOX', { text: 'Größe' }), { uids: [], uidvalidity });
  await client.markSeen('INBOX', 1, { uidvalidity });
  await client.setFlag('INBOX', 1, '\\Flagged', true, { uidvalidity });
  assert.deepEqual((await client.searchServer('INBOX', { flagged: true, seen: true })).uids, [1]);
  // A UID means something only together with its UIDVALIDITY. Under another one, UID 1 could be a
  // different message, so the change has to be rejected rather than made.
  await assert.rejects(client.markSeen('INBOX', 1, { uidvalidity: uidvalidity + 1 }), { code: 'STALE_FOLDER' });

  // The name has a level, spaces, letters outside ASCII and an ampersand, which is the escape
  // character in IMAP's own encoding of folder names.
  await client.createFolder('Work/Größe & Maß');
  await assert.rejects(client.createFolder('Work/Größe & Maß'), { code: 'CREATE_FAILED' });
  // The move answers with the message's new UID and UIDVALIDITY. The sync after it has to store
  // the row under just those numbers.
  const moved = await client.moveMessage('INBOX', 1, 'Work/Größe & Maß', { uidvalidity });
  await sync('Work/Größe & Maß');
  assert.deepEqual(
    held('Work/Größe & Maß').map((row) => [row.uid, row.uidvalidity, row.subject]),
    [[moved.uid, moved.uidvalidity, 'odd']],
  );
  assert.deepEqual(await client.folderStatus('Work/Größe & Maß'), { messages: 1 });
  await assert.rejects(client.folderStatus('Nowhere'), { code: 'STATUS_FAILED' });

  assert.deepEqual(await client.findOrCreateSent(), { folder: 'Sent', created: false });
  await client.appendMessage('Sent', mail('gone'));
  assert.deepEqual(await client.searchByMessageId('Sent', '<gone@example.org>'), [1]);
  assert.deepEqual(await client.searchByMessageId('Sent', '<never@example.org>'), []);

  assert.equal(await client.findTrash(), 'Trash');
  // 121 messages less the one moved away leaves 120. The folder is then empty, and markAllSeen
  // answers false.
  assert.equal(await client.deleteForever('INBOX', await client.allUids('INBOX')), 120);
  assert.equal(await client.markAllSeen('INBOX'), false);
  await client.renameFolder('Work/Größe & Maß', 'Done');
  await client.deleteFolder('Done');
  const names = (await client.listAllFolders()).map(({ name, specialUse, selectable }) => [
    name,
    specialUse,
    selectable,
  ]);
  // The default sort compares each row as text, which begins with the folder name.
  assert.deepEqual(names.sort(), [
    ['INBOX', null, true],
    ['Sent', '\\Sent', true],
    ['Trash', '\\Trash', true],
  ]);
});

test('a real mail server: a tidied folder comes whole, and what another program does in it is followed', {
  skip: whyNoDovecot() ?? false,
}, async (t) => {
  trustTestServers();
  await using dovecot = await Dovecot.start();
  const connect = () => {
    const client = new ImapClient({
      host: 'localhost',
      port: dovecot.port,
      secure: false,
      user: 'bob',
      pass: 'secret',
    });
    t.after(() => client.close());
    return client;
  };
  // Two connections to one mailbox: phone plays the other program, and client is the one the
  // engine syncs through.
  const [phone, client] = [connect(), connect()];
  const store = new Store(':memory:');
  const accountId = store.addAccount('bob@example.org');
  const look = async (limit = 100) => {
    const engine = new SyncEngine({ store, client, accountId });
    const [inbox] = await engine.syncAll({ limit, only: ['INBOX'] });
    return [inbox?.fetched, engine.followed];
  };
  // pluck gives the first column alone, so the results are plain lists of values. A condition of
  // '1' matches every row, absent ones included.
  const held = (columns: string, where: string) =>
    store.db.prepare(`SELECT ${columns} FROM messages WHERE ${where} ORDER BY uid`).pluck().all();

  for (let count = 1; count <= 300; count += 1) await phone.appendMessage('INBOX', mail(`n${count}`), []);
  const numbers = await phone.allUids('INBOX');
  await phone.deleteForever(
    'INBOX',
    numbers.filter((uid) => uid % 2 === 1),
  );
  // Deleting the odd UIDs leaves 150 messages, 2 to 300. With a limit of 100, lowerEnd asks for
  // position 150 - 100 + 1 = 51, which is UID 102. The look stands first in the array because the
  // held calls read what it stored.
  assert.deepEqual([await look(), held('uid', '1').length, held('uid', '1')[0]], [[100, 0], 100, 102]);
  // The same limit keeps the measured end and fetches nothing. At 150 the window grows by 50: 100
  // inside and 50 more make 150, all that exist, so the end drops to 1.
  assert.deepEqual(
    [await look(), await look(150)],
    [
      [0, 0],
      [50, 0],
    ],
  );

  const { uidvalidity } = await phone.openFolder('INBOX');
  await phone.markSeen('INBOX', 104, { uidvalidity });
  await phone.setFlag('INBOX', 106, '\\Flagged', true, { uidvalidity });
  await phone.appendMessage('INBOX', mail('another'), []);
  // One new message is fetched, and the two flag changes are followed without a fetch.
  assert.deepEqual(await look(150), [1, 2]);
  await phone.deleteForever('INBOX', [2, 300]);
  await phone.moveMessage('INBOX', 200, 'Trash', { uidvalidity });
  // Two deletions and one move make three. The next look counts none of them again.
  assert.deepEqual(await look(150), [0, 3]);
  assert.deepEqual(await look(150), [0, 0]);
  // Messages gone from the folder keep their rows and are marked absent.
  assert.deepEqual(
    [held('uid', "flags LIKE '%Seen%'"), held('uid', 'starred'), held('uid', 'absent')],
    [[104], [106], [2, 200, 300]],
  );
});
