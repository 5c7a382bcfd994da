import { type ChildProcess, execFile } from 'node:child_process';
import { bringToFront, keepOver } from './stacking.ts';
import type { BrowserWindow } from './window.ts';

const CANCELLED = 1;
const NOT_INSTALLED = 127;

/** The system ends the dialog also when this program is killed, and could not. */
const ENDS_WITH_US = 'command -v setpriv >/dev/null && exec setpriv --pdeathsig TERM "$0" "$@"; exec "$0" "$@"';

/** A program of the desktop that asks the person one question, in a dialog of one of our windows. It ends with it. */
export class Asker {
  /** The lines of its answer, none when the person cancelled, and undefined when it is not installed or broken. */
  readonly answer: Promise<string[] | undefined>;
  readonly #ended = new AbortController();
  #process: ChildProcess | undefined;
  #isAskedAnew = false;

  constructor(program: string, args: string[], window: BrowserWindow | undefined) {
    this.answer = this.#ask(program, args, window);
  }

  /** Where no window can be brought to the front, a new one comes up there. */
  async comeForward(): Promise<void> {
    const { pid } = this.#process ?? {};
    if (pid === undefined || (await bringToFront(pid)) || this.#ended.signal.aborted) return;
    this.#isAskedAnew = true;
    this.#process?.kill();
  }

  async #ask(program: string, args: string[], window: BrowserWindow | undefined): Promise<string[] | undefined> {
    const end = () => this.#process?.kill();
    process.once('exit', end);
    window?.once('closed', end);
    try {
      for (;;) {
        const answer = await this.#run(program, args, window);
        if (!this.#isAskedAnew) return answer;
        this.#isAskedAnew = false;
      }
    } finally {
      this.#ended.abort();
      process.off('exit', end);
      window?.off('closed', end);
    }
  }

  #run(program: string, args: string[], window: BrowserWindow | undefined): Promise<string[] | undefined> {
    return new Promise((resolve) => {
      this.#process = execFile('/bin/sh', ['-c', ENDS_WITH_US, program, ...args], (error, output) => {
        if (!error) return resolve(output.split('\n').filter(Boolean));
        const isOver = error.code === CANCELLED || error.signal;
        if (!isOver && error.code !== NOT_INSTALLED) console.error(`[${program}]`, error.message);
        resolve(isOver ? [] : undefined);
      });
      const { pid } = this.#process;
      if (pid === undefined || !window) return;
      window.webContents.page.opened
        .then(({ desktopName }) => keepOver(desktopName, pid, this.#ended.signal))
        .catch((failure) => console.error('[shell]', failure));
    });
  }
}
