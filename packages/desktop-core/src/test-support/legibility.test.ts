import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { readableIn, useShell } from './legibility.ts';

const PAGE = `<!doctype html>
  <style>
    :root { color-scheme: light dark; --ink: #222 }
    body { background: #fff; color: var(--ink); font: 16px sans-serif; transition: background 9s }
    @media (prefers-color-scheme: dark) { body { background: #111 } :root { --ink: #eee } .stuck { color: #222 } }
    .grey { color: #888 } .large { font-size: 24px } .banner { position: relative; height: 30px }
    .banner i { position: absolute; inset: 0; background: #036 } .banner b { position: relative; color: #fff }
    .scroller { height: 20px; overflow: auto } .scroller p { margin: 30px 0 0 }
    input::placeholder { color: #999; opacity: 1 }
  </style>
  <p>plain</p><p class="stuck">stuck</p><p class="grey">faint</p><p class="grey large">large</p>
  <p style="opacity: .4">faded</p><p style="color: #fff; background: #fff">unseen</p>
  <div class="banner"><i></i><b>banner</b></div>
  <button disabled class="grey">disabled</button><p aria-hidden="true" class="grey">hidden from readers</p>
  <p style="display: none">not drawn</p><div class="scroller"><p>scrolled away</p></div>
  <input placeholder="hint" style="background: #fff"><input type="password" value="secret" style="color: #000; background: #fff">`;

type Answer = { id?: number; result?: Record<string, unknown>; error?: { message: string } };

/** One headless page, spoken to directly: the library does not know the shell. */
class Page {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, (answer: Answer) => void>();

  constructor(address: string) {
    this.#socket = new WebSocket(address);
    this.#socket.addEventListener('message', ({ data }) => {
      const answer = JSON.parse(String(data)) as Answer;
      if (answer.id) this.#waiting.get(answer.id)?.(answer);
    });
  }

  async opened(): Promise<void> {
    if (this.#socket.readyState !== WebSocket.OPEN) await once(this.#socket, 'open');
  }

  async send(method: string, params: object): Promise<Record<string, unknown>> {
    const id = this.#waiting.size + 1;
    const answer = await new Promise<Answer>((done) => {
      this.#waiting.set(id, done);
      this.#socket.send(JSON.stringify({ id, method, params }));
    });
    if (!answer.result) throw new Error(answer.error?.message);
    return answer.result;
  }

  readonly webContents = {
    executeJavaScript: async (expression: string): Promise<unknown> => {
      const options = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await this.send('Runtime.evaluate', options);
      assert.equal(exceptionDetails, undefined, JSON.stringify(exceptionDetails));
      return (result as { value: unknown }).value;
    },
    capturePage: async () => {
      const { data } = await this.send('Page.captureScreenshot', { format: 'png' });
      return { toPNG: () => Buffer.from(String(data), 'base64') };
    },
  };
}

const engine = (process.env.PATH ?? '')
  .split(delimiter)
  .flatMap((folder) => ['chromium', 'chromium-browser', 'google-chrome'].map((name) => join(folder, name)))
  .find(existsSync);
const profile = mkdtempSync(join(tmpdir(), 'legibility-'));
const browser = spawn(
  engine ?? 'chromium',
  ['--headless', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${profile}`, 'about:blank'],
  { stdio: 'ignore' },
);
let page: Page;

before(
  async () => {
    const portFile = join(profile, 'DevToolsActivePort');
    while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) await delay(50);
    const port = readFileSync(portFile, 'utf8').split('\n')[0];
    const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Record<string, string>[];
    const target = targets.find(({ type }) => type === 'page');
    page = new Page(target?.webSocketDebuggerUrl ?? '');
    await page.opened();
    const { frameTree } = await page.send('Page.getFrameTree', {});
    const frameId = (frameTree as { frame: { id: string } }).frame.id;
    await page.send('Page.setDocumentContent', { frameId, html: PAGE });
  },
  { timeout: 300_000 },
);

after(async () => {
  browser.kill();
  await once(browser, 'exit');
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('text is judged against what is really drawn behind it, in each theme', { timeout: 300_000 }, async () => {
  useShell({
    nativeTheme: {
      set themeSource(value: string) {
        page.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
      },
    },
  });
  const judged = async (theme: 'light' | 'dark') => {
    const told: string[] = [];
    const measured = await readableIn(page, (ok, why) => told.push(`${ok ? '+' : '-'}${why.split('"')[1]}`), theme);
    assert.equal(measured.length, told.length);
    return { told, measured };
  };
  const light = await judged('light');
  assert.deepEqual(light.told, [
    '+plain',
    '+stuck',
    '-faint',
    '+large',
    '-faded',
    '-unseen',
    '+banner',
    '-hint',
    '+(password)',
  ]);
  assert.equal(light.measured[0]?.why, '"plain": #222222 on #ffffff, 15.91 : 1');
  const dark = await judged('dark');
  assert.ok(dark.told.includes('+plain') && dark.told.includes('-stuck'), dark.told.join());
});
