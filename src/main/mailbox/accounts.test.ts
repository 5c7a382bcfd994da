/*
 * Tests adding mailboxes and changing their credentials and servers against fake IMAP and SMTP
 * servers. Each test builds its own mailbox, and some restart it to see what was really stored.
 * The common rule is that a change is kept only after the servers accept it, and that a password
 * never reaches the disk readable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { FakeImap } from '../../../test/support/fake-imap.ts';
import { FakeSmtp } from '../../../test/support/fake-smtp.ts';
import { leadTo, testMailbox } from '../../../test/support/mailbox.ts';
import { configOf, saveConfig } from './config.ts';
import { credentialOf, keysOf } from './keys.ts';

trustTestServers();

const PASSWORD = 'correct horse battery';

test('a mailbox is added only once its inbox has opened, and a refusal leaves nothing of the password', async (t) => {
  // Each row holds a name, the fake server's options, a last arrangement before the attempt, and
  // the code expected.
  const refusals: [string, Parameters<typeof FakeImap.start>[0], (imap: FakeImap) => void, string][] = [
    ['the inbox does not open', {}, (imap) => imap.when(/^EXAMINE/, { refuse: 'no' }), 'FOLDER_OPEN_FAILED'],
    ['the password is refused', { accept: () => 'no' }, () => {}, 'AUTH_FAILED'],
    ['the connection cannot be protected', { protection: 'none' }, () => {}, 'CONNECT_FAILED'],
  ];
  for (const [name, options, arrange, code] of refusals) {
    await t.test(name, async (t) => {
      const { mailbox, temporary, lines } = testMailbox(t);
      await using imap = await FakeImap.start(options);
      arrange(imap);

      const details = { ...imap.address, email: 'new@example.org', password: PASSWORD, tls: 'starttls' as const };
      await assert.rejects(mailbox.add(details), { code });

      // The test mailbox starts with two accounts, so two means that the refused one left no row.
      assert.equal(mailbox.store.db.prepare('SELECT COUNT(*) FROM accounts').pluck().get(), 2);
      assert.equal(mailbox.store.db.prepare('SELECT COUNT(*) FROM secrets').pluck().get(), 0);
      assert.ok(!temporary.holdsOnDisk(PASSWORD) && !lines.join().includes(PASSWORD));
      // Only here must the password stay unsent: without protection it may not travel at all,
      // while a refused sign-in has to send it.
      if (options?.protection === 'none') assert.ok(!imap.commands.join('\n').includes('horse'));
    });
  }
});

test('an added mailbox is there after a restart, with its password sealed', async (t) => {
  const { mailbox, temporary, restart } = testMailbox(t);
  mailbox.identities = () => [];
  await using imap = await FakeImap.start();
  const { host, port } = imap.address;

  // `user` differs from the address on purpose, to show that it is kept.
  const form = { host, port, email: 'new@example.org', user: 'ann', password: PASSWORD, smtpPort: 25 };
  const added = await mailbox.add(form);

  assert.deepEqual(added, { id: 3, email: 'new@example.org', host, sealed: true, why: '' });
  // The same form a second time is refused as a duplicate.
  await assert.rejects(mailbox.add(form), { code: 'ALREADY_HERE' });
  const next = restart();
  next.identities = () => [];
  const record = next.list().find(({ id }) => id === 3);
  // The SMTP port 25 is absent: it came without an SMTP host and was not kept.
  assert.deepEqual(configOf(next, 3), { host, port, user: 'ann' });
  assert.equal(record?.hasPassword, true);
  assert.equal(record?.guessedSmtpHost, 'localhost');
  assert.equal(credentialOf(next, 3, 'password'), PASSWORD);
  assert.ok(!temporary.holdsOnDisk(PASSWORD));
  await (await next.openImap(3)).close();
  // Account 1 is one of the two that were there from the start, and it has no password.
  await assert.rejects(async () => next.openImap(1), { code: 'NO_PASSWORD' });
});

test('where nothing can be sealed, a password lasts for this run, until it can be', async (t) => {
  const { mailbox, keyring, restart, lines } = testMailbox(t);
  mailbox.identities = () => [];
  await using imap = await FakeImap.start();
  // From here sealing fails, so the password can only be held in memory.
  keyring.works = false;

  const added = await mailbox.add({ ...imap.address, email: 'new@example.org', password: PASSWORD });

  assert.equal(added.sealed, false);
  assert.match(added.why, /cannot store the password safely/);
  assert.match(lines[0] ?? '', /^\[mail\] 3: password held for this session only — This computer/);
  const { hasPassword, passwordSessionOnly } = mailbox.list()[2] ?? {};
  assert.deepEqual([hasPassword, passwordSessionOnly], [true, true]);
  await (await mailbox.openImap(3)).close();

  // The restart loses the held password but not the account, which is still third in the list.
  const next = restart();
  next.identities = () => [];
  assert.equal(next.list()[2]?.hasPassword, false);
  keyring.works = true;
  // Changing the password once sealing works stores it for good and empties the session-only set.
  assert.equal((await next.changePassword(3, PASSWORD)).sealed, true);
  assert.equal(next.sessionOnly.size, 0);

  // Now two passwords exist: the older one sealed, the newest held for this run. Even with the
  // keyring working again, the held one must win.
  keyring.works = false;
  await next.changePassword(3, 'the newest');
  keyring.works = true;
  assert.equal(credentialOf(next, 3, 'password'), 'the newest', 'not the one that is still sealed');
});

test('a password or a server that does not work changes nothing', async (t) => {
  const { mailbox } = testMailbox(t);
  // Accepts the one right password and answers any other with a refusal.
  await using imap = await FakeImap.start({ accept: ({ secret }) => secret === PASSWORD || 'no' });
  await using smtp = await FakeSmtp.start();
  const { host, port } = imap.address;
  const { id } = await mailbox.add({ host, port, email: 'new@example.org', password: PASSWORD, tls: 'starttls' });

  await assert.rejects(mailbox.changePassword(id, 'wrong'), { code: 'AUTH_FAILED' });
  assert.equal(credentialOf(mailbox, id, 'password'), PASSWORD);

  // Refuses at the sign-in step alone; undefined leaves the other steps to the fake server's usual
  // answers.
  smtp.react = ({ at }) => (at === 'sign-in' ? '535 5.7.8 no' : undefined);
  const withSmtp = { smtpHost: 'localhost', smtpPort: smtp.port };
  await assert.rejects(mailbox.updateServers(id, withSmtp), { code: 'AUTH_FAILED' });
  // The IMAP server was fine, yet nothing of the new SMTP settings is stored, because their
  // sign-in failed.
  assert.deepEqual(configOf(mailbox, id), { host, port, tls: 'starttls' });

  smtp.react = () => undefined;
  await mailbox.updateServers(id, withSmtp);
  assert.deepEqual(configOf(mailbox, id), { host, port, tls: 'starttls', ...withSmtp });
  // An empty SMTP host clears the port along with it.
  await mailbox.updateServers(id, { smtpHost: '' });
  assert.deepEqual(configOf(mailbox, id), { host, port, tls: 'starttls' });
});

test('an app password is used as it is meant, where it is one', async (t) => {
  const { mailbox } = testMailbox(t);
  await using imap = await FakeImap.start();
  const asked = leadTo(mailbox, imap);
  // For the first host the spaces are only for reading, so 'abcd efgh ijkl mnop' is sent as
  // sixteen letters. For the other they may belong to the password and stay. `secure` is false
  // there because STARTTLS begins unprotected.
  const printed = 'abcd efgh ijkl mnop';
  await mailbox.add({ email: 'ann@yahoo.example', host: 'imap.mail.yahoo.com', password: printed });
  await mailbox.add({ email: 'ann@other.example', host: 'imap.other.example', password: printed, tls: 'starttls' });
  assert.deepEqual(
    asked.map(({ pass, secure }) => [pass, secure]),
    [
      ['abcdefghijklmnop', true],
      [printed, false],
    ],
  );
});

test("a provider's key goes to no server but its own", async (t) => {
  const { mailbox } = testMailbox(t);
  // No connection is made. The error "Connected." shows that the host check let the attempt
  // through.
  mailbox.connect = () => Promise.reject(new Error('Connected.'));
  for (const [auth, host, own] of [
    ['google', 'imap.gmail.com', 'imap.googlemail.com'],
    ['microsoft', 'outlook.office365.com', 'imap-mail.outlook.com'],
  ] as const) {
    saveConfig(mailbox, 1, { auth, host });
    // Valid for another hour (3,600,000 ms), so the key does not count as expired.
    keysOf(mailbox, auth).hold(1, { accessToken: 'key', expiresAt: Date.now() + 3_600_000 });
    await assert.rejects(mailbox.updateServers(1, { host: own }), /Connected/);
    // The first host merely begins with the provider's name and the second is misspelt. Both must
    // fail with `OTHER_SERVER`; reaching `connect` would give an error without that code.
    for (const typed of [{ host: `${host}.example` }, { smtpHost: 'smtp.gmial.com' }]) {
      await assert.rejects(mailbox.updateServers(1, typed), { code: 'OTHER_SERVER' }, JSON.stringify(typed));
    }
  }
});
