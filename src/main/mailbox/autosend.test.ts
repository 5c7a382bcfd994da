import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { sendingMailbox, testMailbox } from '../../../test/support/mailbox.ts';
import type { AwayChoice } from './away.ts';
import { Mailbox } from './index.ts';
import type { SendRequest } from './send.ts';

const DAY = 86_400_000;
const away: AwayChoice = { enabled: true, message: 'Back on Monday.', from: '', to: '', forwarding: null };
const forwarding = { enabled: true, to: 'me@elsewhere.example' };

/** A mailbox whose mail arrives through its server, and what it sends by itself. */
async function setUp(t: TestContext) {
  const opened = await sendingMailbox(t);
  const { mailbox, imap } = opened;
  const sent: SendRequest[] = [];
  const realSend = mailbox.send;
  mailbox.send = (accountId, request) => {
    const { alongside, ...words } = request;
    sent.push(words);
    return realSend(accountId, request);
  };
  const deliver = (from: string, more: string[] = [], at = Date.now(), folder = 'INBOX') => {
    const date = new Date(at);
    const lines = [`From: ${from}`, 'To: ann@example.org', 'Subject: Hello', `Date: ${date.toUTCString()}`, ...more];
    return imap.deliver(folder, `${lines.join('\r\n')}\r\n\r\nwords`, { date });
  };
  const pass = async (now?: number) => {
    await mailbox.sync(1, { deep: true });
    return mailbox.autoSend(1, { now });
  };
  return { ...opened, sent, deliver, pass };
}

test('away, each person is answered once, and no list, no program and nothing unreadable at all', async (t) => {
  const { mailbox, imap, smtp, sent, deliver, pass } = await setUp(t);
  deliver('early@example.net');
  // No pass has come by since.
  await mailbox.sync(1);
  mailbox.setAwaySettings(1, away);
  for (const id of ['<1@x>', '<2@x>', '<3@x>'])
    deliver('Bob <bob@example.net>', [`Message-ID: ${id}`, 'References: <0@x>']);
  deliver('news@example.net', ['List-Unsubscribe: <https://example.net/leave>']);
  deliver('robot@example.net', ['Auto-Submitted: auto-generated']);
  deliver('lost@example.net').bodyLost = true;
  deliver('ann@example.org');
  imap.addFolder('Junk');
  deliver('junk@example.net', [], Date.now(), 'Junk');
  deliver('imported@example.net', [], Date.now() - 8 * DAY);
  deliver('pest@example.net');
  const pest = [{ field: 'from', op: 'address', value: 'pest@example.net' }];
  mailbox.setRules([{ id: 'pest', when: pest, then: [{ action: 'move', folder: 'Junk' }] }]);
  // Its rule has been met, and the server cannot be told yet.
  imap.when(/^UID MOVE/, { refuse: 'Later' });

  // Two at once are one.
  await Promise.all([pass(), mailbox.autoSend(1)]);
  await mailbox.flushOutbox(1, { now: Date.now() + 60_000 });
  const { replies, skipped } = await pass();
  assert.deepEqual([replies, skipped], [0, []]);
  assert.deepEqual(sent, [
    {
      to: 'Bob <bob@example.net>',
      subject: 'Re: Hello',
      text: 'Back on Monday.',
      inReplyTo: '<1@x>',
      references: '<0@x> <1@x>',
      threadId: '<0@x>',
      headers: { 'Auto-Submitted': 'auto-replied', Precedence: 'bulk' },
    },
  ]);
  assert.deepEqual(
    smtp.messages.map(({ to, raw }) => [to, /^Auto-Submitted: auto-replied\r$/m.test(raw.toString())]),
    [[['bob@example.net'], true]],
  );
});

