import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AUTHORITY_FILE } from './support/certificate.ts';
import { FakeImap } from './support/fake-imap.ts';
import { FakeSmtp } from './support/fake-smtp.ts';
import { newComputer, Program, until } from './support/program.ts';

test('a page adds a mailbox, fetches it, sets it up and removes it', async () => {
  await using imap = await FakeImap.start();
  for (const name of ['one', 'two', 'three']) {
    imap.deliver('INBOX', `From: bob@example.net\r\nSubject: ${name}\r\nMessage-ID: <${name}@x>\r\n\r\nwords`);
  }
  using computer = newComputer();
  computer.environment.NODE_EXTRA_CA_CERTS = AUTHORITY_FILE;
  await using program = await new Program(computer).loaded();
  const asked = <Answer>(call: string) => program.page<Answer>(`vtr.${call}`);

  const google = { email: 'a@example.org', password: 'x', host: 'mail.example.org', smtpHost: ' SMTP.GMAIL.COM. ' };
  const refusal = await asked(`addMailbox(${JSON.stringify(google)})`);
  assert.partialDeepStrictEqual(refusal, { ok: false, code: 'GMAIL_SOON' });

  const { host, port } = imap.address;
  const details = { email: ' ann@example.org ', password: 'secret', host, port: String(port), tls: 'starttls' };
  const added = await asked(`addMailbox(${JSON.stringify(details)})`);
  assert.partialDeepStrictEqual(added, { ok: true, data: { id: 1, email: 'ann@example.org', host } });

  await program.page('globalThis.heard = []; void vtr.onSyncProgress((step) => heard.push(step))');
  assert.partialDeepStrictEqual(await asked('syncNow("1")'), { ok: true, data: { fetched: 3, complete: true } });
  assert.deepEqual(await program.page('heard'), [{ folder: 'INBOX', done: 1, total: 1, fetched: 3 }]);
  assert.partialDeepStrictEqual(await asked('mailboxes()'), { data: [{ id: 1, hasPassword: true, messages: 3 }] });

  const forwarding = { enabled: true, to: 'me@elsewhere.example' };
  await asked(`setAway(1, { enabled: 1, message: 'Away', forwarding: ${JSON.stringify(forwarding)} })`);
  const backwards = await asked('setAway(1, { enabled: true, from: "2025-02-02", to: "2025-02-01" })');
  assert.partialDeepStrictEqual(backwards, { ok: false, code: 'ERROR' });
  await asked('setAway(1, { enabled: false, message: null })');
  assert.partialDeepStrictEqual(await asked('away(1)'), { data: { enabled: false, from: '', forwarding } });
  assert.deepEqual(await asked('setRules([{ name: "Bob" }])'), { ok: true, data: { count: 1 } });
  assert.partialDeepStrictEqual(await asked('rules()'), { data: { rules: [{ id: 'r0', name: 'Bob' }] } });
  assert.deepEqual(await asked('setMuted(1, "<one@x>", "yes")'), { ok: true, data: { muted: false } });

  await program.run(({ frame }) => frame.store?.saveDraft({ accountId: 1, subject: 'unsent', sessionId: 'test' }));
  await program.run(({ frame }) => {
    if (frame.tray) frame.tray.setWaiting = (count) => void Reflect.set(globalThis, 'waiting', count);
  });
  assert.deepEqual(await asked('forgetMailbox(1)'), { ok: true, data: { draftsRemoved: 1 } });
  await until(() => program.run(() => Reflect.get(globalThis, 'waiting') === 0), 'the icon to count nothing');
  assert.deepEqual(await asked('mailboxes()'), { ok: true, data: [] });
  assert.deepEqual(await asked('forgetMailbox(1)'), { ok: true, data: { draftsRemoved: 0 } });
});

test('no server is trusted without a good certificate, whatever the environment says', async () => {
  await using smtp = await FakeSmtp.start({ secure: true });
  using computer = newComputer();
  computer.environment.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  await using program = await new Program(computer).loaded();
  const met = await program.run(async (_inside, port) => {
    const { connect } = await import('node:tls');
    return new Promise((resolve) => {
      const socket = connect({ port, host: 'localhost' }, () => resolve('trusted'));
      socket.on('error', (failure) => resolve(failure.message));
    });
  }, smtp.port);
  assert.match(String(met), /^unable to verify/);
});
