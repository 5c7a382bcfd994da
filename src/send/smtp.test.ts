/*
 * Drives SmtpClient against a fake server on this machine and looks at both ends: what the caller
 * gets back, and which commands and messages the server recorded. A test steers the server through
 * its react hook, which may answer, delay or drop at a given moment. The first test must stay
 * first, because it needs the test certificate to be untrusted and then trusts it for those that
 * follow. The last test needs no server.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { trustTestServers } from '../../test/support/certificate.ts';
import { FakeSmtp, type Moment } from '../../test/support/fake-smtp.ts';
import { guessSmtp, SmtpClient, type SmtpDetails, type SmtpError } from './smtp.ts';

/**
 * The details come last, so a test can override any default. The password stays in place even when
 * a test adds an access token.
 */
const client = (server: FakeSmtp, details: Partial<SmtpDetails> = {}) =>
  new SmtpClient({ host: '127.0.0.1', port: server.port, secure: false, user: 'ann', pass: 'secret', ...details });

const FROM = 'ann@example.org';
/**
 * Bytes that are easily damaged on the way: a lone dot ends a message in SMTP, a leading dot has
 * to be doubled for the journey, and "ë" is not ASCII.
 */
const raw = Buffer.from('Subject: Hi\r\nBcc-like: x\r\n\r\n.\r\n..two\r\nZoë\r\n');

/**
 * Both handlers go to one then, so the failure raised by assert.fail is not caught by the second
 * and handed back as if it were the client's.
 */
async function failureOf(work: Promise<unknown>): Promise<SmtpError> {
  return work.then(
    () => assert.fail('It went well.'),
    (failure) => failure,
  );
}

test('no password goes to a server that nobody vouches for or that cannot encrypt', async () => {
  // Encrypted from the start, and upgraded after a plain greeting: the certificate has to be
  // checked on both ways in.
  for (const secure of [true, false]) {
    await using server = await FakeSmtp.start({ secure });
    const { code, message } = await failureOf(client(server, { secure }).verify());
    assert.equal(code, 'INSECURE_CERTIFICATE');
    assert.match(message, /certificate for "127\.0\.0\.1"/);
    assert.ok(!server.commands.some((line) => line.startsWith('AUTH')));
  }
  // Only after the loop, which needs an untrusted certificate. From here on a refusal can no
  // longer be blamed on the certificate, so the plain server below is refused for its lack of
  // encryption.
  trustTestServers();
  await using server = await FakeSmtp.start({ plain: true });
  const failure = await failureOf(client(server).verify());
  assert.equal(failure.retryable, true);
  assert.ok(!server.commands.some((line) => line.startsWith('AUTH')), server.commands.join('\n'));
});

test('messages go out as they are, over one connection, to the envelope alone', async () => {
  await using server = await FakeSmtp.start();
  const smtp = client(server);
  server.react = (moment) =>
    moment.at === 'recipient' && moment.address.startsWith('gone') ? '550 5.1.1 No such user' : undefined;
  // Bob is named twice but accepted once. One refused address does not fail the send; it comes
  // back in the receipt, spelled as the caller wrote it.
  const to = ['bob@example.org', 'gone@bücher.example', 'bob@example.org'];
  const large = Buffer.concat([raw, Buffer.from('line\r\n'.repeat(200_000))]);

  const receipt = await smtp.sendRaw({ from: FROM, to, raw });
  await smtp.sendRaw({ from: FROM, to: ['cat@example.org'], raw: large });
  smtp.close();

  assert.deepEqual([receipt.accepted, receipt.rejected], [['bob@example.org'], ['gone@bücher.example']]);
  assert.match(receipt.response, /^250 /);
  assert.deepEqual(server.messages, [
    { from: FROM, to: ['bob@example.org'], raw },
    { from: FROM, to: ['cat@example.org'], raw: large },
  ]);
  assert.equal(server.connections, 1);
  // On the wire the domain takes its ASCII form, unlike in the receipt above.
  assert.ok(server.commands.includes('RCPT TO:<gone@xn--bcher-kva.example>'));
});

