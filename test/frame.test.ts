import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { CSP } from '../src/main/windows/window.ts';
import { newComputer, Program, until } from './support/program.ts';

/** The page keeps what the main process asks its composer for. */
const KEEP_COMPOSER_PUSHES = `
  globalThis.composed = [];
  addEventListener('DOMContentLoaded', () => vtr.onMenuCompose((draft) => composed.push(draft)));`;
const composed = (program: Program): Promise<unknown[]> => program.page('composed');

const draft = (to: string, subject = '') => ({ to: [to], cc: [], bcc: [], subject, body: '' });

test('an email link reaches the composer of the one running copy, once its page is there', async () => {
  using computer = newComputer();
  computer.environment.TEST_PAGE_SCRIPT = KEEP_COMPOSER_PUSHES;
  await using first = new Program(computer, 'mailto:first@b.c');
  await first.loaded();
  assert.deepEqual(await composed(first), [draft('first@b.c')]);

  await using second = new Program(computer, 'mailto:a@b.c?subject=Hi');
  assert.equal(await second.exited, 0);
  assert.equal(second.output, '', 'it hands over and starts nothing of its own');
  await until(async () => (await composed(first)).length === 2);

  // A window that is gone is built anew, and its page is waited for too.
  await first.run(({ frame }) => {
    if (frame.tray) frame.tray.hasIcon = () => true;
    frame.mainWindow?.destroy();
  });
  await using third = new Program(computer, '--compose');
  await third.exited;
  await until(() => first.run(({ frame }) => frame.mainWindow?.isDestroyed() === false));
  await first.loaded();
  assert.deepEqual(await composed(first), [null]);
});

test('a program that hangs as it quits ends all the same, and keeps nobody from starting the next', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  const engine = Number(readlinkSync(join(computer.data, 'engine/SingletonLock')).split('-').at(-1));
  process.kill(engine, 'SIGSTOP');
  const ended = program.quit();
  await until(() => !existsSync(join(computer.data, 'instance.sock')));
  await using next = new Program(computer);
  await next.loaded();
  assert.equal(await ended, 0);
});

test('a page that died is loaded again', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  await program.run(async ({ frame }) => {
    const page = frame.mainWindow?.webContents;
    const loaded = new Promise<void>((resolve) => page?.once('did-finish-load', () => resolve()));
    page?.debugger.sendCommand('Page.crash').catch(() => {});
    await loaded;
  });
  assert.partialDeepStrictEqual(await program.page('vtr.checkMinutes()'), { ok: true });
});

test('a page that is loaded again while it is loading answers afterwards', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  await program.run(async ({ frame }) => {
    const page = frame.mainWindow?.webContents;
    // Whether the second wish comes too early for the engine is a matter of a millisecond.
    for (let round = 0; round < 5; round++) {
      const arriving = new Promise<void>((resolve) => page?.once('did-navigate', () => resolve()));
      page?.reload();
      await arriving;
      page?.reload();
      await page?.executeJavaScript('');
    }
  });
  assert.partialDeepStrictEqual(await program.page('vtr.checkMinutes()'), { ok: true });
});

test('a store that cannot be read ends the start with a sentence, a report and code 1', async () => {
  using computer = newComputer();
  writeFileSync(join(computer.data, 'mail.db'), randomBytes(4096));
  await using program = new Program(computer);
  assert.equal(await program.exited, 1);
  assert.match(program.output, /Mail could not start/);
  assert.match(
    program.output,
    /^The file that holds your mail is damaged\. Close Mail and put back a copy of \/.+mail\.db /m,
  );
  const reports = readFileSync(join(computer.data, 'crash-reports.jsonl'), 'utf8').trimEnd().split('\n');
  const { where, fatal } = JSON.parse(reports[0] ?? '');
  assert.deepEqual([reports.length, where, fatal], [1, 'boot', true]);
});

test('a folder that cannot be written in ends the start with a sentence too', async () => {
  using computer = newComputer();
  // As the system refuses a file there, also to root.
  mkdirSync(join(computer.data, 'instance.lock'));
  await using program = new Program(computer);
  assert.equal(await program.exited, 1);
  assert.match(program.output, /^Mail could not start\nMail is not allowed to write there\. Choose another folder/m);
});

test('a page stays where it is, runs nothing foreign and reaches nothing but the bridge', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  const seen = await program.page<{ policies: string[] }>(`(async () => {
    const policies = [];
    document.addEventListener('securitypolicyviolation', (event) => policies.push(event.originalPolicy));
    const inline = document.createElement('script');
    inline.textContent = 'globalThis.inlineRan = true';
    document.head.append(inline);
    const fetched = await fetch('https://a.example/').then(() => 'fetched', () => 'refused');
    await new Promise((resolve) => setTimeout(resolve));
    const devices = ['usb', 'serial', 'hid'].filter((name) => document.featurePolicy.allowsFeature(name));
    return {
      ...{ fetched, inlineRan: 'inlineRan' in globalThis, names: [typeof require, typeof process], policies },
      devices,
    };
  })()`);
  const { policies, ...rest } = seen;
  assert.deepEqual(rest, { fetched: 'refused', inlineRan: false, names: ['undefined', 'undefined'], devices: [] });
  // One came with the answer, one stands in the page's own head, which cannot name frame ancestors.
  assert.deepEqual(new Set(policies), new Set([CSP, CSP.replace(" frame-ancestors 'none';", '')]));

  const click = (href: string) =>
    program.page(`Object.assign(document.createElement('a'), { href: ${JSON.stringify(href)} }).click()`);
  const address = await program.page('location.href');
  for (const href of ['file:///etc/passwd', 'data:text/html,hi', 'https://a.example/x', 'mailto:a@b.c']) {
    await click(href);
    // The next click would call off a navigation that is still being asked about.
    if (/^(https|mailto)/.test(href)) await until(async () => (await program.opened()).includes(href), href);
    else await pause(200);
  }
  await program.page('void window.open("https://window.example/")');
  await until(async () => (await program.opened()).length === 3, 'the window');
  await pause(200);
  assert.deepEqual(await program.opened(), ['https://a.example/x', 'mailto:a@b.c', 'https://window.example/']);
  assert.equal(await program.page('location.href'), address);
});

