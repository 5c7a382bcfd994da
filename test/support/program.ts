import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Frame } from '../../src/main/frame.ts';

const ROOT = resolve(import.meta.dirname, '../..');
/** Only a test that fails waits so long, and beside others a program can take ten seconds to start. */
const PATIENCE_MS = 150_000;
/** Longer, since one answer can hold a whole fetch. */
const ANSWER_LIMIT_MS = 170_000;

/** A person's computer: folders of its own, no display. Every program started on it finds what the others left. */
export interface Computer extends Disposable {
  /** Where the program keeps the person's data. */
  data: string;
  environment: NodeJS.ProcessEnv;
}

export function newComputer(): Computer {
  const home = mkdtempSync(join(tmpdir(), 'veltrane-test-'));
  const folder = (name: string): string => {
    mkdirSync(join(home, name), { recursive: true, mode: 0o700 });
    return join(home, name);
  };
  return {
    data: folder('config/Veltrane Mail Client'),
    environment: {
      PATH: process.env.PATH,
      NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
      HOME: home,
      TZ: 'UTC',
      XDG_CONFIG_HOME: folder('config'),
      XDG_DATA_HOME: folder('data'),
      XDG_CACHE_HOME: folder('cache'),
      XDG_RUNTIME_DIR: folder('run'),
      TMPDIR: folder('tmp'),
    },
    [Symbol.dispose]() {
      // The engine of a program that was killed ends a moment later, and would make its folders anew.
      const end = Date.now() + 2000;
      while (isInUse(home) && Date.now() < end) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Some process was started with a place in this folder. */
const isInUse = (folder: string): boolean =>
  readdirSync('/proc').some((name) => {
    try {
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/cmdline`, 'utf8').includes(folder);
    } catch {
      return false;
    }
  });

interface Answered {
  id: number;
  value?: unknown;
  failure?: string;
}

type Shell = typeof import('../../src/shell/index.ts');

/** The whole program, running. */
export class Program implements AsyncDisposable {
  readonly exited: Promise<number | null>;
  /** Everything it wrote, on both streams. */
  output = '';
  readonly #process: ChildProcess;
  readonly #answers = new Map<number, (answer: Answered) => void>();
  #asked = 0;

  constructor(computer: Computer, ...args: string[]) {
    this.#process = fork(join(ROOT, 'src/main/entry.ts'), args, {
      cwd: ROOT,
      env: computer.environment,
      execArgv: ['--max-semi-space-size=4', '--import', join(import.meta.dirname, 'inside.ts')],
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    for (const stream of [this.#process.stdout, this.#process.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.output += text;
      });
    }
    this.#process.on('message', (answer: Answered) => this.#answers.get(answer.id)?.(answer));
    this.exited = once(this.#process, 'close').then(([code]) => code);
  }

  /** Runs a function in the main process. It is sent as text: it sees its own arguments and nothing around it. */
  async run<Answer, Given extends unknown[]>(
    work: (inside: { frame: Frame; shell: Shell }, ...given: Given) => Answer,
    ...given: Given
  ): Promise<Awaited<Answer>> {
    const id = ++this.#asked;
    const answered = new Promise<Answered>((resolve) => this.#answers.set(id, resolve));
    const code = `return (${work})({ frame, shell }, ...${JSON.stringify(given)});`;
    this.#process.send({ id, code });
    const ended = this.exited.then((status) => ({ id, failure: `It ended with ${status}.` }));
    const { value, failure }: Answered = await this.#inTime(Promise.race([answered, ended]), `the answer to ${code}`);
    if (failure !== undefined) throw new Error(`${failure}\n${this.output}`);
    return value as Awaited<Answer>;
  }

  /** Runs code in the main window's page, which need not trust it: it is the test's own. */
  page<Answer>(code: string): Promise<Answer> {
    return this.run(
      ({ frame }, text) => frame.mainWindow?.webContents.executeJavaScript(text, true) as Promise<Answer>,
      code,
    );
  }

  /** The addresses that were handed to the person's browser or mail program. */
  opened(): Promise<string[]> {
    return this.run(({ shell }) =>
      (shell.testing?.log ?? []).filter(({ kind }) => kind === 'openExternal').map(({ url }) => String(url)),
    );
  }

  /** Waits until the main window's page has loaded. */
  async loaded(): Promise<this> {
    const isLoaded = () => this.run(({ frame }) => frame.mainWindow !== null && frame.heldPushes === null);
    await until(isLoaded, 'the page to load').catch((failure) => {
      throw new Error(`${failure.message}\n${this.output}`);
    });
    return this;
  }

  async quit(): Promise<number | null> {
    await this.run(({ shell }) => void setImmediate(() => shell.app.quit()));
    return this.#inTime(this.exited, 'its end');
  }

  /** A test that waits for ever would hold up all the others. */
  async #inTime<Answer>(answer: Promise<Answer>, what: string): Promise<Answer> {
    const { promise: late, reject } = Promise.withResolvers<never>();
    const limit = setTimeout(
      () => reject(new Error(`Waited ${ANSWER_LIMIT_MS / 1000} s for ${what}\n${this.output}`)),
      ANSWER_LIMIT_MS,
    );
    try {
      return await Promise.race([answer, late]);
    } finally {
      clearTimeout(limit);
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#process.kill('SIGKILL');
    await this.exited;
  }
}

export async function until(holds: () => boolean | Promise<boolean>, what = 'the program'): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!(await holds())) {
    if (Date.now() > end) throw new Error(`Waited ${PATIENCE_MS / 1000} s for ${what}.`);
    await pause(20);
  }
}
