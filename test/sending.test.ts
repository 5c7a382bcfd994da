/*
 * Drives the outbox through sending, failure and recovery, with a real store and fake SMTP and
 * IMAP servers on loopback. A test queues messages, makes a server misbehave through its hooks,
 * and then flushes: what was interrupted is recovered, what is due is sent, and what was sent is
 * filed in Sent. The time is handed in as a number, so that hours pass without waiting. What one
 * flush leaves for the next stands in the store and on the servers, and the tests compare both
 * sides to show that no message is lost or sent twice.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type OutboxInvite, Store } from '@veltrane/desktop-core';
import { TemporaryStore } from '../packages/desktop-core/src/store/temporary-store.ts';
import { build } from '../src/send/compose.ts';
import { OutboxRunner } from '../src/send/outbox.ts';
import { SmtpClient, SmtpError } from '../src/send/smtp.ts';
import { ImapClient } from '../src/sync/imap.ts';
import { AUTHORITY_FILE, trustTestServers } from './support/certificate.ts';
import { FakeImap } from './support/fake-imap.ts';
import { FakeSmtp } from './support/fake-smtp.ts';

trustTestServers();

const OWN = 'ann@example.org';
/**
 * Compared with the window that the store sets when a test gives no undoMs. The test allows one
 * second for the time that passes between queueing and looking, so more than 11,000 ms must be
 * left.
 */
const UNDO_WINDOW_MS = 12_000;

/** One mailbox with both its servers. */
class Post implements AsyncDisposable {
  readonly store: Store;
  readonly smtp: FakeSmtp;
  /**
   * Not readonly, because one test stops this server and puts a new one in its place.
   */
  imap: FakeImap;
  /** Where the mailbox believes its mail to be. */
  imapHost = 'localhost';
  readonly log: string[] = [];
  readonly gaveUp: OutboxInvite[] = [];

  private constructor(store: Store, smtp: FakeSmtp, imap: FakeImap) {
    this.store = store;
    this.smtp = smtp;
    this.imap = imap;
    imap.addFolder('Sent', { specialUse: '\\Sent' });
  }

  static async open(store: Store): Promise<Post> {
    return new Post(store, await FakeSmtp.start(), await FakeImap.start());
  }

  /** Queues a message that is due at once. */
  async queue(subject: string, envelopeTo = ['bob@example.org'], invite: OutboxInvite | null = null): Promise<number> {
    const { raw, messageId, to } = await build({ from: OWN, to: 'bob@example.org', subject });
    return this.store.queueSend({ accountId: 1, raw, messageId, to, subject, envelopeTo, invite, undoMs: 0 }).id;
  }

  /**
   * Makes a new runner at each call, as after a restart of the program: whatever has to outlast a
   * run must come from the store, not from the memory of a runner.
   */
  runner(): OutboxRunner {
    return new OutboxRunner({
      store: this.store,
      openSmtp: async () =>
        new SmtpClient({ host: '127.0.0.1', port: this.smtp.port, secure: false, user: OWN, pass: 'secret' }),
      openImap: async () => {
        const client = new ImapClient({ ...this.imap.address, user: OWN, pass: 'secret' });
        // The client is made with the address of the fake server, and its host is replaced
        // afterwards. Code that reads the host then sees, for example, "imap.gmail.com", and can
        // treat the mailbox as one of that provider.
        return Object.defineProperty(client, 'host', { value: this.imapHost });
      },
      log: (line) => this.log.push(line),
      onGaveUp: (invite) => this.gaveUp.push(invite),
    });
  }

  /**
   * Does one whole round in a fixed order. Recovery comes first, so that a message it puts back in
   * the queue goes out in the same round, and filing comes last, so that it finds what was just
   * sent. The counts of the run stand beside "recovered" and "filed" in the result.
   */
  async flush(now?: number) {
    const runner = this.runner();
    const recovered = await runner.recover(1, { now });
    return { recovered, ...(await runner.run(1, { now })), filed: await runner.file(1, { now }) };
  }

  get states(): string[] {
    return this.store.outbox({ accountId: 1 }).map((row) => row.state);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.smtp[Symbol.asyncDispose]();
    await this.imap[Symbol.asyncDispose]();
  }
}

const postOf = (t: TestContext): Promise<Post> => Post.open(new TemporaryStore(t).store);