test('the window opens where it can be seen, and a quit leaves everything written', async () => {
  using computer = newComputer();
  writeFileSync(join(computer.data, 'window.json'), '{"x":5000,"y":0,"width":500,"height":300,"maximized":false}');
  await using program = await new Program(computer).loaded();
  const bounds = await program.run(({ frame }) => frame.mainWindow?.getBounds());
  assert.deepEqual(bounds, { x: 580, y: 260, width: 760, height: 520 });

  await program.run(({ frame }) => frame.mainWindow?.setBounds({ x: 10, y: 20, width: 900, height: 700 }));
  assert.equal(await program.quit(), 0);
  assert.equal(
    readFileSync(join(computer.data, 'window.json'), 'utf8'),
    '{"x":10,"y":20,"width":900,"height":700,"maximized":false}',
  );
  assert.equal(existsSync(join(computer.data, 'mail.db-wal')), false, 'the store was closed');
  assert.deepEqual(readdirSync(join(computer.data, 'engine/Default')), ['Preferences'], 'the engine remembers no mail');

  const maximised = '{"x":10,"y":20,"width":900,"height":700,"maximized":true}';
  writeFileSync(join(computer.data, 'window.json'), maximised);
  await using unseen = await new Program(computer, '--hidden').loaded();
  await unseen.quit();
  assert.equal(readFileSync(join(computer.data, 'window.json'), 'utf8'), maximised);

  await using atLogin = await new Program(computer, '--hidden').loaded();
  const found = await atLogin.run(({ frame }) => [frame.mainWindow?.isVisible(), frame.mainWindow?.getBounds()]);
  assert.deepEqual(found, [false, { x: 10, y: 20, width: 900, height: 700 }]);
  await atLogin.run(({ frame }) => frame.mainWindow?.show());
  assert.equal(await atLogin.run(({ frame }) => frame.mainWindow?.isMaximized()), true);
});

test('the page asks by name and is answered in the envelope, a stranger is not', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  const timer = () => program.run(({ frame }) => frame.syncTimer !== null);

  assert.deepEqual(await program.page('vtr.setCheckMinutes("0")'), { ok: true, data: { minutes: 0 } });
  assert.equal(await timer(), false);
  const refusal = { ok: false, code: 'BAD_CHOICE', message: 'Choose one of the times offered.' };
  assert.deepEqual(await program.page('vtr.setCheckMinutes(7)'), refusal);
  const choices = [2, 5, 10, 15, 30, 0];
  assert.deepEqual(await program.page('vtr.checkMinutes()'), { ok: true, data: { minutes: 0, choices } });
  assert.deepEqual(await program.page('vtr.openLink("file:///etc/passwd")'), { ok: true, data: { opened: false } });
  const about = await program.page<{ storePath: string }>('vtr.about()');
  assert.equal(about.storePath, join(computer.data, 'mail.db'));

  await program.page('vtr.contextHint({ kind: "link", url: "https://a.example", index: "x", label: "no" })');
  assert.deepEqual(await program.run(({ frame }) => frame.lastContextHint), {
    kind: 'link',
    index: null,
    folder: null,
    folderKind: null,
    inBin: false,
    url: 'https://a.example',
    id: null,
    rich: false,
  });
  // Past the bridge, as a page would send it that a stranger has taken over.
  await program.run(({ frame, shell }) => {
    const event = { sender: frame.mainWindow?.webContents };
    shell.ipcMain.emit('vtr:context-hint', event, { kind: { toString: null } });
    shell.ipcMain.emit('vtr:context-hint', event, { kind: 'folder', folder: 7 });
  });
  assert.equal(await program.run(({ frame }) => frame.lastContextHint.folder), '7');

  const told = await program.run(
    async ({ shell }, preload) => {
      shell.protocol.registerSchemesAsPrivileged([{ scheme: 'stranger' }]);
      shell.protocol.handle('stranger', () => new Response('', { headers: { 'content-type': 'text/html' } }));
      const window = new shell.BrowserWindow({ show: false, webPreferences: { preload } });
      await window.loadURL('stranger://page/');
      return window.webContents.executeJavaScript('vtr.checkMinutes()');
    },
    join(import.meta.dirname, '../build/main/bridge.cjs'),
  );
  assert.deepEqual(told, { ok: false, code: 'ERROR', message: 'Only the pages of this program may ask.' });
});

test('a fault that ends the program is told and kept without what it carried', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  await program.run(() => {
    setImmediate(() => {
      throw Object.assign(new Error('The server hung up.'), { auth: { pass: 'correct horse' } });
    });
  });
  assert.equal(await program.exited, 1);
  const told = program.output + readFileSync(join(computer.data, 'crash-reports.jsonl'), 'utf8');
  assert.match(told, /uncaught failure: Error: The server hung up..*"message":"The server hung up/s);
  assert.ok(!told.includes('correct horse'));
});