test('an hour brings twenty answers at most, and a stranger who writes again after days one more', async (t) => {
  const { mailbox, sent, deliver, pass } = await setUp(t);
  mailbox.setAwaySettings(1, away);
  for (let person = 1; person <= 25; person += 1) deliver(`p${person}@example.net`);
  const { replies, skipped } = await pass();
  assert.deepEqual([replies, skipped.length, skipped[0]?.reason], [20, 5, 'too many replies in the last hour']);

  deliver('p1@example.net', ['X-Again: yes']);
  assert.equal((await pass(Date.now() + 3 * DAY)).replies, 0);
  deliver('p1@example.net', ['X-Again: once more']);
  assert.equal((await pass(Date.now() + 5 * DAY)).replies, 1);
  assert.equal(sent.length, 21);
});

test('a message is forwarded once, whatever goes wrong and wherever else it lies', async (t) => {
  const { mailbox, imap, sent, deliver, pass } = await setUp(t);
  mailbox.setAwaySettings(1, { ...away, enabled: false, forwarding });
  imap.addFolder('All', { specialUse: '\\All' });
  const onlyFile = ['Message-ID: <1@x>', 'Content-Type: application/pdf', 'Content-Disposition: attachment'];
  for (const folder of ['INBOX', 'All']) deliver('bob@example.net', onlyFile, Date.now(), folder);
  deliver('news@example.net', ['List-Id: news']);
  deliver('robot@example.net', ['Auto-Submitted: auto-replied']);
  deliver('postmaster@example.net', ['Return-Path: <>']);

  // What is noted as forwarded must be queued, whichever write finds the disk full.
  for (const write of ['queueSend', 'recordAutoSend'] as const) {
    const full = t.mock.method(mailbox.store, write, () => {
      throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
    });
    await assert.rejects(pass(), { code: 'SQLITE_FULL' });
    full.mock.restore();
  }
  sent.length = 0;
  assert.equal((await pass()).forwards, 2);
  assert.equal((await pass()).forwards, 0);
  assert.deepEqual(
    sent.map(({ to, subject, text }) => [to, subject, text]),
    [
      ['bob@example.net', '\n[1 attachment(s) on the original were not forwarded.]\n'],
      ['news@example.net', 'words'],
    ].map(([from, text]) => [forwarding.to, 'Fwd: Hello', `From: ${from}\n\n${text}`]),
  );
  assert.deepEqual(sent[0]?.headers, { 'Auto-Submitted': 'auto-generated', Precedence: 'bulk' });

  // An address of the program's own would bring everything back.
  mailbox.setAwaySettings(1, { ...away, enabled: false, forwarding: { enabled: true, to: 'OFFICE@example.org' } });
  deliver('cat@example.net');
  assert.equal((await pass()).skipped[0]?.reason, 'would come back to this program');
});

test('a message that a rule files is forwarded, also when somebody looks for new mail while it moves', async (t) => {
  const { mailbox, imap, sent, deliver, pass } = await setUp(t);
  imap.addFolder('Filed');
  await mailbox.sync(1);
  mailbox.setAwaySettings(1, { ...away, enabled: false, forwarding });
  const news = [{ field: 'from', op: 'address', value: 'news@example.net' }];
  mailbox.setRules([{ id: 'news', when: news, then: [{ action: 'move', folder: 'Filed' }] }]);
  const { moveThread } = mailbox;
  t.mock.method(mailbox, 'moveThread', async (...asked: Parameters<typeof moveThread>) => {
    const moved = await moveThread(...asked);
    await mailbox.autoSend(1);
    return moved;
  });
  deliver('news@example.net');
  deliver('bob@example.net');
  await pass();
  assert.equal(sent.length, 2);

  // It comes and is filed while a pass is at work on earlier mail.
  let filing: Promise<unknown> | undefined;
  const { send } = mailbox;
  t.mock.method(mailbox, 'send', async (...asked: Parameters<typeof send>) => {
    if (!filing) {
      deliver('ann@example.net', ['Message-ID: <filed@x>']);
      deliver('carl@example.net');
      await mailbox.sync(1);
      filing = mailbox.moveThread(1, '<filed@x>', 'Filed');
    }
    return send(...asked);
  });
  deliver('dora@example.net');
  await pass();
  await filing;
  await pass();
  assert.equal(sent.length, 5);
});

