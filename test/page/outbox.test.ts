import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Moment } from '../support/fake-smtp.ts';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';
import { type } from '../support/writing.ts';

/** Longer than the connection holds by itself: its first bytes arrive before its last ones have left. */
const LARGE = 'line\n'.repeat(1_600_000);

/** Queues a message that is due at once. */
const queue = (live: LivePage, mailbox: number, subject: string, text = 'words') =>
  live.program.run(
    async ({ frame }, id, ...[wanted, words]) => {
      await frame.mailbox?.send(id, { to: 'bob@b.example', subject: wanted, text: words ?? '', undoMs: 0 });
    },
    mailbox,
    subject,
    text,
  );

/**
 * Twice, since the program may be in the middle of a flush that has passed by what was queued just now; and later, since
 * it may have tried before it had its password.
 */
const flush = (live: LivePage, mailbox = 1) =>
  live.program.run(async ({ frame }, id) => {
    const now = Date.now() + 3_600_000;
    await frame.mailbox?.flushOutbox(id, { now });
    await frame.mailbox?.flushOutbox(id, { now });
  }, mailbox);

const states = (live: LivePage): Promise<Record<string, string>> =>
  live.program.run(({ frame }) =>
    Object.fromEntries([1, 2].flatMap((id) => frame.mailbox?.outbox(id) ?? []).map((row) => [row.subject, row.state])),
  );

const sent = (live: LivePage): string[] =>
  live.smtp.messages.map(({ raw }) => /^Subject: (.*)\r$/m.exec(raw.toString())?.[1] ?? '').sort();

/** Presses a button in the row of a message. */
const settle = (live: LivePage, subject: string, label: string) =>
  live.run(
    ({ $ }, ...[wanted, word]) => {
      const row = [...$('outbox-rows').children].find((each) => each.textContent?.includes(wanted ?? ''));
      const button = [...(row?.querySelectorAll('button') ?? [])].find(({ textContent }) => textContent === word);
      if (!button) throw new Error(`There is no "${word}" for ${wanted}: ${$('outbox-rows').textContent}`);
      button.click();
    },
    subject,
    label,
  );

test('sending interrupted at any step goes on by itself, or is settled by the person, and nothing is lost or doubled', async () => {
  await using live = await LivePage.withMail();
  await live.addMailbox('ann@second.example');
  await live.reload();

  const steps: [Moment['at'], text?: string][] = [['connection'], ['first bytes', LARGE], ['answer']];
  for (const [step, text] of steps) {
    await queue(live, 1, step, text);
    const { promise: killed, resolve } = Promise.withResolvers<void>();
    live.smtp.react = async ({ at }) => {
      if (at !== step) return undefined;
      await live.kill();
      resolve();
      return 'drop';
    };
    await Promise.allSettled([flush(live), killed]);
    live.smtp.react = () => undefined;
    await live.start();
    await live.program.run(({ frame }) => {
      for (const id of [1, 2]) frame.mailbox?.sessionOnly.set(id, 'secret');
    });
    await flush(live);
    assert.equal((await states(live))[step], step === 'answer' ? 'unknown' : 'sent');
  }

  // The same without a crash, and what a server refuses for good in the mailbox that is not in hand.
  live.smtp.react = ({ at }) => (at === 'answer' ? 'drop' : undefined);
  for (const subject of ['arrived', 'unwanted']) {
    await queue(live, 1, subject);
    await flush(live);
  }
  live.smtp.react = ({ at }) => (at === 'recipient' ? '550 5.1.1 No such user' : undefined);
  for (const subject of ['corrected', 'given up']) {
    await queue(live, 2, subject);
    await flush(live, 2);
  }
  live.smtp.react = () => undefined;

  await live.run(({ VtrMail }) => VtrMail.refreshOutbox());
  const line = await live.run(({ $ }) => [$('outbox-line').firstChild?.textContent, $('outbox-line').textContent]);
  assert.equal(line[0], '3 messages may or may not have been sent. ');
  assert.match(line[1] ?? '', / 2 could not be sent\. Settle it$/);
  await live.click('#outbox-line > button');
  await live.until(({ $ }) => $('outbox-rows').childElementCount === 5);
  for (const [subject, label] of [
    ['answer', 'Send it again'],
    ['arrived', 'It was sent'],
    ['unwanted', 'Throw it away'],
    ['corrected', 'Try again'],
    ['given up', 'Throw it away'],
  ] as const) {
    await settle(live, subject, label);
    await live.until(({ $ }, gone) => !$('outbox-rows').textContent?.includes(gone), subject);
  }
  await live.until(({ $ }) => !$('outbox-empty').hidden && $('outbox-line').hidden);
  const once = ['connection', 'first bytes', 'arrived', 'corrected'];
  assert.deepEqual(sent(live), [...once, 'answer', 'answer', 'unwanted'].sort());
  const copies = () =>
    live.imap
      .folder('Sent')
      .messages.map(({ raw }) => /^Subject: (.*)\r$/m.exec(raw.toString())?.[1] ?? '')
      .filter((subject) => sent(live).includes(subject))
      .sort();
  await until(() => copies().length === once.length + 1, 'the copies in Sent');
  assert.deepEqual(copies(), [...once, 'answer'].sort());
});

test('an answered conversation leaves the list once its answer has gone, and is kept in one place', async () => {
  await using live = await LivePage.withMail();
  const subject = 'Keys to the boathouse';
  const isListed = () => live.run(({ items }, wanted) => items.some((row) => row.subject === wanted), subject);
  assert.equal(await isListed(), true);
  await live.read(subject);
  await live.click('#reader [data-action="reply"]');
  await live.until(({ $ }) => !$('composer').hidden);
  await type(live, 'On Saturday, please.');
  await live.click('#c-send');
  await live.until(({ $ }) => !$('outbox-line').hidden);
  await live.click('#outbox-line');
  await live.until(({ $ }) => $('outbox-rows').querySelector('button')?.textContent === 'Take it back');
  await live.program.run(({ frame }) => frame.mailbox?.flushOutbox(1, { now: Date.now() + 20_000 }));
  // What has gone is not offered back.
  await live.until(({ $ }) => /sent$/.test($('outbox-rows').textContent) && !$('outbox-rows').querySelector('button'));
  await until(async () => !(await isListed()), 'the conversation to leave the list');
  assert.doesNotMatch((await live.run(({ $ }) => $('sync-line').textContent)) ?? '', /New mail/);
  const kept = await live.program.run(({ frame }) =>
    frame.store?.sql('SELECT length(raw) AS bytes, envelope FROM outbox').all(),
  );
  assert.deepEqual(kept, [{ bytes: 0, envelope: '[]' }]);
});
