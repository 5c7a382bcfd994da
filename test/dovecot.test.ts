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
  const sync = (folder: string) => new SyncEngine({ store, client, accountId }).syncFolder(folder);
  const held = (folder: string) =>
    store.db
      .prepare('SELECT uid, uidvalidity, subject, from_addr, blob_hash FROM messages WHERE folder = ? ORDER BY uid')
      .all(folder) as { uid: number; uidvalidity: number; subject: string; from_addr: string; blob_hash: string }[];

  await assert.rejects(signIn('wrong').connect(), { code: 'AUTH_FAILED' });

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

  assert.deepEqual(await client.searchServer('INBOX', { subject: 'odd', seen: false }), { uids: [1], uidvalidity });
  assert.deepEqual(await client.searchServer('INBOX', { text: 'Größe' }), { uids: [], uidvalidity });
  await client.markSeen('INBOX', 1, { uidvalidity });
  await client.setFlag('INBOX', 1, '\\Flagged', true, { uidvalidity });
  assert.deepEqual((await client.searchServer('INBOX', { flagged: true, seen: true })).uids, [1]);
  await assert.rejects(client.markSeen('INBOX', 1, { uidvalidity: uidvalidity + 1 }), { code: 'STALE_FOLDER' });

  await client.createFolder('Work/Größe & Maß');
  await assert.rejects(client.createFolder('Work/Größe & Maß'), { code: 'CREATE_FAILED' });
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
  assert.equal(await client.deleteForever('INBOX', await client.allUids('INBOX')), 120);
  assert.equal(await client.markAllSeen('INBOX'), false);
  await client.renameFolder('Work/Größe & Maß', 'Done');
  await client.deleteFolder('Done');
  const names = (await client.listAllFolders()).map(({ name, specialUse, selectable }) => [
    name,
    specialUse,
    selectable,
  ]);
  assert.deepEqual(names.sort(), [
    ['INBOX', null, true],
    ['Sent', '\\Sent', true],
    ['Trash', '\\Trash', true],
  ]);
});
