import { readFileSync, writeFileSync } from 'node:fs';
import { release } from 'node:os';
import { join } from 'node:path';
import * as core from '@veltrane/desktop-core';
import { APP_SLUG, HELLO_DELAY_MS, HELLO_URL } from '../config.ts';
import { messageOf } from '../log.ts';
import { CHECKING } from '../switches.ts';

export interface HelloOptions {
  /** Where the id of this copy is kept. */
  dir: string;
  version: string;
  /** The person switched it off. Asked again at the moment of sending. */
  isOff?: () => boolean;
  log?: (...words: unknown[]) => void;
  endpoint?: string;
  delayMs?: number;
  /** Check runs have a new profile each time, and every one of them would be counted as a new copy. */
  isTestRun?: boolean;
}

export interface HelloAnswer {
  sent: boolean;
  reason?: string;
}

/** Tells the maker's website once a run that this copy was opened. Nobody waits for it, and it never fails aloud. */
export class Hello {
  readonly #options: Required<HelloOptions>;
  #timer: NodeJS.Timeout | null = null;

  constructor(options: HelloOptions) {
    this.#options = {
      isOff: () => false,
      log() {},
      endpoint: HELLO_URL,
      delayMs: HELLO_DELAY_MS,
      isTestRun: CHECKING,
      ...options,
    };
  }

  get enabled(): boolean {
    return !this.#options.isTestRun && !this.#options.isOff();
  }

  /** Only arms a timer: the window is drawn first. */
  start(): void {
    const { isTestRun, log, delayMs } = this.#options;
    if (this.#timer) return;
    if (!this.enabled) {
      log(`start-up hello off: ${isTestRun ? 'this is a test run' : 'turned off in Settings'}`);
      return;
    }
    this.#timer = setTimeout(async () => {
      const { sent, reason } = await this.send();
      log(sent ? 'start-up hello sent' : `start-up hello not sent: ${reason}`);
    }, delayMs);
    this.#timer.unref();
  }

  stop(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
  }

  async send(): Promise<HelloAnswer> {
    const { dir, version, endpoint, log } = this.#options;
    if (!this.enabled) return { sent: false, reason: 'disabled' };
    try {
      return await core.hello({
        endpoint,
        installId: installId(dir),
        app: APP_SLUG,
        version,
        platform: process.platform,
        osRelease: release(),
      });
    } catch (failure) {
      log('start-up hello could not be sent:', messageOf(failure));
      return { sent: false, reason: 'threw' };
    }
  }
}

/** The id of this copy. One that cannot be read, or that the website would refuse, is made anew. */
function installId(dir: string): string {
  const file = join(dir, 'install.json');
  try {
    const { install_id: kept } = JSON.parse(readFileSync(file, 'utf8'));
    if (core.isInstallId(kept)) return kept;
  } catch {
    // There is none yet.
  }
  const id = core.newInstallId();
  try {
    writeFileSync(file, `${JSON.stringify({ install_id: id }, null, 2)}\n`);
  } catch {
    // A new one next time.
  }
  return id;
}
