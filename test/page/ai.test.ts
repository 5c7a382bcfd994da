import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type AiService, aiService } from '../support/ai-service.ts';
import { LivePage } from '../support/page.ts';
import { Program, until } from '../support/program.ts';
import { ANN, deliverSamples } from '../support/sample-mail.ts';
import { type } from '../support/writing.ts';

const QUOTE = 'Re: Quote for the workshop furniture';

/** Ann's mail, and the AI account service on loopback. */
async function withAi(t: TestContext): Promise<{ live: LivePage; service: AiService }> {
  const live = await LivePage.open();
  t.after(() => live[Symbol.asyncDispose]());
  const service = await aiService(t, live);
  deliverSamples(live.imap);
  await live.addMailbox(ANN);
  await live.reload();
  return { live, service };
}

/** As after a Connect. */
async function attach(live: LivePage, { address }: AiService): Promise<void> {
  await live.program.run(({ frame, shell }, serverUrl) => {
    const { safeStorage } = shell;
    frame.store?.attachment.attach({ kind: 'tandrel', serverUrl });
    const sealing = {
      available: () => true,
      seal: (text: string) => safeStorage.encryptString(text),
      open: (sealed: Buffer) => safeStorage.decryptString(sealed),
    };
    frame.store?.secrets(sealing).put('attach', 'token', 'right-token');
  }, address);
}

/** Presses Connect, and answers what its page in the browser is handed to come back with. */
async function connect(live: LivePage, product: string): Promise<string> {
  const before = (await live.program.opened()).length;
  await live.click(`#ai-connect-${product}`);
  await until(async () => (await live.program.opened()).length > before, 'the page in the browser');
  return new URL((await live.program.opened()).at(-1) ?? '').searchParams.get('state') ?? '';
}

/** The browser opens a link of ours: the system starts the program once more with it. */
async function handBack(live: LivePage, fields: Record<string, string>): Promise<void> {
  await using second = new Program(live.computer, `vtr://attach?${new URLSearchParams(fields)}`);
  await second.exited;
}

test('only the handback of the Connect that was pressed last connects an account, once, and its key can be read nowhere', async (t) => {
  const { live, service } = await withAi(t);
  const account = { kind: 'brask', server: service.address };
  const state = () => live.run(({ $ }) => $('ai-state').textContent);
  const attached = () => live.run(async () => (await vtr.capabilities()).attached);

  await live.click('#view-ai');
  await live.until(({ $ }) => $('ai-cta').querySelectorAll('[data-product]').length === 2);
  assert.match(await state(), /^Not switched on/);
  const nonce = await connect(live, 'brask');
  await handBack(live, { ...account, token: 'strangers-token', state: 'of-somebody-else' });
  await handBack(live, { ...account, token: 'too-late-token', state: nonce });
  assert.equal(await attached(), null, 'that Connect was used up');

  await handBack(live, { ...account, token: 'right-token', state: await connect(live, 'brask') });
  await live.until(({ $ }) => $('ai-state').textContent.startsWith('Connected to this Brask workspace.'));
  await handBack(live, { ...account, kind: 'tandrel', token: 'second-token' });
  assert.deepEqual(await attached(), { kind: 'brask', serverUrl: service.address });
  assert.equal(await live.run(({ $ }) => $('tier-pill').textContent), 'Connected · Brask');
  const files = readdirSync(live.computer.data).filter((name) => name.startsWith('mail.db'));
  const onDisk = files.map((name) => readFileSync(join(live.computer.data, name), 'latin1')).join('');
  assert.doesNotMatch(onDisk + live.program.output, /-token/);

  await live.click('#ai-disconnect');
  await live.until(({ $ }) => $('ai-cta').querySelectorAll('[data-product]').length === 2);
  assert.equal(await attached(), null);
});

test('answers stand where they were asked for, as text, and can be reported', async (t) => {
  const { live, service } = await withAi(t);
  const words = (selector: string) =>
    live.run((_page, wanted) => document.querySelector(wanted)?.textContent ?? null, selector);
  const answered = async (selector: string, text: string) =>
    live.until((_page, wanted, given) => document.querySelector(wanted)?.textContent?.includes(given), selector, text);

  await live.click('[data-action="today"]');
  await answered('.ai-today .ai-answer', 'Connect an account to use AI here.');
  await live.click('.ai-today [data-action="ai-connect"]');
  await live.until(({ $ }) => $('ai').offsetHeight > 0);
  await attach(live, service);
  await live.click('#view-mail');

  const { promise, resolve } = Promise.withResolvers<string>();
  service.text = promise;
  await live.click('[data-action="today"]');
  // New mail draws the list anew while the person waits.
  await live.run(({ refreshList }) => refreshList());
  resolve('{{N1}} waits for <b>you</b>.');
  await answered('.ai-today .ai-answer-text', 'waits for <b>you</b>.');
  await live.click('.rail-item[data-state="theirs"]');
  await live.until(() => !document.querySelector('.ai-today'));
  await live.click('.rail-item[data-state="yours"]');
  await answered('.ai-today .ai-answer-text', 'waits for <b>you</b>.');

  await live.read(QUOTE);
  await live.until(({ $ }) => $('reader').querySelector('[data-action="summarise"]'));
  service.text = 'They agreed.';
  await live.click('[data-action="summarise"]');
  await answered('.read-head + .ai-answer .ai-answer-text', 'They agreed.');
  await live.click('#reader [data-action="ai-report"]');
  assert.equal(await words('#reader .ai-report p'), 'Written by model-5, made by Anthropic.');
  assert.deepEqual(
    service.asked.map(({ path }) => path.split('/').at(-2)),
    ['today', 'summarise'],
  );
  assert.doesNotMatch(service.asked.map(({ body }) => body).join(), /larsen|torres|@/i);
});

test('a drafted reply takes the place of the words typed, and Undo brings them back', async (t) => {
  const { live, service } = await withAi(t);
  await attach(live, service);
  await live.run(({ call, accountId }) => call(vtr.setSignature(accountId ?? 0, 'Ann Larsen')));
  const lines = () => live.run(({ $ }) => [...$('c-body').children].slice(0, 6).map(({ textContent }) => textContent));
  await live.run((page, subject) => {
    const row = page.items.find((each) => each.subject === subject);
    return row && page.replyTo(row);
  }, QUOTE);
  await live.until(({ $ }) => $('c-ai-draft').offsetHeight > 0);
  await type(live, 'say yes');
  const before = await lines();
  assert.deepEqual(before.slice(0, 4), ['say yes', '', '--\u00a0', 'Ann Larsen']);

  service.text = 'Dear Jonas,\nyes.';
  await live.click('#c-ai-draft');
  await live.until(({ $ }) => $('composer-error').textContent.includes('Drafted. Read it before you send.'));
  assert.deepEqual(await lines(), ['Dear Jonas,', 'yes.', '', '--\u00a0', 'Ann Larsen', before[4]]);
  await live.press('Control+z');
  assert.deepEqual(await lines(), before);

  await live.click('#composer-error [data-action="ai-report"]');
  await live.click('#composer-error [data-action="ai-report-us"]');
  const report = await live.run(({ $ }) => [
    $('c-subject', HTMLInputElement).value,
    $('composer-note').textContent,
    $('c-ai-draft').hidden,
  ]);
  assert.deepEqual(report, ['Report: an AI answer in Mail', 'Your reply is kept in Drafts.', true]);
});
