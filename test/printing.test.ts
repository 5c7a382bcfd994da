import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { newComputer, Program, until } from './support/program.ts';

/** Puts each message on a sheet of its own. One conversation is never drawn to its end. */
const SHEETS = `
  addEventListener('DOMContentLoaded', () => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync('.read-msg { break-after: page }');
    document.adoptedStyleSheets = [sheet];
    const { documentElement: page } = document;
    const undo = () => delete page.dataset.drawn;
    if (location.search.includes('endless')) new MutationObserver(undo).observe(page, { attributes: true });
  });`;

function computerWithPrinter() {
  const computer = newComputer();
  const programs = join(computer.data, 'bin');
  mkdirSync(programs);
  writeFileSync(join(programs, 'lpstat'), '#!/bin/sh\necho Attic\necho Second_floor\n');
  chmodSync(join(programs, 'lpstat'), 0o700);
  computer.environment.PATH = `${programs}:${computer.environment.PATH}`;
  computer.environment.TEST_PAGE_SCRIPT = SHEETS;
  return computer;
}

const keepConversation = (program: Program, name: string, messages: number): Promise<unknown> =>
  program.run(
    ({ frame }, name, messages) => {
      const accountId = frame.store?.addAccount(`${name}@example.org`) ?? 0;
      for (let uid = 1; uid <= messages; uid++) {
        const ids = { messageId: `<${name}${uid}@x>`, references: `<${name}1@x>` };
        const place = { accountId, folder: name, uidvalidity: 1, uid };
        frame.store?.putMessage({
          ...place,
          ...ids,
          subject: `Lunch ${uid}`,
          previewText: `Words ${uid}`,
          dateUtc: uid,
        });
      }
    },
    name,
    messages,
  );

const readSlowly = (program: Program): Promise<unknown> =>
  program.run(({ frame: { mailbox } }) => {
    const open = mailbox?.open.bind(mailbox);
    if (!mailbox || !open) return;
    mailbox.open = async (...given) => {
      await new Promise((waited) => setTimeout(waited, 500));
      return open(...given);
    };
  });

/** Runs code in the bar of the Print window. */
const bar = <Answer>(program: Program, code: string): Promise<Answer> =>
  program.run(({ shell }, text) => {
    const window = shell.BrowserWindow.getAllWindows().find((open) => open.getTitle() === 'Print — Lunch?');
    return window?.webContents.executeJavaScript(text, true) as Promise<Answer>;
  }, code);

const windows = (program: Program): Promise<number> =>
  program.run(({ shell }) => shell.BrowserWindow.getAllWindows().length);

test('the file that the Print window shows is the one that prints, and it is gone afterwards', async () => {
  using computer = computerWithPrinter();
  await using program = await new Program(computer).loaded();
  const kept = () => readdirSync(String(computer.environment.TMPDIR)).filter((name) => name.startsWith('vtr-mail-'));
  await keepConversation(program, 'lunch', 6);
  await readSlowly(program);
  await program.page('globalThis.heard = []; void vtr.onPrinted((words) => heard.push(words))');

  const shown = await program.page('vtr.printMessage(1, "<lunch1@x>", " Lunch? ")');
  assert.deepEqual(shown, { ok: true, data: { shown: true, pages: 1, versions: 2 } });
  const onPaper = await program.run(async ({ shell }) => {
    const drawn = shell.BrowserWindow.getAllWindows().find(({ webContents }) => /paper=1$/.test(webContents.getURL()));
    await drawn?.webContents.debugger.sendCommand('Emulation.setEmulatedMedia', { media: 'print' });
    return drawn?.webContents.executeJavaScript(`[
      document.body.innerText.match(/Words \\d/g),
      [...document.querySelectorAll('button')].filter((button) => button.checkVisibility()).length,
    ]`);
  });
  assert.deepEqual(onPaper, [[1, 2, 3, 4, 5, 6].map((uid) => `Words ${uid}`), 0]);
  await until(() => bar(program, 'printer.length > 0'));
  assert.deepEqual(await bar(program, '[pageWords.textContent, choices.textContent, document.activeElement.id]'), [
    '1 page',
    'This emailAll 6',
    'pp-print',
  ]);
  const height = 'document.querySelector(".print-bar").getBoundingClientRect().height';
  assert.equal(await bar(program, height), 96);
  assert.equal(await bar(program, 'typeof vtr'), 'undefined');

  await bar(program, 'choices.lastChild.click()');
  await until(() => bar(program, 'pageWords.textContent === "6 pages"'));
  await bar(program, 'printer.value = "Second_floor"; copies.value = "2"; pages.value = "7"; void press()');
  await until(() => bar(program, 'said.textContent === "There is no page 7 — this has 6 pages."'));
  await bar(program, 'pages.value = "2-3"; true');
  const printed = await program.run(async ({ shell }) => {
    const window = shell.BrowserWindow.getAllWindows().at(-1);
    const view = window?.contentView.children[0] as InstanceType<typeof shell.WebContentsView>;
    const file = decodeURIComponent(new URL(view.webContents.getURL()).pathname);
    const record = () => shell.testing?.log.find(({ kind }) => kind === 'print');
    // The viewer does not say when it is there to hear keys.
    while (!record() && !window?.isDestroyed()) {
      for (const type of ['mouseDown', 'mouseUp'] as const) {
        window?.webContents.sendInputEvent({ type, x: 300, y: 300, button: 'left', clickCount: 1 });
      }
      window?.webContents.sendInputEvent({ type: 'keyDown', keyCode: 'P', modifiers: ['control'] });
      await new Promise((waited) => setTimeout(waited, 100));
    }
    const { file: sent, deviceName, copies, pageRanges }: Record<string, unknown> = record() ?? {};
    return { sameFile: sent === file && file.endsWith('print-all.pdf'), deviceName, copies, pageRanges };
  });
  assert.deepEqual(printed, {
    sameFile: true,
    deviceName: 'Second_floor',
    copies: 2,
    pageRanges: [{ from: 1, to: 2 }],
  });
  await until(async () => (await windows(program)) === 1 && kept().length === 0);
  assert.deepEqual(await program.page('heard'), ['Sent to Second_floor: 2 copies of pages 2–3.']);
});

test('a closed Print window leaves nothing, and pages that are never drawn open none', async () => {
  using computer = computerWithPrinter();
  await using program = await new Program(computer).loaded();
  const kept = () => readdirSync(String(computer.environment.TMPDIR)).filter((name) => name.startsWith('vtr-mail-'));
  await keepConversation(program, 'lunch', 1);
  await keepConversation(program, 'endless', 2);
  const endless = program.page('vtr.printMessage(2, "<endless1@x>")');

  const shown = await program.page('vtr.printMessage(1, "<lunch1@x>", "Lunch?")');
  assert.deepEqual(shown, { ok: true, data: { shown: true, pages: 1, versions: 1 } });
  assert.deepEqual([kept().length, await bar(program, 'choices.hidden')], [1, true]);
  await bar(program, 'void document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }))');
  await until(() => kept().length === 0);

  const why = 'The pages could not be drawn just now, so nothing was printed.';
  assert.deepEqual(await endless, { ok: true, data: { shown: false, why } });
  await until(async () => (await windows(program)) === 1);
  assert.deepEqual(kept(), []);
  assert.partialDeepStrictEqual(await program.page('vtr.printMessage(1)'), {
    data: { why: 'Open a conversation first.' },
  });
});