test('what is stored is sent after the undo window, to everybody, and filed in Sent', async (t) => {
  await using post = await postOf(t);
  const { raw, messageId, to } = await build({
    from: 'Ann <alias@example.org>',
    to: ['Bob <bob@example.org>'],
    cc: ['cat@example.org'],
    bcc: ['secret@example.org'],
    text: 'Zoë\n.\n',
    calendar: { content: 'BEGIN:VCALENDAR\r\nSUMMARY:Café\r\nEND:VCALENDAR\r\n' },
  });
  const envelopeTo = ['bob@example.org', 'cat@example.org', 'secret@example.org'];
  const { sendAfter } = post.store.queueSend({ accountId: 1, raw, messageId, to, envelopeTo });
  assert.ok(sendAfter - Date.now() > UNDO_WINDOW_MS - 1000);

  assert.partialDeepStrictEqual(await post.flush(sendAfter - 1), { sent: 0, remaining: 1 });
  // One millisecond before the time is up, the runner must not even connect, neither to send nor
  // to file.
  assert.deepEqual([post.smtp.connections, post.imap.commands], [0, []]);
  assert.partialDeepStrictEqual(await post.flush(sendAfter), { sent: 1, failed: 0, remaining: 0 });
  // The envelope names the mailbox itself as sender although the From header shows an alias, and
  // it carries the Bcc address as a recipient. The bytes must be those that were stored.
  assert.deepEqual(post.smtp.messages, [{ from: OWN, to: envelopeTo, raw }]);
  const [filed, ...more] = post.imap.folder('Sent').messages;
  assert.deepEqual([filed?.raw, [...(filed?.flags ?? [])], more], [raw, ['\\Seen'], []]);
});

test('what was interrupted goes again when it surely never went, and else is looked for in Sent', async (t) => {
  await using post = await postOf(t);
  for (const subject of ['never handed over', 'in Sent', 'nowhere']) await post.queue(subject);
  // Claims three messages, as a run does that is then cut off. The store is new, so their ids are
  // 1, 2 and 3. Only the first two are looked at later, but the third must be claimed as well.
  const [never, there] = [1, 2, 3].map(() => post.store.claimNextSend({ accountId: 1 }));
  // The first message lacks this note, and that is the whole difference: without it the message
  // surely never left and may be sent again, with it only a copy in Sent can tell.
  for (const id of [2, 3]) post.store.noteHandedOver({ id });
  post.imap.deliver('Sent', there?.raw ?? '');

  // Without a server nobody is asked about what never left, and nothing is said of the others.
  await post.imap[Symbol.asyncDispose]();
  assert.partialDeepStrictEqual(await post.flush(), { recovered: { checked: 3, requeued: 1, unknown: 0 }, sent: 1 });
  assert.deepEqual(post.states, ['sent', 'sending', 'sending']);
  assert.deepEqual(
    post.smtp.messages.map(({ raw }) => raw),
    [never?.raw],
  );
  const { folders } = post.imap;
  post.imap = await FakeImap.start();
  // The new server starts with an INBOX of its own. The old folders take its place, so the copy
  // that was delivered to Sent before the stop is still there.
  post.imap.folders.splice(0, 1, ...folders);
  assert.equal((await post.flush()).recovered.checked, 0, 'not at once again');
  // The failed look at Sent is repeated after a minute, so 61 seconds are enough for the second
  // one.
  const later = Date.now() + 61_000;
  assert.partialDeepStrictEqual(await post.flush(later), { recovered: { confirmed: 1, unknown: 1 }, sent: 0 });
  assert.deepEqual(post.states, ['sent', 'sent', 'unknown']);
  // One is the first message, filed by the runner now that the server is back, and the other is
  // the copy delivered by hand. The third message was found nowhere and gets none.
  assert.equal(post.imap.folder('Sent').messages.length, 2, 'one copy of each');
});

test('a message goes within a minute of the network being back, however long that was gone', async (t) => {
  await using post = await postOf(t);
  await post.queue('on the train');
  const failure = new SmtpError({ code: 'HOST_NOT_FOUND', message: 'offline' });
  const offline = new OutboxRunner({ store: post.store, openSmtp: () => Promise.reject(failure) });
  const start = Date.now();
  // Fails at minutes 0 to 59. Were the wait to double after each failure, as it does when looking
  // in Sent, the run at minute 60 would most likely find nothing due.
  for (let minute = 0; minute < 60; minute += 1) await offline.run(1, { now: start + minute * 60_000 });
  assert.partialDeepStrictEqual(await post.flush(start + 60 * 60_000), { sent: 1 });
});

