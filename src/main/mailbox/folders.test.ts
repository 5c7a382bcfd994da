import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FakeImap } from '../../../test/support/fake-imap.ts';
import { servedMailbox } from '../../../test/support/mailbox.ts';

async function setUp(t: TestContext) {
  const opened = await servedMailbox(t);
  const { mailbox, imap } = opened;
  const deliver = (folder: string, subject: string) => imap.deliver(folder, `Subject: ${subject}\r\n\r\nwords`);
  const fetch = () => mailbox.sync(1, { deep: true });
  const held = () =>
    mailbox.store.db
      .prepare("SELECT folder || ' ' || subject FROM messages WHERE absent = 0 ORDER BY folder, subject")
      .pluck()
      .all();
  /** By the mailbox's one rule. */
  const fileInto = (folder: string) => mailbox.setRules([{ accountId: 1, then: [{ action: 'move', folder }] }]);
  const filedInto = () => mailbox.rules()[0]?.then[0]?.folder;
  return { ...opened, deliver, fetch, held, fileInto, filedInto };
}

test('a renamed folder keeps its mail, the folders inside it and its place among the chosen', async (t) => {
  const { mailbox, imap, deliver, fetch, held, fileInto, filedInto } = await setUp(t);
  for (const folder of ['Work', 'Work/Old', 'Work.old', 'Bin', 'Jobs']) {
    imap.addFolder(folder);
    deliver(folder, `in ${folder}`);
  }
  mailbox.setSyncedFolders(1, ['Work', 'Work/Old', 'Work.old', 'Jobs']);
  await fetch();
  mailbox.setAccountPref(1, 'trashFolder', 'Work/Old');
  fileInto('Work/Old');
  // Another program has deleted this folder: what is held of it stands in the way.
  imap.folders.splice(imap.folders.indexOf(imap.folder('Jobs')), 1);

  assert.deepEqual(await mailbox.renameFolder(1, 'Work', ' Jobs '), { renamed: 2, folder: 'Jobs' });
  // This server leaves the inner folder to its client.
  imap.folder('Work/Old').path = 'Jobs/Old';
  assert.deepEqual(held(), ['Jobs in Work', 'Jobs/Old in Work/Old', 'Work.old in Work.old']);
  assert.equal(mailbox.search(1, 'subject:"in Jobs"').hits.length, 1, 'the only copy there is stays');
  assert.deepEqual(mailbox.syncedFolders(1), ['INBOX', 'Jobs', 'Jobs/Old', 'Work.old']);
  assert.equal(mailbox.accountPref(1, 'trashFolder'), 'Jobs/Old');
  assert.equal(filedInto(), 'Jobs/Old');
  deliver('Jobs', 'new');
  assert.equal((await fetch()).fetched, 1);

  imap.when(/^RENAME/, { refuse: 'No' });
  await assert.rejects(mailbox.renameFolder(1, 'Jobs', 'Work'), { code: 'RENAME_FAILED' });
  assert.equal(held()[0], 'Jobs in Work');
});

test('a folder is deleted only when both the server and this computer know it empty', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  const { messages } = imap.addFolder('Old');
  const holds = (count: string) => ({ code: 'NOT_EMPTY', message: new RegExp(`^Old still holds ${count}\\. `) });
  deliver('Old', 'one');
  await fetch();
  deliver('Old', 'two');
  await assert.rejects(mailbox.deleteFolder(1, 'Old'), holds('2 messages'));
  messages.length = 0;
  await assert.rejects(mailbox.deleteFolder(1, 'Old'), holds('1 message'));
  mailbox.store.db.exec('DELETE FROM messages');
  imap.when(/^STATUS/, { refuse: 'Busy' }, 1);
  await assert.rejects(mailbox.deleteFolder(1, 'Old'), { code: 'STATUS_FAILED' });
  assert.ok(!imap.commands.some((command) => command.startsWith('DELETE')));
  assert.deepEqual(await mailbox.deleteFolder(1, ' Old '), { deleted: 'Old' });
  assert.deepEqual(
    (await mailbox.serverFolders(1)).map(({ name }) => name),
    ['INBOX'],
  );
});