test('a message counts as handed over only when nothing of it is left to say', async () => {
  // Large enough that a drop at the first bytes comes while much of it is still unsent.
  const large = Buffer.alloc(8_000_000, 'line\r\n');
  // The last two rows differ only in the server's reaction after the hand-over. A drop leaves the
  // message in doubt, so unanswered is true; a 451 is an answer, so the message can simply be
  // queued again.
  const cases: [Moment['at'], raw: Buffer, handedOver: boolean, reaction: string, unanswered: boolean][] = [
    ['recipient', raw, false, 'drop', false],
    ['first bytes', large, false, 'drop', false],
    ['answer', raw, true, 'drop', true],
    ['answer', raw, true, '451 4.3.0 Not now', false],
  ];
  for (const [at, message, expected, reaction, unanswered] of cases) {
    await using server = await FakeSmtp.start();
    server.react = (moment) => (moment.at === at ? reaction : undefined);
    let handedOver = false;
    const sending = client(server).sendRaw({
      from: FROM,
      to: ['bob@example.org'],
      raw: message,
      onHandOver: () => {
        // If this fails, handedOver stays false and the comparison below fails as well.
        assert.equal(server.messages.length, 0, 'noted before the server has the message');
        handedOver = true;
      },
    });
    const failure = await failureOf(sending);
    // Retryable is true even for the unanswered case, so a caller has to look at unanswered first,
    // as the outbox does.
    assert.deepEqual([handedOver, failure.unanswered, failure.retryable], [expected, unanswered, true], at);
  }
});

test('a server may take its time over the answer to a whole message', async () => {
  await using server = await FakeSmtp.start();
  // The answer takes 2000 ms against a timeout of 1500 ms. Giving up here would put a message in
  // doubt that the server was about to accept.
  server.react = ({ at }) => (at === 'answer' ? pause(2000, undefined) : undefined);
  const { accepted } = await client(server, { timeoutMs: 1500 }).sendRaw({ from: FROM, to: ['bob@example.org'], raw });
  assert.deepEqual(accepted, ['bob@example.org']);
});

test('a message whose hand-over cannot be noted never becomes complete', async () => {
  await using server = await FakeSmtp.start();
  // The outbox's own callback can throw too, for instance when the mailbox was removed meanwhile.
  // The message must then stay incomplete at the server, or it would go out with no record of it.
  const onHandOver = () => {
    throw new Error('The disk is full.');
  };
  const failure = await failureOf(client(server).sendRaw({ from: FROM, to: ['bob@example.org'], raw, onHandOver }));
  assert.equal(failure.unanswered, false);
  assert.deepEqual(server.messages, []);
});

test('a refused key is reported to its holder, and no secret stays on the client or its failure', async () => {
  await using server = await FakeSmtp.start({ secure: true });
  let refusals = 0;
  const onRefused = () => {
    refusals += 1;
  };
  // One client serves all three sign-ins below, while the server's reaction changes between them.
  const smtp = client(server, { secure: true, accessToken: 'the-key', onRefused });
  assert.equal(await smtp.verify(), true);

  server.react = (moment) => (moment.at === 'sign-in' ? '535 5.7.3 Authentication unsuccessful' : undefined);
  const failure = await failureOf(smtp.verify());
  // The count is 1 after one good sign-in and one refused, so success reports nothing.
  assert.deepEqual([failure.code, refusals], ['AUTH_MICROSOFT_REFUSED', 1]);
  server.react = (moment) => (moment.at === 'sign-in' ? '535 5.7.139 Authentication unsuccessful' : undefined);
  assert.equal((await failureOf(smtp.verify())).code, 'SMTP_AUTH_OFF');
  // Both strings are looked for, because the helper passes its default password along with the
  // key.
  assert.doesNotMatch(JSON.stringify([smtp, failure, failure.cause]), /the-key|secret/);
});

test('the submission server is guessed from the IMAP server', () => {
  // Spaces and capitals are dropped and a leading "imap" becomes "smtp"; a host without that
  // prefix, as in the next line, is kept.
  assert.deepEqual(guessSmtp(' IMAP.Example.org '), { host: 'smtp.example.org', port: 587, secure: false });
  assert.deepEqual(guessSmtp('mail.example.org'), { host: 'mail.example.org', port: 587, secure: false });
  // Gmail is an exception to the usual 587: port 465 is encrypted from the first byte, hence
  // secure is true.
  assert.deepEqual(guessSmtp('imap.gmail.com'), { host: 'smtp.gmail.com', port: 465, secure: true });
  assert.deepEqual(guessSmtp(''), { host: '', port: 587, secure: null });
});
