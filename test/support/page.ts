import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { inPage } from '../../src/main/check/page.ts';
import type { MailPage } from '../../src/main/check/page-names.ts';
import { AUTHORITY_FILE } from './certificate.ts';
import { FakeImap } from './fake-imap.ts';
import { FakeSmtp } from './fake-smtp.ts';
import { type Computer, newComputer, Program, until } from './program.ts';
import { ANN, deliverSamples } from './sample-mail.ts';

interface Opening {
  /** Runs in the page before its own scripts. */
  pageScript?: string;
  args?: string[];
  /** What this computer tells its programs, such as the display that a person looks at. */
  environment?: NodeJS.ProcessEnv;
}

/** The whole program without a display, with its real page, and a mail provider that is all the test's. */
export class LivePage implements AsyncDisposable {
  readonly computer: Computer;
  readonly imap: FakeImap;
  readonly smtp: FakeSmtp;
  program: Program;

  private constructor(computer: Computer, imap: FakeImap, smtp: FakeSmtp, args: string[]) {
    this.computer = computer;
    this.imap = imap;
    this.smtp = smtp;
    this.program = new Program(computer, ...args);
  }

  /** As on the first day: no mailbox yet, and nothing on the server. */
  static async open({ pageScript, args = [], environment }: Opening = {}): Promise<LivePage> {
    const computer = newComputer();
    Object.assign(computer.environment, { NODE_EXTRA_CA_CERTS: AUTHORITY_FILE, ...environment });
    if (pageScript) computer.environment.TEST_PAGE_SCRIPT = pageScript;
    const live = new LivePage(computer, await FakeImap.start(), await FakeSmtp.start(), args);
    try {
      await live.started();
      return live;
    } catch (failure) {
      await live[Symbol.asyncDispose]();
      throw failure;
    }
  }

  /** With Ann's mailbox and its mail. */
  static async withMail(opening?: Opening): Promise<LivePage> {
    const live = await LivePage.open(opening);
    deliverSamples(live.imap);
    await live.addMailbox(ANN);
    await live.reload();
    return live;
  }

  /** Adds a mailbox behind the page's back, fetched whole. `reload` shows it. */
  async addMailbox(email: string): Promise<number> {
    const { host, port } = this.imap.address;
    const details = {
      email,
      password: 'secret',
      host,
      port,
      tls: 'starttls' as const,
      smtpHost: host,
      smtpPort: this.smtp.port,
    };
    return this.run(async ({ call }, given) => {
      const { id } = await call(vtr.addMailbox(given));
      await call(vtr.syncDeep(id));
      return id;
    }, details);
  }

  /**
   * Runs a function in the page. It is sent as text: it sees the page's own names in its first argument, where it can
   * also set them, and nothing around it.
   */
  run<Answer, Given extends unknown[]>(
    work: (page: MailPage, ...given: Given) => Answer,
    ...given: Given
  ): Promise<Awaited<Answer>> {
    return this.program.page(inPage(work, ...given));
  }

  /** Waits until it holds in the page. */
  async until<Given extends unknown[]>(
    holds: (page: MailPage, ...given: Given) => unknown,
    ...given: Given
  ): Promise<void> {
    const holding = `Promise.resolve(${inPage(holds, ...given)}).then(Boolean)`;
    await until(async () => (await this.program.page(holding)) === true, `the page: ${holds}`);
  }

  /** Presses "Get mail" once nothing else is being fetched, so that what a test counts or breaks is this fetch's. */
  async getMail(): Promise<void> {
    await this.#fetched();
    await this.run(({ syncNow }) => syncNow());
  }

  /** Fetches every folder of the mailbox in hand, and follows what the test did on its server. */
  async getAllMail(): Promise<void> {
    await this.#fetched();
    await this.run(async ({ call, accountId }) => void (await call(vtr.syncDeep(accountId ?? 0))));
  }

