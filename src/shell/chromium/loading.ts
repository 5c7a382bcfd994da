import { fromEngine, toEngine } from './addresses.ts';
import { EngineGone } from './connection.ts';
import type { EnginePage } from './page.ts';
import { withoutFragment } from './session.ts';

/** The engine's own names for what a load can fail of, with the numbers that callers know them by. */
const FAILURES: Record<string, number> = { ERR_ABORTED: -3, ERR_FILE_NOT_FOUND: -6, ERR_BLOCKED_BY_CLIENT: -20 };
const OTHER_FAILURE = -2;

export class LoadFailure extends Error {
  readonly code: string;
  readonly errno: number;
  readonly url: string;

  constructor(code: string, url: string) {
    const errno = FAILURES[code] ?? OTHER_FAILURE;
    super(`${code} (${errno}) loading '${url}'`);
    this.code = code;
    this.errno = errno;
    this.url = url;
  }
}

interface Attempt {
  /** How the engine names the document that is being loaded, once it has said so. */
  document: string | undefined;
  done: PromiseWithResolvers<void>;
}

/** Which document a page shows, and whether it has loaded. */
export class Loading {
  /** The only document the page may ask for, as the engine spells it. */
  allowed: string | undefined;
  #address = '';
  #page: EnginePage;
  #attempt: Attempt | undefined;
  #lastLoaded: string | undefined;

  constructor(page: EnginePage) {
    this.#page = page;
    page.on('Page.lifecycleEvent', ({ name, frameId, loaderId }) => {
      if (name !== 'load' || frameId !== page.mainFrame) return;
      this.#lastLoaded = loaderId;
      this.#finishIfLoaded();
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || withoutFragment(frame.url) === this.allowed) {
        if (!frame.parentId && this.#attempt) this.#attempt.document ??= frame.loaderId;
        return;
      }
      // A blank or made-up document needs no request, so it could not be refused before it came.
      if (this.allowed && !frame.url.startsWith('data:')) this.reload().catch(() => {});
    });
    page.on('Inspector.targetCrashed', () => this.#fail('ERR_FAILED'));
    page.on('closed', () => this.#fail('ERR_ABORTED'));
  }

  get address(): string {
    return this.#address;
  }

  get isLoading(): boolean {
    return this.#attempt !== undefined;
  }

  /** Resolves when nothing is being loaded, whether or not that went well. */
  async settled(): Promise<void> {
    while (this.#attempt) await this.#attempt.done.promise.catch(() => {});
  }

  async load(url: string): Promise<void> {
    const attempt = this.#begin(url);
    const answer = await this.#page.send('Page.navigate', { url: toEngine(url) }).catch((error) => {
      if (error instanceof EngineGone) return { errorText: 'ERR_ABORTED' };
      return { errorText: 'ERR_INVALID_URL' };
    });
    if (attempt !== this.#attempt) return attempt.done.promise;
    if ('errorText' in answer && answer.errorText) this.#fail(answer.errorText.replace('net::', ''));
    else if ('loaderId' in answer && answer.loaderId) attempt.document = answer.loaderId;
    // Only the part after # differs: the document stays, and nothing is loaded.
    else this.#finish();
    this.#finishIfLoaded();
    return attempt.done.promise;
  }

  async reload(): Promise<void> {
    const attempt = this.#begin(this.#address);
    this.#page.tell('Page.reload');
    return attempt.done.promise;
  }

  #begin(url: string): Attempt {
    this.#fail('ERR_ABORTED');
    this.#address = url;
    this.allowed = withoutFragment(url);
    const attempt: Attempt = { document: undefined, done: Promise.withResolvers() };
    // Who waits for it is told; nobody has to.
    attempt.done.promise.catch(() => {});
    this.#attempt = attempt;
    return attempt;
  }

  #finishIfLoaded(): void {
    if (this.#attempt?.document && this.#attempt.document === this.#lastLoaded) this.#finish();
  }

  #finish(): void {
    const attempt = this.#attempt;
    this.#attempt = undefined;
    attempt?.done.resolve();
  }

  #fail(code: string): void {
    const attempt = this.#attempt;
    this.#attempt = undefined;
    attempt?.done.reject(new LoadFailure(code, fromEngine(this.#address)));
  }
}
