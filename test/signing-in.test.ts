/*
 * Starts the real program and takes it through a Microsoft sign-in against a fake identity service
 * and a fake IMAP server. The program's calls for the browser and for the mail server are
 * redirected from inside, and the test opens the sign-in page in the browser's place. At the end
 * it searches the program's output and the files at the top of its data folder for the keys.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { FakeIdentity } from '../src/main/check/fake-identity.ts';
import { MICROSOFT_CLIENT_ID } from '../src/main/config.ts';
import { ISSUER, PERSONAL_TENANT } from '../src/main/sign-in/mssignin.ts';
import { AUTHORITY_FILE } from './support/certificate.ts';
import { FakeImap } from './support/fake-imap.ts';
import { newComputer, Program, until } from './support/program.ts';

test('the running program signs a mailbox in through the browser, and its keys stand nowhere', async () => {
  using computer = newComputer();
  // Set before the program starts, since Node reads this variable only at the start of a process.
  computer.environment.NODE_EXTRA_CA_CERTS = AUTHORITY_FILE;
  await using identity = await FakeIdentity.start();
  identity.clientId = MICROSOFT_CLIENT_ID;
  identity.claims = { tid: PERSONAL_TENANT, iss: ISSUER, email: 'ann@hotmail.com' };
  await using imap = await FakeImap.start({ accept: ({ mechanism }) => mechanism === 'XOAUTH2' || 'no' });
  await using program = new Program(computer);

  await program.loaded();

  // Not awaited yet: the sign-in ends only after the page has been opened, which happens further
  // down.
  const adding = program.run(
    async ({ frame, shell }, authority, server) => {
      const { mailbox } = frame;
      if (!mailbox?.microsoft) throw new Error('This copy cannot sign in with Microsoft.');
      Object.assign(mailbox.microsoft, { authority });
      const connect = mailbox.connect;
      mailbox.connect = (details) => connect({ ...details, ...server });
      // Prints the address instead of opening a browser. The space after it marks its end: the
      // pattern below needs that space, so an address that has arrived in part does not match.
      shell.shell.openExternal = async (address) => console.log(`opened ${address} `);
      return mailbox.addMicrosoft({ email: 'ann@hotmail.com' });
    },
    identity.url,
    imap.address,
  );
  const opened = () => /opened (\S+) /.exec(program.output)?.[1] ?? '';
  await until(() => opened() !== '', 'the sign-in page');
  identity.openPage(opened());

  const added = await adding;
  assert.equal(added.email, 'ann@hotmail.com');
  assert.deepEqual(await program.run(({ frame }) => frame.mailbox?.list().map(({ signIn }) => signIn)), ['microsoft']);
  const written = readdirSync(computer.data, { withFileTypes: true }).filter((entry) => entry.isFile());
  // Latin-1 turns every byte into one character, so binary files such as a database can be
  // searched as well.
  const onDisk = written.map(({ name }) => readFileSync(join(computer.data, name), 'latin1')).join();
  for (const secret of ['refresh-2', 'key-2']) assert.ok(!onDisk.includes(secret) && !program.output.includes(secret));
});
