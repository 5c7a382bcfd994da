import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { servedMailbox } from '../../../test/support/mailbox.ts';
import { fetchSent } from './sent.ts';

const mail = (name: string, more = '') =>
  `From: bob@example.net\r\nTo: ann@example.org\r\nSubject: ${name}\r\nMessage-ID: <${name}@example.net>\r\n${more}\r\nwords`;

/** A mailbox that signs in, and its server with this many messages in the inbox. */
async function setUp(t: TestContext, messages = 0) {
  const opened = await servedMailbox(t);
  const { mailbox, imap } = opened;
  for (let each = 1; each <= messages; each += 1) imap.deliver('INBOX', mail(`m${each}`));
  mailbox.sessionOnly.set(2, 'secret');
  const held = (columns: string, where = '1') =>
    mailbox.store.db.prepare(`SELECT ${columns} FROM messages WHERE ${where} ORDER BY uid`).raw().all().flat();
  return { ...opened, held };
}

const BUSY = { skipped: true, reason: 'This mailbox is already fetching.', filed: 0, stillOwed: 0 };

test('a mailbox is fetched once at a time, mailboxes side by side, and a failure frees it at once', async (t) => {
  const { mailbox, imap, connections } = await setUp(t, 1);
  const [first, second, other] = await Promise.all([mailbox.sync(1), mailbox.sync(1), mailbox.sync(2)]);
  assert.partialDeepStrictEqual([first.fetched, second, other.fetched, connections.length], [1, BUSY, 1, 2]);

  imap.when(/^EXAMINE/, { refuse: 'Not today' });
  await assert.rejects(mailbox.sync(1), { code: 'FOLDER_OPEN_FAILED' });
  imap.recover();
  mailbox.connect = () => Promise.reject(new TypeError('undefined is not a function'));
  await assert.rejects(mailbox.sync(1), { code: 'SYNC_FAILED', message: /^Something went wrong while fetching/ });
  mailbox.sessionOnly.clear();
  await assert.rejects(mailbox.sync(1), { code: 'NO_PASSWORD' });
  assert.equal(mailbox.syncing.size, 0);
});

test('"Get older mail" looks 200 further down each time, and what it brings is old', async (t) => {
  const { mailbox, held } = await setUp(t, 450);
  assert.partialDeepStrictEqual(await mailbox.sync(1, { limit: -5 }), { fetched: 200, window: 200, older: true });
  assert.partialDeepStrictEqual(await mailbox.fetchOlder(1), { fetched: 200, window: 400, older: true });
  assert.deepEqual(
    [held('COUNT(*)', 'fetched_at > 0 AND uid > 250'), held('COUNT(*)', 'fetched_at = 0')],
    [[200], [200]],
  );

  const running = mailbox.sync(1);
  assert.partialDeepStrictEqual(await mailbox.fetchOlder(1), BUSY);
  await running;
  assert.partialDeepStrictEqual(await mailbox.sync(1, { deep: true }), { fetched: 50, older: false, complete: true });
  for (const unusable of ['0', 'many', '-1', '']) {
    mailbox.setAccountPref(1, 'depth', unusable);
    assert.equal(mailbox.fetchDepth(1), 200);
  }
});

test('a deep fetch takes the chosen folders, and counts a missing body once', async (t) => {
  const { mailbox, imap, held } = await setUp(t);
  imap.deliver('INBOX', mail('lost'), { bodyLost: true });
  for (const name of ['Sent', 'Projects', 'Old']) {
    imap.addFolder(name);
    imap.deliver(name, mail(name));
  }
  mailbox.setAccountPref(1, 'syncedFolders', '["INBOX","Sent","Projects"]');
  assert.partialDeepStrictEqual(await mailbox.sync(1, { deep: true }), {
    ok: true,
    folder: 'INBOX',
    fetched: 3,
    folders: 3,
    refillLeft: 1,
    refillGivenUp: 0,
  });
  assert.deepEqual(held('folder').sort(), ['INBOX', 'Projects', 'Sent']);
});