test('days away begin and end by the calendar, both included', async (t) => {
  const on = (day: string, from: string, to: string) =>
    Mailbox.oooOpen({ from, to }, new Date(`${day}T12:00`).getTime());
  assert.deepEqual(on('2025-03-09', '2025-03-10', ''), { open: false, reason: 'not-yet' });
  assert.deepEqual(on('2025-03-10', '2025-03-10', '2025-03-10'), { open: true, reason: 'away' });
  assert.deepEqual(on('2025-03-11', '', '2025-03-10'), { open: false, reason: 'over' });
  assert.deepEqual(on('2025-03-11', '', ''), { open: true, reason: 'away' });

  const { mailbox, lines, deliver, pass } = await setUp(t);
  mailbox.setAwaySettings(1, { ...away, from: '2999-01-01' });
  deliver('bob@example.net');
  await pass();
  assert.equal(lines.at(-1), 'out-of-office is set but not answering: not-yet');
  assert.partialDeepStrictEqual(mailbox.awaySettings(1), { enabled: true, answering: false, why: 'not-yet' });
  mailbox.setAwaySettings(1, away);
  assert.deepEqual(await pass(), { replies: 0, forwards: 0, skipped: [] });
});

test('a choice is kept as it was meant, and a mailbox without one follows the older shared one', (t) => {
  const { mailbox } = testMailbox(t);
  mailbox.setPref('ooo_enabled', '1');
  mailbox.setPref('fwd_enabled', '1');
  mailbox.setPref('fwd_to', forwarding.to);
  const usual = 'I am away and will reply when I am back.';
  assert.partialDeepStrictEqual(mailbox.awaySettings(1), {
    enabled: true,
    message: usual,
    answering: true,
    forwarding,
  });
  assert.deepEqual(mailbox.awaySettings(2).forwarding, { enabled: false, to: '' });

  const choice = { ...away, enabled: false, message: ` ${'x'.repeat(2500)}`, from: '2025-3-1', to: '2025-03-02' };
  const kept = { ...choice, message: 'x'.repeat(1999), from: '', answering: false, why: 'over', forwarding };
  assert.deepEqual(mailbox.setAwaySettings(1, choice), kept);
  const backwards = { ...away, from: '2025-03-02', to: '2025-03-01' };
  assert.throws(() => mailbox.setAwaySettings(1, backwards), { message: /^The date you come back is before/ });
  assert.deepEqual(mailbox.awaySettings(1), kept);
  const off = mailbox.setAwaySettings(1, { ...away, forwarding: { enabled: false, to: '' } });
  assert.equal(off.forwarding.enabled, false);
});

test('mail whose body comes late meets the rules then, and is answered unless it was there before', async (t) => {
  const { mailbox, sent, deliver, pass } = await setUp(t);
  mailbox.setRules([
    { id: 'star', when: [{ field: 'from', op: 'domain', value: 'example.net' }], then: [{ action: 'star' }] },
  ]);
  const early = deliver('early@example.net', [], Date.now() - 60_000);
  early.bodyLost = true;
  await pass();
  mailbox.setAwaySettings(1, away);
  const late = deliver('late@example.net', [], Date.now() + 60_000);
  late.bodyLost = true;
  assert.equal((await mailbox.sync(1, { deep: true })).incoming, 1);
  deliver('other@example.net', [], Date.now() + 60_000);
  await pass();
  const starred = () => mailbox.store.db.prepare('SELECT COUNT(*) FROM messages WHERE starred').pluck().get();
  assert.deepEqual([sent.map(({ to }) => to), starred()], [['other@example.net'], 1]);

  for (const message of [early, late]) message.bodyLost = false;
  assert.equal((await mailbox.sync(1, { deep: true })).incoming, 0);
  await pass();
  assert.deepEqual([sent.map(({ to }) => to), starred()], [['other@example.net', 'late@example.net'], 3]);
  await pass();
  assert.equal(sent.length, 2);
});
