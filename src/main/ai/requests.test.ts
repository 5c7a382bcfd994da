/*
 * Runs `summarise`, `draft` and `today` against a real HTTP server on the loopback address, and
 * checks both what leaves the computer and what the caller gets back. `connected` builds the
 * mailbox, the server and the attachment that joins them. The server puts each request into
 * `asked` before it calls `service.answer`, so a test sets `service.answer` first, runs an action,
 * and then reads `asked`. The expected mark numbers follow the order in which the texts are
 * hidden, so they change when that order does.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type TestContext, test } from 'node:test';
import { ServiceAttachment } from '../../../packages/desktop-core/src/store/service-attachment.ts';
import { loopbackServer } from '../../../packages/desktop-core/src/test-support/loopback-server.ts';
import { keep } from '../../../test/support/kept-mail.ts';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { saveConfig } from '../mailbox/config.ts';
import { type AiDeps, mailai, WORDS } from './requests.ts';

interface Asked {
  path: string | undefined;
  /**
   * The whole authorization header, with `Bearer` before the token.
   */
  token: string | undefined;
  /** As it travelled. */
  text: string;
}

/** A mailbox, and the AI account service that its computer is connected to. */
async function connected(t: TestContext) {
  const { mailbox } = testMailbox(t);
  const { store } = mailbox;
  const asked: Asked[] = [];
  const service = {
    answer: (_: IncomingMessage, response: ServerResponse): unknown => response.end('{"text": "Fine."}'),
  };
  // Recorded before it is answered, so a request whose connection is then destroyed still counts.
  const serverUrl = await loopbackServer(t, async (request, response) => {
    const text = (await request.toArray()).join('');
    asked.push({ path: request.url, token: request.headers.authorization, text });
    service.answer(request, response);
  });
  const attachment = new ServiceAttachment(store, [serverUrl]);
  // The stored address has a path of its own. The request must still arrive under `/api/`, which
  // the first test checks.
  attachment.attach({ kind: 'brask', serverUrl: `${serverUrl}/workspace` });
  const deps: AiDeps = { mailbox, store, attachment, tokenOf: () => 'the-token' };
  return { mailbox, store, asked, service, deps, attachment };
}

/**
 * The number gives both the Message-ID and the minute: letter 10 is dated 14:10. References to
 * letter 0 tie the later ones into its conversation.
 */
const letter = (number: number, text: string, references = '') => [
  `Message-ID: <${number}@quill.example>`,
  ...(references ? [`References: ${references}`] : []),
  'From: "Quill, Dora" <dora@quill.example>',
  'To: ann@example.org, Bram Tolley <bram@tolley.example>',
  `Date: Thu, 05 Mar 2026 14:${String(number % 60).padStart(2, '0')}:00 +0000`,
  'Subject: The boat of Dora',
  '',
  text,
];

test('the newest fifty of a long conversation go in one request, and nobody known is in it', async (t) => {
  const { mailbox, store, asked, service, deps } = await connected(t);
  mailbox.setDisplayName(1, 'Ann Larsen');
  const book = store.db
    .prepare('INSERT INTO contacts (book_id, uid, display_name) VALUES (1, 1, ?) RETURNING id')
    .pluck();
  store.db
    .prepare("INSERT INTO contact_fields (contact_id, kind, value) VALUES (?, 'email', ?)")
    .run(book.get('Mira Vance'), 'mira@vance');
  // Holds a full name, first names alone, a known address in capitals whose domain has no dot, so
  // that `ADDRESS` misses it, and an address that nobody knows.
  const words = 'Ann Larsen and Bram: ask Mira (MIRA@VANCE) or unknown@else.example.';
  // Ten more than fit in a request, so letters 0 to 9 are left out and the first one sent is
  // number 10.
  for (let number = 0; number < 60; number += 1) {
    // In the last letter 79 characters stand before 5,960 of filling, so the cut at 6,000 falls
    // within the filling.
    const long = number === 59 ? `${'Filled. '.repeat(745)}${words}`.slice(0, 6200) : '';
    await keep(mailbox, {
      lines: letter(number, `Number ${number}. ${words} ${long}`, number ? '<0@quill.example>' : ''),
    });
  }
  const { threadId = '' } = mailbox.inbox(1).threads[0] ?? {};
  // `{{Z9}}` was never given out and must come back untouched. The control character and the "é"
  // must vanish from the model's name, and `more` must not be passed on.
  service.answer = (_, response) =>
    response.end(
      JSON.stringify({ text: '{{N2}} asks {{N3}}. {{Z9}}', model: 'model\u0007-é1', provider: 'xai', more: 1 }),
    );

  const answer = await mailai.summarise(1, threadId, deps);
  assert.equal(asked.length, 1);
  const [{ path, token, text } = { text: '' }] = asked;
  assert.deepEqual([path, token], ['/api/desktop/v1/ai/mail/summarise/', 'Bearer the-token']);
  const { messages, subject } = JSON.parse(text);
  assert.equal(subject, 'The boat of {{N1}}');
  assert.equal(messages.length, 50);
  assert.match(messages[0].text, /^Number 10\. /);
  assert.equal(messages[0].date, '2026-03-05 14:10');
  // Looks through the raw body, so a name left in any field fails the test.
  assert.doesNotMatch(text, /dora|quill|bram|tolley|ann\b|larsen|mira|vance|else\.example/i);
  // The eight are Dora, "Quill, Dora", Ann Larsen, Bram and Mira as N1 to N5, and three addresses:
  // Dora's, Mira's and the unknown one.
  assert.deepEqual(answer, {
    ok: true,
    text: 'Quill, Dora asks Ann Larsen. {{Z9}}',
    hidden: 8,
    model: 'model-1',
    provider: 'xai',
  });
});