test('rules act on new mail before the fetch answers, and never on Trash and Junk, whatever those are called', async (t) => {
  const { mailbox, imap, lines, held } = await setUp(t);
  imap.addFolder('Papierkorb', { specialUse: '\\Trash' });
  imap.addFolder('Spam');
  for (const name of ['INBOX', 'Papierkorb', 'Spam']) imap.deliver(name, mail(name));
  const when = [{ field: 'from', op: 'domain', value: 'example.net' }];
  mailbox.setRules([{ id: 'mine', when, then: [{ action: 'star' }, { action: 'move', folder: 'Bob' }] }]);
  const moved: string[] = [];
  mailbox.moveThread = async (_account, threadId, folder) => {
    moved.push(`${threadId} ${folder}`);
    return { moved: 1 };
  };

  const outcome = await mailbox.sync(1, { deep: true });
  assert.partialDeepStrictEqual(outcome, { rulesApplied: 2, rulesByRule: { mine: 2 }, filed: 1, stillOwed: 0 });
  assert.deepEqual([held('folder', 'starred = 1'), moved], [['INBOX'], ['<INBOX@example.net> Bob']]);
  assert.ok(lines.includes('rules moved 2 conversation(s)') && lines.includes('rules filed 1 conversation(s)'));
  // Taken out of the bin later, it is still not new.
  mailbox.store.db.exec("UPDATE messages SET folder = 'INBOX', uid = 9 WHERE folder = 'Spam'");
  assert.partialDeepStrictEqual(await mailbox.sync(1), { rulesApplied: 0 });
});

test('what a rule files or a person moves is found again when the fetch answers, and is no new mail', async (t) => {
  const { mailbox, imap, held } = await setUp(t, 1);
  for (const name of ['Bills', 'Work', 'Last']) imap.addFolder(name);
  await mailbox.sync(1, { deep: true });
  const when = [{ field: 'subject', op: 'is', value: 'bill' }];
  mailbox.setRules([
    { id: 'a', when, then: [{ action: 'move', folder: 'Bills' }] },
    { id: 'b', when: [{ field: 'from', op: 'domain', value: 'example.net' }], then: [{ action: 'star' }] },
  ]);
  imap.deliver('INBOX', mail('bill'));
  const shown: unknown[] = [];
  const onFetched = () => shown.push(...held('folder', "subject = 'bill'"));
  assert.partialDeepStrictEqual(await mailbox.sync(1, { onFetched }), { filed: 1, rulesApplied: 2 });
  assert.deepEqual([shown, held('folder', "subject = 'bill'")], [['INBOX'], ['Bills']]);

  imap.deliver('Last', mail('photo'));
  imap.commands.length = 0;
  imap.when(/^UID FETCH 1:1 /, { delayMs: 200 }, 1);
  const running = mailbox.sync(1, { deep: true });
  await imap.asked(/^UID FETCH 1:1 /);
  await mailbox.moveThread(1, '<m1@example.net>', 'Work');
  fetchSent(mailbox, 1, { folder: 'Last', messageIds: [] });
  const asked = [mailbox.syncAfterMove(1), mailbox.syncAfterMove(1)];
  assert.partialDeepStrictEqual(await mailbox.sync(1), BUSY);
  const [one, other] = await Promise.all(asked);
  assert.ok(one === other && !one?.skipped);
  assert.equal((await running).skipped, undefined);
  assert.deepEqual(held('folder', "subject = 'm1'"), ['Work']);
  assert.partialDeepStrictEqual(await mailbox.sync(1, { deep: true }), { rulesApplied: 0, incoming: 0 });

  await mailbox.moveThread(1, '<m1@example.net>', 'Last');
  imap.when(/^EXAMINE Last/, { refuse: 'Later' }, 2);
  for (const _ of [1, 2]) await mailbox.syncAfterMove(1);
  assert.deepEqual(held('folder', "subject = 'm1'"), ['Last']);
});

test('a damaged page ends no fetch, and is told once all that is new has been', async (t) => {
  const { mailbox, imap, held } = await setUp(t, 1);
  for (const name of ['Archive', 'Projects']) {
    imap.addFolder(name);
    imap.deliver(name, mail(name));
  }
  t.mock.method(mailbox.store, 'checkedState', () => {
    throw Object.assign(new Error('malformed'), { code: 'SQLITE_CORRUPT' });
  });
  let incoming = 0;
  const onFetched = (fetched: { incoming: number }) => {
    incoming = fetched.incoming;
  };
  await assert.rejects(mailbox.sync(1, { deep: true, onFetched }), { code: 'STORE_DAMAGED' });
  assert.deepEqual([held('folder').length, incoming, mailbox.syncing.size], [3, 3, 0]);
});

