import assert from 'node:assert/strict';
import { test } from 'node:test';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { FakeImap } from '../../../test/support/fake-imap.ts';
import { damage, keep } from '../../../test/support/kept-mail.ts';
import { leadTo, testMailbox } from '../../../test/support/mailbox.ts';

trustTestServers();

const HTML = 'Content-Type: text/html; charset=utf-8';

test('an opened message is whole, and nothing of it is markup', async (t) => {
  const { mailbox } = testMailbox(t);
  mailbox.connect = () => assert.fail('Reading asked the server.');
  const key = await keep(mailbox, {
    lines: [
      'From: Bank <help@bank.test>',
      'To: ann@example.org',
      'List-Unsubscribe: <mailto:off@bank.test?subject=off>, <https://bank.test/off>',
      'Content-Type: multipart/signed; boundary=s',
      '',
      '--s',
      'Content-Type: multipart/alternative; boundary=a',
      '',
      '--a',
      'Content-Type: text/plain',
      '',
      ' See http://bank.test/now ',
      '--a',
      HTML,
      '',
      '<script>steal()</script><form>Pay</form><a href="http://bank.test/now" onclick="x()">your <b>bank</b></a>',
      '<img src="https://spy.test/1.gif"><img src="cid:logo"><img src="cid:file">',
      '--a--',
      '--s',
      'Content-Type: application/pkcs7-signature; name=smime.p7s',
      '',
      'x',
      '--s',
      'Content-Type: application/pdf',
      'Content-ID: <file>',
      '',
      'x',
      '--s--',
    ],
  });

  const opened = await mailbox.open(1, key);

  assert.ok(opened?.rich);
  assert.equal(opened.text, 'See http://bank.test/now');
  assert.ok(!JSON.stringify(opened).match(/steal|onclick|spy\.test/));
  const { nodes: _, ...about } = opened.rich;
  assert.deepEqual(about, { blocked: 2, blockedVisible: true, imageCount: 1, inline: ['logo'] });
  assert.deepEqual(
    opened.attachments.map(({ index, filename }) => [index, filename]),
    [[1, 'attachment-2.pdf']],
  );
  assert.equal(opened.secured.kind, 'signed');
  assert.deepEqual(opened.unsubscribe?.mail?.to, ['off@bank.test']);
  assert.deepEqual(
    opened.links.map(({ text, host }) => [text, host]),
    [
      ['http://bank.test/now', 'bank.test'],
      ['your bank', 'bank.test'],
    ],
  );
  assert.equal(mailbox.conversation(1, opened.threadId)[0]?.unread, true);
});

test('a link that only the HTML has is listed once, and a bare address in it too', async (t) => {
  const { mailbox } = testMailbox(t);
  const key = await keep(mailbox, {
    lines: [
      HTML,
      '',
      '<a href="https://a.test/1">https://a.test/one</a> or https://a.test/2 <a href="https://a.test/1">Again</a>',
    ],
  });
  const opened = await mailbox.open(1, key);
  assert.deepEqual(
    opened?.links.map(({ text }) => text),
    ['https://a.test/2', 'https://a.test/one', 'Again'],
  );
});

test('a message whose bytes are damaged, gone or never came says so and shows what is left', async (t) => {
  const { mailbox } = testMailbox(t);
  const key = await keep(mailbox, { lines: [HTML, '', '<p>Still here</p>'] });
  const read = async () => {
    const opened = await mailbox.open(1, key);
    return [opened?.integrity, opened?.text, opened?.rich?.nodes.length, opened?.preview];
  };
  assert.deepEqual(await read(), ['ok', 'Still here', 1, 'Still here']);
  damage(mailbox, key);
  assert.deepEqual(await read(), ['corrupt', '', 1, 'Still here']);
  mailbox.store.db.exec('DELETE FROM blobs');
  assert.deepEqual(await read(), ['missing', '', 1, 'Still here']);
  mailbox.store.db.exec('UPDATE messages SET blob_hash = NULL, html = NULL');
  assert.deepEqual(await read(), ['notFetched', '', undefined, 'Still here']);
  assert.equal(await mailbox.open(1, { ...key, uid: 0 }), null);

  const head = ['From: =?utf-8?Q?J=C3=B6rg?= <j@b.test>', 'Content-Type: multipart/mixed; boundary=b', ''];
  const endless = await keep(mailbox, { lines: [...head, ...Array(2000).fill('--b\r\n\r\nx'), '--b--'] });
  const tangled = await mailbox.open(1, endless);
  assert.deepEqual([tangled?.integrity, tangled?.from], ['unreadable', 'Jörg <j@b.test>']);
});

