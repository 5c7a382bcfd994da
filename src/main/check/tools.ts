import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type BrowserWindow, clipboard } from '../../shell/index.ts';
import { built, frame } from '../frame.ts';
import { send } from '../windows/push.ts';
import { inPage, PATIENCE_MS, untilInPage } from './page.ts';
import type { MailPage } from './page-names.ts';
import { Report } from './report.ts';

/** What one group of checks has in hand, and what it leaves for those after it. */
export class CheckTools extends Report {
  /** Every picture of the run lies here. Nothing removes it. */
  readonly scratch: string;
  /** By name, where each was written. */
  readonly pictures = new Map<string, string>();
  /** What the page has warned of since it was opened. */
  readonly pageErrors: string[] = [];

  constructor(scratch: string) {
    super();
    this.scratch = scratch;
  }

  get window(): BrowserWindow {
    const { mainWindow } = frame;
    if (!mainWindow) throw new Error('The main window is gone.');
    return mainWindow;
  }

  /** The mailbox in hand, the first one of the sample data. */
  get accountId(): number {
    const [first] = built('mailbox').list();
    if (!first) throw new Error('There is no mailbox yet.');
    return first.id;
  }

  /** Runs a function in the page; see `inPage`. */
  page<Answer, Given extends unknown[]>(
    work: (page: MailPage, ...given: Given) => Answer,
    ...given: Given
  ): Promise<Awaited<Answer>> {
    return this.window.webContents.executeJavaScript(inPage(work, ...given), true);
  }

  /**
   * Waits until it holds in the page, looking once a frame. Running out of time is an answer: the caller decides what
   * that means.
   */
  until<Given extends unknown[]>(
    holds: (page: MailPage, ...given: Given) => unknown,
    ...given: Given
  ): Promise<boolean> {
    return this.window.webContents.executeJavaScript(untilInPage(holds, ...given), true);
  }

  /** The same in this process. */
  async soon(holds: () => boolean, patience = PATIENCE_MS): Promise<boolean> {
    const end = Date.now() + patience;
    while (!holds()) {
      if (Date.now() > end) return false;
      await pause(20);
    }
    return true;
  }

  /** Presses the first element that the selector names; without one the run ends here. */
  press(selector: string): Promise<void> {
    return this.page((_page, wanted) => {
      const found = document.querySelector<HTMLElement>(wanted);
      if (!found) throw new Error(`There is no ${wanted} to press.`);
      found.click();
    }, selector);
  }

  /** Presses the first of these elements that holds the words. False: none does. */
  pressNamed(selector: string, words: string): Promise<boolean> {
    return this.page(
      (_page, among, wanted) => {
        const found = [...document.querySelectorAll<HTMLElement>(among)].find((each) =>
          each.textContent.includes(wanted),
        );
        found?.click();
        return found !== undefined;
      },
      selector,
      words,
    );
  }

  /** Opens the conversation whose row holds these words. False: no row does. */
  async open(words: string): Promise<boolean> {
    const isThere = await this.pressNamed('#list .msg', words);
    return isThere && this.until(() => document.querySelector('#reader .read-msg') !== null);
  }

  /** Mailboxes from which a message of this subject is going to be sent, once for each such message. */
  senders(subject: string): string[] {
    return built('mailbox')
      .list()
      .flatMap(({ id, email }) =>
        built('store')
          .outbox({ accountId: id })
          .filter((entry) => entry.subject === subject && entry.state === 'queued')
          .map(() => email),
      );
  }

  /** Opens a new message and fills it in, without anything that the page would take for typing. */
  write(message: { to: string; subject: string; body: string }): Promise<void> {
    return this.page(({ $ }, { to, subject, body }) => {
      $('btn-write').click();
      $('c-to', HTMLTextAreaElement).value = to;
      $('c-subject', HTMLInputElement).value = subject;
      $('c-body').textContent = body;
    }, message);
  }

  /** A key as a person presses it: "Escape", or "Control+Enter". */
  key(keys: string): void {
    const modifiers = keys.split('+').map((name) => name.toLowerCase() as 'control' | 'shift');
    const keyCode = keys.split('+').at(-1) ?? '';
    modifiers.pop();
    const { webContents } = this.window;
    webContents.sendInputEvent({ type: 'keyDown', keyCode, modifiers });
    if (keyCode.length === 1 && !modifiers.includes('control')) {
      webContents.sendInputEvent({ type: 'char', keyCode, modifiers });
    }
    webContents.sendInputEvent({ type: 'keyUp', keyCode, modifiers });
  }

  /** What a hand does with the left button, at a place on the page. */
  mouse(type: 'mouseDown' | 'mouseMove' | 'mouseUp', x: number, y: number): void {
    this.window.webContents.sendInputEvent({ type, button: 'left', clickCount: 1, x: Math.round(x), y: Math.round(y) });
  }

  /** What an item of the right-click menu copies. */
  copied(action: string, hint: object): Promise<string> {
    return withClipboard(() => {
      send('vtr:context-action', { action, hint });
      return arriving(() => clipboard.readText());
    });
  }

  /** Gives the window this size, and waits until its page has it. */
  async resize(width: number, height: number): Promise<void> {
    const { window } = this;
    if (window.isMaximized()) window.unmaximize();
    window.setSize(width, height);
    const [inner = width] = window.getContentSize();
    await this.until((_page, wanted) => Math.abs(innerWidth - wanted) <= 1, inner);
    await this.#drawn();
  }

  /** Waits until the page is painted as it is now. */
  async #drawn(): Promise<void> {
    await this.page(
      () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => drawn(true)))),
    );
  }

  /** Waits until nothing on the page fades over any more: colours that are read meanwhile are neither old nor new. */
  async settled(): Promise<void> {
    await this.page(() =>
      Promise.allSettled(document.getAnimations().map(({ finished }) => finished)).then(() => true),
    );
  }

  /** A picture of the main window, or of another page, as it looks now. */
  async photograph(name: string, contents = this.window.webContents): Promise<void> {
    const file = join(this.scratch, name);
    this.pictures.set(name, file);
    // A capture is the last frame that was drawn. The first of these comes before the change is painted.
    await this.#drawn();
    writeFileSync(file, (await contents.capturePage()).toPNG());
  }
}

/** Lays members over an object that the program reads at the moment of use, until the end of the block. */
export function replaced<Thing extends object>(thing: Thing, members: Partial<Thing>): Disposable {
  const before = Object.keys(members).map((name) => [name, Reflect.get(thing, name)]);
  Object.assign(thing, members);
  return { [Symbol.dispose]: () => void Object.assign(thing, Object.fromEntries(before)) };
}

/** Does this with an empty clipboard. Whatever the person had on theirs is put back. */
export async function withClipboard<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const kept = (await clipboard.read()).filter(({ types }) => types.length > 0);
  await clipboard.writeText('');
  try {
    return await work();
  } finally {
    if (kept.length > 0) await clipboard.write(kept);
    else await clipboard.writeText('');
  }
}

/** For what nobody announces, such as a change of the clipboard. Empty: nothing has come. */
export async function arriving(read: () => Promise<string>): Promise<string> {
  for (let look = 0; look < 40; look++) {
    const found = await read();
    if (found !== '') return found;
    await pause(50);
  }
  return '';
}

export interface Group {
  (t: CheckTools): Promise<void>;
  /** Those whose mail or settings it goes on from. `scripts/check-group.ts` runs them first. */
  after?: readonly Group[];
}
