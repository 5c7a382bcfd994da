import { EventEmitter, once } from 'node:events';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type * as Electron from 'electron';
import { desktopEntries } from './desktop-entries.ts';
import { findProgram, forgetEngine, killEngine, onEngineLost, stopEngine, switches } from './engine.ts';
import { refusable } from './events.ts';
import { beforeReady, happened } from './hooks.ts';
import { handOver, holdsLock, type Launch, releaseLock, takeLock, whileUnused } from './instance.ts';
import { localeFor } from './locale.ts';
import { getPath, program, setPath } from './paths.ts';
import { isHeadless, isTesting } from './testing.ts';
import { BrowserWindow } from './window.ts';

type Calls =
  | 'exit'
  | 'getLocaleCountryCode'
  | 'getName'
  | 'getPath'
  | 'getVersion'
  | 'hasSingleInstanceLock'
  | 'isPackaged'
  | 'isReady'
  | 'quit'
  | 'requestSingleInstanceLock'
  | 'setName'
  | 'setPath'
  | 'whenReady';

/** The longest a timer can wait: one of them keeps the program alive while it has no window. */
const FOREVER_MS = 2 ** 31 - 1;

/** What a quit waits for all windows together: an engine that hangs must not keep the program. */
const CLOSING_LIMIT_MS = 2000;

let whenScreenLost: ((why: unknown) => void) | undefined;

/**
 * Hears that all windows have gone with the program that draws them, which the system has ended, or that it could not be
 * started: then with the reason. A window opened within the call starts it anew; without one the program ends.
 */
export function onScreenLost(listener: (why: unknown) => void): void {
  whenScreenLost = listener;
}

class App extends EventEmitter implements Pick<Electron.App, Calls> {
  /** A packaged program is bundled; the sources run as they are. */
  readonly isPackaged = !process.argv[1]?.endsWith('.ts');
  readonly commandLine = {
    appendSwitch: (name: string, value?: string): void => {
      switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
    },
  };
  #ready = Promise.withResolvers<void>();
  #state: 'loading' | 'starting' | 'ready' | 'quitting' = 'loading';
  #handingOver: Promise<void> | undefined;

  constructor() {
    super();
    happened.on('contents-created', (contents) => this.emit('web-contents-created', refusable({}), contents));
    happened.on('window-closed', () => {
      if (this.#state === 'quitting' || BrowserWindow.getAllWindows().length > 0) return;
      // Without a listener the last window takes the program with it.
      if (!this.emit('window-all-closed')) this.quit();
    });
    onEngineLost((why) => {
      // Until then the start fails with the reason.
      if (this.#state === 'loading' || this.#state === 'starting') return;
      for (const window of BrowserWindow.getAllWindows()) window.webContents.gone('crashed');
      if (whenScreenLost) whenScreenLost(why);
      else this.quit();
    });
  }

  getName(): string {
    return program.name;
  }
  setName(name: string): void {
    program.name = name;
  }
  getPath(name: string): string {
    return getPath(name);
  }
  setPath(name: string, folder: string): void {
    setPath(name, folder);
  }

  getVersion(): string {
    for (let folder = dirname(process.argv[1] ?? '.'); ; folder = dirname(folder)) {
      try {
        const { version }: { version?: string } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
        if (version) return version;
      } catch {
        // Not here: further up.
      }
      if (folder === dirname(folder)) return '0.0.0';
    }
  }

  /** As the desktop's language settings tell it, "" when they do not. */
  getLocaleCountryCode(): string {
    return localeFor('LC_PAPER')?.country ?? '';
  }

  setLoginItemSettings = desktopEntries.setLoginItemSettings;
  getLoginItemSettings = desktopEntries.getLoginItemSettings;
  setAsDefaultProtocolClient = desktopEntries.setAsDefaultProtocolClient;
  isDefaultProtocolClient = desktopEntries.isDefaultProtocolClient;

  isReady(): boolean {
    return this.#state === 'ready';
  }

  /** Starting begins once every module of the program has run: schemes, switches and the data folder are set by then. */
  whenReady(): Promise<void> {
    if (this.#state === 'loading') {
      this.#state = 'starting';
      setImmediate(() => this.#start().catch(this.#ready.reject));
    }
    return this.#ready.promise;
  }

  async #start(): Promise<void> {
    if (this.#state !== 'starting') return;
    // Said at once: without a display the first window may come much later.
    findProgram();
    if (isHeadless() && !isTesting()) console.error('There is no display: the program runs without a window.');
    await Promise.all(beforeReady.map((prepare) => prepare()));
    // Somebody may have asked to quit meanwhile.
    if (this.#state !== 'starting') return;
    this.#state = 'ready';
    setInterval(() => {}, FOREVER_MS);
    // A terminal and whoever started the program may both send one.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.quit());
    this.emit('ready');
    this.#ready.resolve();
  }

  hasSingleInstanceLock(): boolean {
    return holdsLock();
  }

  requestSingleInstanceLock(): boolean {
    const folder = getPath('userData');
    const later = async ({ argv, cwd }: Launch) => {
      await this.#ready.promise;
      this.emit('second-instance', refusable({}), argv, cwd);
    };
    if (takeLock(folder, later)) return true;
    this.#handingOver = handOver(folder, { argv: process.argv, cwd: process.cwd() });
    return false;
  }

  /** Asks the program, then every window: any of them may refuse, and then nothing has changed. */
  quit(): void {
    if (this.#state === 'quitting') return;
    const before = this.#state;
    const event = refusable({});
    this.emit('before-quit', event);
    if (event.defaultPrevented) return;
    this.#state = 'quitting';
    const windows = BrowserWindow.getAllWindows();
    if (windows.some((window) => !window.isDestroyed() && !window.mayClose())) {
      this.#state = before;
      return;
    }
    releaseLock();
    void this.#end(windows.filter((window) => !window.isDestroyed()));
  }

  async #end(windows: BrowserWindow[]): Promise<void> {
    const closing = windows.map((window) => ({ window, closed: once(window, 'closed') }));
    const limit = sleep(CLOSING_LIMIT_MS);
    await Promise.race([Promise.all(windows.map((window) => window.catchUp())), limit]);
    for (const { window, closed } of closing) {
      window.destroy();
      await Promise.race([closed, limit]);
    }
    this.emit('will-quit', refusable({}));
    await this.#handingOver;
    await stopEngine();
    try {
      if (!this.#handingOver) whileUnused(getPath('userData'), forgetEngine);
    } finally {
      process.exit();
    }
  }

  /** Ends at once and asks nobody. */
  exit(code = 0): void {
    killEngine();
    process.exit(code);
  }
}

export const app = new App();