  #fetched(): Promise<void> {
    return until(() => this.program.run(({ frame }) => frame.mailbox?.syncing.size === 0), 'the fetch before');
  }

  /** Presses a key as a person does: "Enter", or "Control+Enter". Answers once the page has dealt with it. */
  async press(keys: string): Promise<void> {
    const modifiers = keys.split('+');
    const keyCode = modifiers.pop() ?? '';
    await this.program.run(
      async ({ frame }, code, held) => {
        const contents = frame.mainWindow?.webContents;
        const modifiers = held.map((name) => name.toLowerCase() as 'control' | 'shift' | 'alt');
        contents?.sendInputEvent({ type: 'keyDown', keyCode: code, modifiers });
        const writes = code.length === 1 || code === 'Enter' || code === 'Space';
        if (writes && held.length === 0) contents?.sendInputEvent({ type: 'char', keyCode: code });
        contents?.sendInputEvent({ type: 'keyUp', keyCode: code, modifiers });
        // Keys are dealt with in their order, and the engine confirms this one.
        await contents?.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyUp', key: code });
      },
      keyCode,
      modifiers,
    );
  }

  async resize(width: number, height: number): Promise<void> {
    await this.program.run(
      ({ frame }, ...size) => {
        frame.mainWindow?.unmaximize();
        frame.mainWindow?.setSize(...size);
      },
      width,
      height,
    );
    await this.until((_page, wanted) => innerWidth === wanted, width);
  }

  async theme(theme: 'light' | 'dark'): Promise<void> {
    await this.program.run(({ shell }, wanted) => {
      shell.nativeTheme.themeSource = wanted;
    }, theme);
    await this.until((_page, dark) => matchMedia('(prefers-color-scheme: dark)').matches === dark, theme === 'dark');
  }

  /** Takes a picture of the window into a PNG file. */
  async picture(file: string): Promise<void> {
    await this.run(() => Promise.allSettled(document.getAnimations().map(({ finished }) => finished)).then(() => true));
    const data = await this.program.run(async ({ frame }) =>
      (await frame.mainWindow?.webContents.capturePage())?.toPNG().toString('base64'),
    );
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, Buffer.from(data ?? '', 'base64'));
  }

  /** Presses what the selector names. */
  async click(selector: string): Promise<void> {
    await this.run((_page, wanted) => {
      const found = document.querySelector<HTMLElement>(wanted);
      if (!found) throw new Error(`The page has no ${wanted} to press.`);
      found.click();
    }, selector);
  }

  /** Presses the mouse on the middle of what the selector names, and of whatever lies over it. */
  async mouse(selector: string, { button = 'left' as 'left' | 'right', clickCount = 1 } = {}): Promise<void> {
    const place = await this.run(async (_page, wanted) => {
      // A row has an estimated height until it has been painted.
      for (let frames = 0; frames < 3; frames += 1) await new Promise((painted) => requestAnimationFrame(painted));
      const { x = 0, y = 0, width = 0, height = 0 } = document.querySelector(wanted)?.getBoundingClientRect() ?? {};
      return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
    }, selector);
    await this.program.run(
      ({ frame }, press) => {
        for (const type of ['mouseDown', 'mouseUp'] as const)
          frame.mainWindow?.webContents.sendInputEvent({ type, ...press });
      },
      { ...place, button, clickCount },
    );
  }

  /** Opens the conversation with this subject, once it is in the list. */
  async read(subject: string): Promise<void> {
    await this.until(({ items }, wanted) => items.some((row) => row.subject === wanted), subject);
    await this.run(
      ({ items, openThread }, wanted) => openThread(items.findIndex((row) => row.subject === wanted)),
      subject,
    );
  }

  /** Loads the page anew, as the next start of the program does. */
  async reload(): Promise<void> {
    await this.run(() => {
      document.title = 'old';
    });
    await this.program.run(({ frame }) => frame.mainWindow?.webContents.reload());
    await until(() =>
      this.run(() => document.title !== 'old' && document.readyState === 'complete').catch(() => false),
    );
    await this.started();
  }

  /** Closes the program and opens it again on the same computer. */
  async restart(): Promise<void> {
    await this.program.quit();
    await this.start();
  }

  /** As when the power fails. `start` opens the program again. */
  async kill(): Promise<void> {
    await this.program[Symbol.asyncDispose]();
  }

  async start(): Promise<void> {
    this.program = new Program(this.computer);
    await this.started();
  }

  /** The page shows one of its screens: the mail with its list and, when there is mail, its folders. */
  private async started(): Promise<void> {
    await this.program.loaded();
    // Mail is fetched when the test says so, and not in the middle of something else.
    await this.program.run(({ frame }) => clearTimeout(frame.firstFetch ?? undefined));
    await this.until(({ $, items, unified }) => {
      if ($('mail').hidden) return !$('welcome').hidden || !$('setup').hidden;
      return (
        !$('list-empty').hidden || (items.length > 0 && (unified() || $('rail-folders').querySelector('[data-folder]')))
      );
    });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.program[Symbol.asyncDispose]();
    await this.smtp[Symbol.asyncDispose]();
    await this.imap[Symbol.asyncDispose]();
    this.computer[Symbol.dispose]();
  }
}