test('only the folder that the server itself calls Trash is emptied, of unfetched mail too', async (t) => {
  const { mailbox, imap, deliver, fetch, held } = await setUp(t);
  imap.addFolder('Trash');
  imap.addFolder('Gone', { specialUse: '\\Trash' });
  for (const folder of ['Trash', 'Gone']) deliver(folder, 'old');
  await fetch();
  deliver('Gone', 'new');
  await assert.rejects(mailbox.emptyFolder(1, 'Trash'), { code: 'NOT_A_BIN' });
  imap.when(/^UID STORE/, { refuse: 'No' }, 1);
  await assert.rejects(mailbox.emptyFolder(1, 'Gone'), { code: 'DELETE_REFUSED' });
  assert.deepEqual(held(), ['Gone old', 'Trash old']);
  assert.deepEqual(await mailbox.emptyFolder(1, 'Gone'), { deleted: 2, folder: 'Gone' });
  assert.deepEqual([imap.folder('Gone').messages, held()], [[], ['Trash old']]);
  assert.deepEqual(await mailbox.emptyFolder(1, 'Gone'), { deleted: 0, folder: 'Gone' });
  const bytes = mailbox.store.db.prepare('SELECT COUNT(*) FROM blobs').pluck();
  while (bytes.get() !== 1) await nextTurn();
});

test('a whole folder is marked read by one request, and here also without a server', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  for (let count = 0; count < 120; count += 1) deliver('INBOX', `${count}`);
  await fetch();
  imap.when(/STORE/, { refuse: 'No' }, 1);
  assert.deepEqual(await mailbox.markFolderRead(1, 'INBOX'), { changed: 120, server: false });
  assert.deepEqual(await mailbox.markFolderRead(1, 'INBOX'), { changed: 0, server: true });
  assert.ok(imap.folder('INBOX').messages.every(({ flags }) => flags.has('\\Seen')));
  assert.partialDeepStrictEqual(mailbox.folders(1), [{ name: 'INBOX', total: 120, unread: 0 }]);
  const differing = mailbox.store.db.prepare('SELECT COUNT(*) FROM messages WHERE server_flags <> flags');
  assert.equal(differing.pluck().get(), 0, 'the server is known to have taken it');
});

test('what cannot be a folder, or must stay one, is refused before the server is asked', async (t) => {
  const { mailbox, imap } = await setUp(t);
  const refusals: [string, Promise<unknown>][] = [
    ['NO_NAME', mailbox.createFolder(1, ' ')],
    ['BAD_NAME', mailbox.createFolder(1, 'a\tb')],
    ['BAD_NAME', mailbox.createFolder(1, 'x'.repeat(121))],
    ['NO_NAME', mailbox.renameFolder(1, 'Work', ' ')],
    ['NO_INBOX', mailbox.renameFolder(1, 'Inbox', 'Work')],
    ['NO_NAME', mailbox.deleteFolder(1, '')],
    ['NO_INBOX', mailbox.deleteFolder(1, 'inbox')],
    ['NO_FOLDER', mailbox.markFolderRead(1, '')],
  ];
  for (const [code, refusal] of refusals) await assert.rejects(refusal, { code });
  assert.deepEqual(await mailbox.renameFolder(1, 'Work', ' Work '), { renamed: 0 });
  assert.deepEqual(imap.commands, []);
  assert.deepEqual(await mailbox.createFolder(1, ' Work '), { created: 'Work' });
  assert.equal(imap.folder('Work').messages.length, 0);
});

test('imported mail reaches the server byte for byte, and one refusal stops none of the rest', async (t) => {
  const { mailbox, imap } = await setUp(t);
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-import-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'saved');
  const messages = ['Subject: 1\r\n\r\ncaf\xe9\r\n', 'Subject: 2\r\n\r\nno\r\n', 'Subject: 3\r\n\r\n\x93\xfc\x96{\r\n'];
  const separator = 'From bob@example.net Thu Jan  1 00:00:00 1970\n';
  writeFileSync(file, messages.map((raw) => `${separator}${raw.replaceAll('\r', '')}\n`).join(''), 'latin1');
  imap.when(/^APPEND .*Subject: 2/s, { refuse: 'Too old' });

  const progress: unknown[] = [];
  const onProgress = (step: unknown) => progress.push(step);
  assert.deepEqual(await mailbox.importFile(1, 'INBOX', file, { onProgress }), {
    imported: 2,
    failed: 1,
    total: 3,
    folder: 'INBOX',
    reason: 'Your mail server would not accept a message into INBOX.',
  });
  const arrived = imap.folder('INBOX').messages;
  assert.deepEqual(
    arrived.map(({ raw }) => raw.toString('latin1')),
    [messages[0], messages[2]],
  );
  assert.ok(arrived.every(({ flags }) => flags.has('\\Seen')));
  assert.deepEqual(progress.at(-1), { done: 3, total: 3 });
});