test('a reply in a muted conversation is Done before anybody counts it', async (t) => {
  const { mailbox, imap } = await setUp(t, 1);
  await mailbox.sync(1);
  const threadId = '<m1@example.net>';
  assert.deepEqual(mailbox.setMuted(1, threadId), { muted: true });
  imap.deliver('INBOX', mail('answer', `In-Reply-To: ${threadId}\r\n`));
  await mailbox.sync(1);
  assert.deepEqual([mailbox.isMuted(1, threadId), mailbox.store.threadCounts({ accountId: 1 }).yours], [true, 0]);

  mailbox.setMuted(1, threadId, false);
  imap.deliver('INBOX', mail('another', `In-Reply-To: ${threadId}\r\n`));
  await mailbox.sync(1);
  assert.equal(mailbox.store.threadCounts({ accountId: 1 }).yours, 1);

  // Whoever asks for it again goes on seeing it.
  mailbox.setMuted(1, threadId);
  mailbox.snooze(1, threadId, Date.now() + 60_000);
  await mailbox.sync(1);
  assert.equal(mailbox.inbox(1).later, 1);
  mailbox.snooze(1, threadId, null);
  mailbox.setMuted(1, threadId);
  mailbox.setDone(1, threadId, false);
  await mailbox.sync(1);
  assert.equal(mailbox.inbox(1).counts.yours, 1);

  mailbox.setAccountPref(1, 'muted', JSON.stringify(Array.from({ length: 2000 }, (_, id) => `t${id}`)));
  mailbox.setMuted(1, 't1');
  mailbox.setMuted(1, 'new');
  const muted = mailbox.muted(1);
  assert.deepEqual([muted.size, muted.has('t0'), muted.has('t1'), muted.has('new')], [2000, false, true, true]);
});

test('a conversation that an older message renamed is still reached, and muted, under the name a page knows', async (t) => {
  const { mailbox, imap } = await setUp(t, 1);
  await mailbox.sync(1);
  const before = '<m1@example.net>';
  mailbox.setMuted(1, before);
  imap.deliver('INBOX', mail('answer', `References: <root@example.net> ${before}\r\n`));
  await mailbox.sync(1);

  const now = mailbox.store.recentlyDone({ accountId: 1 })[0]?.threadId ?? '';
  assert.equal(now, '<root@example.net>');
  assert.deepEqual([mailbox.isMuted(1, before), mailbox.isMuted(1, now)], [true, true]);
  assert.equal(mailbox.conversation(1, before).length, 2);
  assert.equal(mailbox.setDone(1, before, false).changed, true);
  mailbox.setMuted(1, before, false);
  assert.equal(mailbox.isMuted(1, now), false);
});

test('mail stored before the fetch judged attachments is judged once each, with what cannot be read', async (t) => {
  const { mailbox, held } = await setUp(t);
  const withFile = 'Content-Type: application/pdf\r\nContent-Disposition: attachment; filename=a.pdf\r\n';
  for (let uid = 1; uid <= 60; uid += 1) {
    const blobHash =
      uid === 60 ? 'gone' : mailbox.store.putBlob(Buffer.from(mail(`m${uid}`, uid === 7 ? withFile : '')));
    mailbox.store.putMessage({ accountId: 1, folder: 'INBOX', uidvalidity: 1, uid, blobHash, bodyComplete: true });
  }
  mailbox.checkAttachmentsSoon();
  const running = mailbox.attachmentCheck;
  mailbox.checkAttachmentsSoon();
  assert.equal(mailbox.attachmentCheck, running);
  while (mailbox.attachmentCheck) await new Promise((done) => setTimeout(done, 5));
  assert.deepEqual([held('uid', 'has_attachment = 1'), held('uid', 'has_attachment IS NULL')], [[7], []]);
});

test('mail that was misread is read anew from its bytes, and keeps all that was done with it', async (t) => {
  const { mailbox, held } = await setUp(t);
  const { store } = mailbox;
  const source = 'From: Ann <ann@b.c>\r\nSubject: Grüße\r\nContent-Type: text/html\r\n\r\n<p>für dich';
  const key = { accountId: 1, folder: 'INBOX', uidvalidity: 1, uid: 1, blobHash: store.putBlob(Buffer.from(source)) };
  const known = { dateUtc: 5, flags: '["\\\\Seen"]', bodyComplete: true, hasAttachment: false };
  store.putMessage({ ...key, ...known, subject: 'GrÃ¼ÃŸe', fromAddr: 'Ann', html: '<p>fÃ¼r', previewText: 'fÃ¼r' });
  const japanese = { ...key, uid: 2, blobHash: store.putBlob(Buffer.from('Subject: \x1b$B$3$s\x1b(B\r\n\r\n')) };
  store.putMessage({ ...japanese, ...known, subject: '\x1b$B$3$s\x1b(B' });
  store.setDone({ accountId: 1, threadId: 'INBOX:1:1', done: true, at: 7 });
  store.owe({ kind: 'find-misread', after: 0 });
  mailbox.checkAttachmentsSoon();
  while (mailbox.attachmentCheck) await new Promise((done) => setTimeout(done, 5));
  assert.deepEqual(held('subject', 'uid = 2'), ['こん']);
  assert.deepEqual(held('subject, from_addr, preview, html, date_utc, done_at, flags, has_attachment', 'uid = 1'), [
    'Grüße',
    'Ann <ann@b.c>',
    'für dich',
    '<p>für dich',
    5,
    7,
    '["\\\\Seen"]',
    0,
  ]);
  assert.equal(store.search({ accountId: 1, query: 'dich', limit: 9 }).length, 1);
});