test('five megabytes of HTML are read while everything else goes on', async (t) => {
  const { mailbox } = testMailbox(t);
  const story = `<a href="https://a.test/1">Story</a><p>${'Words about it. '.repeat(15)}</p>`;
  const lines = [HTML, '', `<table>${`<tr><td>${story}</td></tr>`.repeat(16_000)}</table>`, '<p>The end'];
  const key = await keep(mailbox, { lines });
  const started = process.threadCpuUsage();
  const opened = await mailbox.open(1, key);
  assert.ok(process.threadCpuUsage(started).user < 1_000_000);
  assert.match(opened?.text ?? '', /The end$/);
  assert.deepEqual([opened?.integrity, opened?.links.length, opened?.rich?.nodes.length], ['ok', 1, 3]);
});

test('a message is read here at once, and on the server when it can be told', async (t) => {
  const { mailbox, lines } = testMailbox(t);
  const key = await keep(mailbox, { lines: ['Subject: a', '', 'b'], flags: ['\\Answered'] });
  const old = await keep(mailbox, { lines: ['Subject: c', '', 'd'], flags: ['Seen'] });

  const [first, second] = await Promise.all([mailbox.markRead(1, key), mailbox.markRead(1, key)]);
  assert.deepEqual(first, { changed: true, server: false });
  assert.deepEqual(second, { changed: false, alreadyRead: true });
  assert.match(lines.join('\n'), /^could not mark read on the server: /);
  assert.equal(mailbox.store.getMessage({ ...key, accountId: 1 })?.flags, '["\\\\Answered","\\\\Seen"]');
  assert.deepEqual(await mailbox.markRead(1, old), { changed: false, alreadyRead: true });

  await using imap = await FakeImap.start();
  leadTo(mailbox, imap);
  mailbox.sessionOnly.set(1, 'secret');
  imap.deliver('INBOX', 'Subject: e\r\n\r\nf');
  await mailbox.sync(1);
  const row = mailbox.inbox(1).threads.find(({ subject }) => subject === 'e');
  assert.ok(row);
  assert.deepEqual(await mailbox.markRead(1, row), { changed: true, server: true });
  assert.ok(imap.folder('INBOX').messages[0]?.flags.has('\\Seen'));
});

test('an opened message that another program moves is found again, also where two have one name', async (t) => {
  const { mailbox } = testMailbox(t);
  const letter = (day: number, ...more: string[]) => [
    `Date: ${day} Jan 2026 08:00:00 +0000`,
    'Message-ID: <same@x>',
    '',
    `day ${day}`,
    ...more,
  ];
  const read = [await keep(mailbox, { lines: letter(1) }), await keep(mailbox, { lines: letter(2) })];
  for (const place of read) await mailbox.open(1, place);
  mailbox.store.db.exec('DELETE FROM messages');
  // Some servers change a few bytes on the way.
  for (const day of [2, 1]) await keep(mailbox, { lines: letter(day, ''), folder: 'Filed' });
  const answers = await Promise.all(read.map((place) => mailbox.replyDraft(1, place)));
  assert.deepEqual(
    answers.map((answer) => answer?.text.match(/day \d/)?.[0]),
    ['day 1', 'day 2'],
  );
  mailbox.store.db.exec('DELETE FROM messages');
  assert.equal(await mailbox.forwardDraft(1, read[0] ?? assert.fail()), null);
});