test('a server that cannot be reached is asked for an hour before the person is', async (t) => {
  await using post = await postOf(t);
  const id = await post.queue('in doubt');
  post.store.claimNextSend({ accountId: 1 });
  post.store.noteHandedOver({ id });
  // Refuses every sign-in, so Sent can never be looked at and each attempt counts as a failure.
  post.imap.accept = () => 'Not now';
  const start = Date.now();
  const asked: number[] = [];
  for (let minute = 0; minute < 120; minute += 1) {
    const { checked } = await post.runner().recover(1, { now: start + minute * 60_000 });
    if (checked > 0) asked.push(minute);
  }
  // The waits between the attempts double: 1, 2, 4, 8, 16 and 32 minutes, which makes 63 in all.
  // That attempt is the first one past the hour, so the message becomes "unknown" and is not
  // looked for in the remaining minutes.
  assert.deepEqual([post.states, asked], [['unknown'], [0, 1, 3, 7, 15, 31, 63]]);
});

test('every message leaves one copy in Sent, whoever files it and whatever goes wrong', async (t) => {
  await using post = await postOf(t);
  const copies = () => post.imap.folder('Sent').messages.length;
  post.imap.when(/APPEND/, { refuse: 'Full' });
  await post.queue('filed here, later');
  await post.flush();
  post.imap.recover();
  await post.flush();
  // The server works again, but the next attempt at filing is not due yet. The message counts as
  // sent all the same, since filing does not change its state.
  assert.deepEqual([post.states, copies()], [['sent'], 0]);
  await post.flush(Date.now() + 61_000);
  assert.equal(copies(), 1);

  // The answer of the server is lost, not the copy.
  post.imap.when(/APPEND/, { dropAfter: 0 });
  await post.queue('filed, but nobody heard');
  await post.flush();
  post.imap.recover();
  assert.ok(await post.flush(Date.now() + 61_000).then(({ filed }) => filed));
  // One copy for each of the two messages. The second was stored although its answer got lost, so
  // a retry that did not look first would make three.
  assert.equal(copies(), 2);

  // Gmail puts sent mail into Sent by itself, so the runner must leave it time to do so before
  // adding a copy.
  post.imapHost = 'imap.gmail.com';
  await post.queue('filed by the provider, late');
  await post.flush();
  assert.equal(copies(), 2);
  post.imap.deliver('Sent', post.smtp.messages.at(-1)?.raw ?? '');
  await post.flush();
  await post.queue('never filed by the provider');
  await post.flush();
  await post.flush(Date.now() + 61_000);
  // Two from before, one that the provider filed late, and one that the runner added after a
  // minute in which the provider's copy did not appear.
  assert.equal(copies(), 4);
});

test('a connection lost before the answer leaves the message to Sent', async (t) => {
  await using post = await postOf(t);
  await post.queue('once');
  post.smtp.react = ({ at }) => {
    if (at !== 'answer') return undefined;
    // This server files by itself.
    post.imap.deliver('Sent', post.smtp.messages[0]?.raw ?? '');
    return 'drop';
  };
  // The message was handed over, so it stays "sending" and is not queued again. The next round
  // finds the copy in Sent and confirms it, and the SMTP server has still seen one message.
  assert.partialDeepStrictEqual(await post.flush(), { sent: 0, failed: 1 });
  assert.deepEqual(post.states, ['sending']);
  assert.equal((await post.flush()).recovered.confirmed, 1);
  assert.deepEqual([post.states, post.smtp.messages.length], [['sent'], 1]);
});

test('a refusal for now keeps the queue, a refusal for good gives up one message and its invitation', async (t) => {
  await using post = await postOf(t);
  const invite = {
    eventId: 7,
    sequence: 1,
    when: null,
    rescheduled: false,
    undo: { sequence: 0, when: null, answers: [] },
  };
  await post.queue('first', ['bob@example.org'], invite);
  await post.queue('second');
  // Held in an object, so that the same handler can answer with another refusal later in the test.
  const reply = { text: '450 4.2.0 Greylisted' };
  post.smtp.react = ({ at }) => (at === 'recipient' ? reply.text : undefined);

  // A 4xx reply ends the run: the first message has failed for now, the second is not tried, and
  // both remain.
  assert.partialDeepStrictEqual(await post.flush(), { sent: 0, failed: 1, remaining: 2 });
  assert.deepEqual([post.states, post.gaveUp], [['queued', 'queued'], []]);
  reply.text = '550 5.1.1 No such user';
  const later = Date.now() + 3_600_000;
  assert.partialDeepStrictEqual(await post.flush(later), { sent: 0, failed: 1, remaining: 1 });
  // The first refusal for good also ended its run with one message remaining, so the second needs
  // a round of its own. It carries no invitation, and so a single one is given up.
  await post.flush(later);
  assert.deepEqual([post.states, post.gaveUp], [['failed', 'failed'], [invite]]);
  assert.match(post.store.outbox({ accountId: 1 })[0]?.last_error ?? '', /^Your mail server would not accept one/);
});

