import { fromEngine, toEngine } from './addresses.ts';
import { EngineGone } from './connection.ts';
import type { EnginePage } from './page.ts';
import { documentAddress } from './session.ts';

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
  failure: string | undefined;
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
      if (frame.parentId) return;
      // These need no request, so the page could not be stopped before it was there.
      if (/^(about|blob):/.test(frame.url)) this.load(this.#address).catch(() => {});
      else if (this.#attempt && documentAddress(frame.url) === this.allowed) {
        this.#attempt.document ??= frame.loaderId;
      }
    });
    page.on('Inspector.targetCrashed', () => this.#end('ERR_FAILED'));
    page.on('closed', () => this.#end('ERR_ABORTED'));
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
      return { errorText: error instanceof EngineGone ? 'ERR_ABORTED' : 'ERR_INVALID_URL', loaderId: undefined };
    });
    if (attempt !== this.#attempt) return attempt.done.promise;
    attempt.document = answer.loaderId;
    attempt.failure = answer.errorText?.replace('net::', '');
    // Another failure puts an error page in place, and a load begun before that is there would be lost. Without either,
    // only the part after # differs: the document stays.
    if (attempt.failure === 'ERR_ABORTED' || !answer.loaderId) this.#end();
    this.#finishIfLoaded();
    return attempt.done.promise;
  }

  async reload(): Promise<void> {
    // Nothing is fresher than what is just loading. The engine would not begin anew either, and nobody would hear of it.
    if (this.#attempt) return this.#attempt.done.promise;
    const attempt = this.#begin(this.#address);
    this.#page.tell('Page.reload');
    return attempt.done.promise;
  }

  #begin(url: string): Attempt {
    this.#end('ERR_ABORTED');
    this.#address = url;
    this.allowed = documentAddress(url);
    const attempt: Attempt = { document: undefined, failure: undefined, done: Promise.withResolvers() };
    // Who waits for it is told; nobody has to.
    attempt.done.promise.catch(() => {});
    this.#attempt = attempt;
    return attempt;
  }

  #finishIfLoaded(): void {
    if (this.#attempt?.document && this.#attempt.document === this.#lastLoaded) this.#end();
  }

  #end(failure = this.#attempt?.failure): void {
    const attempt = this.#attempt;
    this.#attempt = undefined;
    if (failure) attempt?.done.reject(new LoadFailure(failure, fromEngine(this.#address)));
    else attempt?.done.resolve();
  }
}