test('mail that Google keeps is never read for AI, connected or not', async (t) => {
  const { mailbox, asked, deps } = await connected(t);
  saveConfig(mailbox, 1, { auth: 'google' });
  const ref = await keep(mailbox, { lines: letter(1, 'Will you come?') });
  const { threadId = '' } = mailbox.inbox(1).threads[0] ?? {};
  // Counts the calls, to show that no letter is even opened before the refusal.
  const opened = t.mock.method(mailbox, 'open').mock;
  const refusal = { ok: false, why: WORDS.offServers };
  assert.deepEqual(await mailai.summarise(1, threadId, deps), refusal);
  assert.deepEqual(await mailai.draft(1, ref, 'Say yes', deps), refusal);
  assert.deepEqual(await mailai.today([1], deps), refusal);
  // Account 1 is dropped and account 2 is still looked at. It has no mail, so the reason is a
  // different one.
  assert.deepEqual(await mailai.today([1, 2], deps), { ok: false, why: WORDS.nothingWaiting }, 'of the other one');
  assert.deepEqual([asked.length, opened.callCount()], [0, 0]);
});

test('a reply is drafted from the letter and the words typed, also when the letter is gone', async (t) => {
  const { mailbox, asked, service, deps } = await connected(t);
  const ref = await keep(mailbox, { lines: letter(1, 'Will you come?') });
  service.answer = (_, response) => response.end('{"text": "\\n Dear {{N1}}, yes. \\n"}');
  const answer = await mailai.draft(1, ref, 'Tell Dora yes', deps);
  // The instruction is hidden first, which makes Dora N1. The sender line then adds A1 and N2, so
  // three marks went out.
  assert.deepEqual(answer, { ok: true, text: 'Dear Dora, yes.', hidden: 3 });
  // No letter has this uid, so the draft rests on the instruction alone.
  await mailai.draft(1, { ...ref, uid: 999 }, 'Say yes', deps);
  const [whole, bare] = asked.map(({ text }) => JSON.parse(text));
  assert.deepEqual(whole, {
    instruction: 'Tell {{N1}} yes',
    original: {
      from: '"{{N2}}" <{{A1}}>',
      date: '2026-03-05 14:01',
      subject: 'The boat of {{N1}}',
      text: 'Will you come?',
    },
  });
  assert.deepEqual(bare, { instruction: 'Say yes', original: null });
});

test('every refusal is one sentence, and the mail follows no redirect', async (t) => {
  const { mailbox, asked, service, deps, attachment } = await connected(t);
  await keep(mailbox, { lines: letter(1, 'Will you come?') });
  const today = () => mailai.today([1], deps);
  const answers: [status: number, body: string, answer: object][] = [
    [401, '', { why: WORDS.gone, connect: true, status: 401 }],
    [429, '{"detail": "Your budget is spent."}', { why: 'Your budget is spent.', status: 429 }],
    [500, '<h1>Oh</h1>', { why: WORDS.failed, status: 500 }],
    [307, '', { why: WORDS.failed, status: 307 }],
    [200, '{"text": " "}', { why: WORDS.empty }],
    [200, 'null', { why: WORDS.empty }],
  ];
  for (const [status, body, answer] of answers) {
    // Every answer carries a location, but only 307 makes it a redirect.
    service.answer = (_, response) => response.writeHead(status, { location: '/elsewhere' }).end(body);
    assert.deepEqual(await today(), { ok: false, ...answer });
  }
  // A redirect that was followed would have left one request more than there are answers.
  assert.equal(asked.length, answers.length);
  service.answer = (_, response) => response.destroy();
  assert.deepEqual(await today(), { ok: false, why: WORDS.offline });

  // The refusals from here on come before anything is sent, so this count must still hold at the
  // end.
  const count = asked.length;
  const sealed = () => {
    throw new Error('There is no keyring.');
  };
  assert.deepEqual(await mailai.today([1], { ...deps, tokenOf: sealed }), {
    ok: false,
    why: WORDS.noToken,
    connect: true,
  });
  // Shares the store, and with it the connection, but its list lacks the connected server.
  const otherBuild = new ServiceAttachment(mailbox.store, ['https://accounts.example']);
  assert.deepEqual(await mailai.today([1], { ...deps, attachment: otherBuild }), { ok: false, why: WORDS.noAddress });
  // Comes last, because the cases above need the connection.
  attachment.detach();
  assert.deepEqual(await today(), { ok: false, why: WORDS.notConnected, connect: true });
  assert.equal(asked.length, count);
});