test('a message that some recipients did not get is sent, and says who', async (t) => {
  await using post = await postOf(t);
  await post.queue('partly', ['bob@example.org', 'gone@example.org']);
  post.smtp.react = (moment) =>
    moment.at === 'recipient' && moment.address === 'gone@example.org' ? '550 5.1.1 No such user' : undefined;
  // Filing fails on top of the refused recipient, to show that this reaches the log but not the
  // state or the error of the message.
  post.imap.when(/APPEND/, { refuse: 'Full' });
  await post.flush();
  const [row] = post.store.outbox({ accountId: 1 });
  assert.partialDeepStrictEqual(row, {
    state: 'sent',
    last_error: 'Sent, but your mail server refused this address: gone@example.org. They did not get it.',
  });
  assert.deepEqual(post.log, [
    'partly sent: 1 recipient(s) refused',
    'could not file in Sent: Your mail server would not accept a message into Sent.',
  ]);
});

test('a mailbox that is removed while its message is on its way sends nothing', async (t) => {
  await using post = await postOf(t);
  await post.queue('never');
  post.smtp.react = ({ at }) => {
    // The rows vanish after the message was claimed and before its content is handed over. The
    // runner has to notice this in between, or the server would hold a message.
    if (at === 'recipient') post.store.db.exec('DELETE FROM accounts; DELETE FROM outbox');
    return undefined;
  };
  assert.partialDeepStrictEqual(await post.flush(), { sent: 0, failed: 1 });
  assert.deepEqual(post.smtp.messages, []);
});

test('a sign-in that has ended gives up one message; a missing password none', async (t) => {
  const { store } = new TemporaryStore(t);
  for (const messageId of ['<a>', '<b>'])
    store.queueSend({ accountId: 1, raw: 'x', messageId, to: 'bob@example.org', undoMs: 0 });
  const failures = [
    new Error('We do not have a saved password.'),
    new SmtpError({ code: 'G_SIGN_IN_AGAIN', message: 'Sign in.' }),
  ];
  const openSmtp = async () => {
    // Takes the next error from the list at each connection, so the first run meets the missing
    // password and the second one the ended sign-in.
    throw failures.shift();
  };
  await new OutboxRunner({ store, openSmtp }).run(1);
  assert.deepEqual(
    store.outbox({ accountId: 1 }).map((row) => row.state),
    ['queued', 'queued'],
  );
  await new OutboxRunner({ store, openSmtp }).run(1);
  assert.deepEqual(
    store.outbox({ accountId: 1 }).map((row) => row.state),
    ['queued', 'failed'],
  );
});

test('killed between the last byte and the answer: one copy on the server, and the person decides', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-sending-'));
  t.after(() => rmSync(folder, { recursive: true }));
  // A database on disk, because the child process has to open the same one.
  const path = join(folder, 'mail.db');
  const before = new Store(path);
  before.addAccount(OWN);
  before.queueSend({
    accountId: 1,
    raw: 'Subject: Once\r\n\r\nHi\r\n',
    messageId: '<once@example.org>',
    to: 'bob@example.org',
    undoMs: 0,
  });
  before.close();

  const store = new Store(path);
  t.after(() => store.close());
  await using post = await Post.open(store);
  const child = fork(resolve(import.meta.dirname, 'support/send-due.ts'), [path, String(post.smtp.port)], {
    env: { ...process.env, NODE_EXTRA_CA_CERTS: AUTHORITY_FILE },
  });
  // Listens before anything can kill the child. The promise is awaited twice, in the handler and
  // in the test, and an exit that came earlier would be missed.
  const ended = once(child, 'exit');
  post.smtp.react = async ({ at }) => {
    if (at !== 'answer') return undefined;
    child.kill('SIGKILL');
    // The connection is dropped once the child is gone, so the child can neither see the loss nor
    // write anything about it to the store.
    await ended;
    return 'drop';
  };
  assert.deepEqual(await ended, [null, 'SIGKILL']);
  assert.deepEqual(post.states, ['sending']);

  post.smtp.react = () => undefined;
  // The server has the message but nothing stands in Sent, so nobody can tell what became of it.
  // It is marked "unknown", and a further round does not send it again.
  assert.equal((await post.flush()).recovered.unknown, 1);
  await post.flush();
  assert.deepEqual([post.states, post.smtp.messages.length], [['unknown'], 1]);
});
