import { codeOf, messageOf, UpdateVerificationError } from '@veltrane/desktop-core';
import type { UpdateStep } from '../../bridge/operations/updates.ts';
import { BrowserWindow } from '../../shell/index.ts';
import { built, frame } from '../frame.ts';
import { tagged } from '../log.ts';
import { dataFolder } from '../places.ts';
import { quit } from '../quit.ts';
import { CHECKING } from '../switches.ts';
import { send } from '../windows/push.ts';
import type { ReadyInstaller } from './check.ts';
import * as install from './install.ts';
import { DECLINED_PREF, forget, holdBackNow, remember, stillTrusted, type TrustAnswer, waiting } from './waiting.ts';

const log = tagged('updater');

/** The page can say first what is happening. */
const QUIT_AFTER_MS = 400;

export type WaitingUpdate = Extract<TrustAnswer, { ok: true }>;

/** When a found version is fetched and goes in: by itself as the program opens or closes, or when the person asks. */
export class UpdateMoments {
  readonly #platform: string;
  readonly #startInstaller: typeof install.startInstaller;
  /** Null in it: it failed. */
  #downloading: Promise<ReadyInstaller | null> | null = null;

  constructor({ platform = process.platform, startInstaller = install.startInstaller } = {}) {
    this.#platform = platform;
    this.#startInstaller = startInstaller;
  }

  /** Fetches the version found, for the next start. */
  fetchQuietly(): void {
    const updater = built('updater');
    if (this.#downloading || frame.updating) return;
    if (holdBackNow(updater.found?.version ?? null, this.#platform)) return;
    this.#downloading = updater
      .download()
      .then((ready) => {
        if (updater.found) remember(dataFolder(), ready, updater.found);
        return ready;
      })
      .catch((failure) => {
        log('the quiet fetch did not finish:', codeOf(failure) ?? messageOf(failure));
        return null;
      })
      .finally(() => {
        this.#downloading = null;
      });
  }

  /** What an earlier run fetched, verified again. Anything else is thrown away. */
  waitingAtStart(): WaitingUpdate | null {
    const held = waiting(dataFolder());
    if (!held) return null;
    const why = holdBackNow(String(held.version ?? ''), this.#platform);
    const answer: TrustAnswer = why ? { ok: false, why } : stillTrusted(held, built('updater'));
    if (answer.ok) return answer;
    forget(dataFolder());
    log('the update waiting from last time is not going in:', answer.why);
    return null;
  }

  async putInWaiting(): Promise<void> {
    const isWaiting = frame.waitingAtStart !== null;
    frame.waitingAtStart = null;
    if (!isWaiting || frame.updating || frame.messageWindows.size > 0) return;
    // Seconds have passed, in which the file lay where anybody can write.
    const update = this.waitingAtStart();
    if (!update) return;
    const { version } = update;
    send('vtr:update-note', { version, going: true });
    const outcome = await this.#install(update.file);
    forget(dataFolder());
    if (outcome === 'started') return;
    if (outcome === 'declined') rememberDeclined(version);
    send('vtr:update-note', { version, going: false, why: install.WORDS[outcome] });
  }

  /** Starts a fetched installer as the program closes, at most once a run; true when it stopped this quit for that. */
  holdsQuit(event: { preventDefault(): void }): boolean {
    const { updater } = frame;
    if (!updater?.ready || frame.updating) return false;
    const { version, file } = updater.ready;
    if (version !== updater.found?.version || holdBackNow(version, this.#platform) || !updater.stillGood(file)) {
      return false;
    }
    event.preventDefault();
    // For good: the quit that follows must find it set.
    frame.updating = true;
    for (const window of BrowserWindow.getAllWindows()) window.hide();
    void this.#startInstaller(file, install.QUIET_SWITCHES).then((outcome) => {
      if (outcome === 'started') {
        frame.installerStarted = true;
        forget(dataFolder());
      }
      if (outcome === 'declined') rememberDeclined(version);
      quit();
    });
    return true;
  }

  /** "Install it", the first half. */
  async get(): Promise<UpdateStep> {
    const why = this.#refusal();
    if (why) return { ok: false, why };
    frame.updating = true;
    try {
      const { version } = (await this.#downloading) ?? (await built('updater').download());
      return { ok: true, version };
    } catch (failure) {
      const { mismatch, download } = install.WORDS;
      return { ok: false, why: failure instanceof UpdateVerificationError ? mismatch : download };
    } finally {
      frame.updating = false;
    }
  }

  /** The second half: only what was found and verified here is ever started. */
  async run(): Promise<UpdateStep> {
    const why = this.#refusal();
    if (why) return { ok: false, why };
    const updater = built('updater');
    const { ready } = updater;
    if (!ready || ready.version !== updater.found?.version || !updater.stillGood(ready.file)) {
      return { ok: false, why: install.WORDS.download };
    }
    const outcome = await this.#install(ready.file);
    return outcome === 'started' ? { ok: true, version: ready.version } : { ok: false, why: install.WORDS[outcome] };
  }

  /** Once the installer runs the program quits, as a person would: hidden, it would be ended by force. */
  async #install(file: string): Promise<install.InstallOutcome> {
    frame.updating = true;
    const outcome = await this.#startInstaller(file, install.SWITCHES);
    if (outcome === 'started') {
      frame.installerStarted = true;
      setTimeout(quit, QUIT_AFTER_MS);
    } else frame.updating = false;
    return outcome;
  }

  #refusal(): string | null {
    const found = built('updater').found?.version ?? null;
    return install.whyNot({ platform: this.#platform, found, behind: CHECKING, busy: frame.updating });
  }
}

/** Where that cannot be written, the question comes once more; whatever is going on must go on. */
function rememberDeclined(version: string): void {
  try {
    frame.mailbox?.setPref(DECLINED_PREF, version);
  } catch (failure) {
    log(messageOf(failure));
  }
}