test('a folder that another program renamed goes on being fetched, and no other takes its place', async (t) => {
  const letter = (id: string) => `Subject: ${id}\r\nMessage-ID: <${id}@x>\r\n\r\nwords of ${id}`;
  const cases: [what: string, change: (imap: FakeImap) => void, chosen: string[], lost: string[]][] = [
    [
      'numbered afresh',
      (imap) => {
        imap.folder('Clients').path = 'Customers';
        imap.renumber('Customers');
      },
      ['INBOX', 'Customers'],
      [],
    ],
    [
      'deleted, with a copy of its mail in a folder that was there before',
      (imap) => {
        for (const id of ['1', '2', '3']) imap.deliver('Private', letter(id));
        imap.folders.splice(imap.folders.indexOf(imap.folder('Clients')), 1);
      },
      ['INBOX', 'Clients'],
      ['Clients'],
    ],
    [
      'deleted into Trash',
      (imap) => {
        imap.addFolder('Trash', { specialUse: '\\Trash' });
        imap.folder('Clients').path = 'Trash/Clients';
      },
      ['INBOX', 'Clients'],
      ['Clients'],
    ],
    [
      'deleted, with one message of it in a new folder of the same numbering',
      (imap) => {
        const { uidvalidity } = imap.folder('Clients');
        imap.addFolder('New', { uidvalidity });
        imap.deliver('New', letter('1'));
        imap.folders.splice(imap.folders.indexOf(imap.folder('Clients')), 1);
      },
      ['INBOX', 'Clients'],
      ['Clients'],
    ],
  ];
  for (const [what, change, chosen, expected] of cases) {
    const { mailbox, imap, fetch, fileInto, filedInto } = await setUp(t);
    const lost: string[] = [];
    mailbox.onFolderLost = (folder) => lost.push(folder);
    for (const folder of ['Clients', 'Private']) imap.addFolder(folder);
    for (const id of ['1', '2', '3']) imap.deliver('Clients', letter(id));
    mailbox.setSyncedFolders(1, ['INBOX', 'Clients']);
    fileInto('Clients');
    await fetch();
    change(imap);
    for (const _ of [1, 2]) await fetch();
    assert.deepEqual([mailbox.syncedFolders(1), filedInto(), lost], [chosen, chosen[1], expected], what);
  }
});

test('a rule of every mailbox files mail into its folder by the fetch that finds it renamed', async (t) => {
  const { mailbox, imap, deliver, fetch, held } = await setUp(t);
  imap.addFolder('Clients');
  imap.deliver('Clients', 'Subject: old\r\nMessage-ID: <old@x>\r\n\r\nwords');
  await fetch();
  const when = [{ field: 'subject', op: 'is', value: 'order' }];
  mailbox.setRules([{ when, then: [{ action: 'move', folder: 'Clients' }] }]);
  imap.folder('Clients').path = 'Customers';
  deliver('INBOX', 'order');
  await fetch();
  assert.deepEqual(held(), ['Customers old', 'Customers order']);
  assert.equal(mailbox.syncedFolders(1), null);
});

test('mail can be moved to every folder that is fetched, also to one just made, and to no other', async (t) => {
  const { mailbox, imap, deliver, fetch } = await setUp(t);
  const offered = () => mailbox.foldersToFileInto(1).map(({ name }) => name);
  for (const folder of ['Empty', 'Not fetched']) imap.addFolder(folder);
  imap.addFolder('Only folders inside', { selectable: false });
  deliver('Not fetched', 'held from before');
  await fetch();
  assert.deepEqual(offered(), ['INBOX', 'Empty', 'Not fetched']);
  mailbox.setSyncedFolders(1, ['Empty']);
  await mailbox.createFolder(1, 'Dr. Smith');
  assert.deepEqual(offered(), ['INBOX', 'Dr. Smith', 'Empty']);
});
