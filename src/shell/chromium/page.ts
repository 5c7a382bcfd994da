import { randomUUID } from 'node:crypto';
import { createRequire } from 'node:module';
import { extname } from 'node:path';
import { createCodec } from './codec.ts';
import { type Channel, EngineGone, heed, logUnlessGone, type Session } from './connection.ts';
import type { Answer, Evaluation, Report } from './devtools.ts';
import type { OpenedPage } from './engine.ts';
import { onNewPage } from './hooks.ts';
import { localeFor } from './locale.ts';

const WORLD = 'bridge';
const WIRE = '__wire';

/** A text is written out as JSON twice on its way to a page: pieces of this size get through twice as fast as one. */
const PIECE = 1024 * 1024;

const codec = createCodec({
  write: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy, since small buffers share their memory with others.
  read: (text) => Uint8Array.from(Buffer.from(text, 'base64')),
});

export interface PageOptions {
  /** The program's own script, run in the isolated world before anything of the page. */
  bridgeScript: string | undefined;
  /** Gives the commands that must take effect before the window draws anything. */
  whilePaused(channel: Session): void;
}

/** The two worlds of one page, and the one conversation about it. Commands given early wait until the page is there. */
export class EnginePage implements Session {
  /** Resolves once the page can load something. */
  readonly opened: Promise<OpenedPage>;
  /** How the engine names the page's main frame, once it is there. */
  mainFrame: string | undefined;
  #hearers = new Map<string, (value: unknown) => unknown>();
  /** The isolated world of the document on show; undefined while there is none. */
  #world: string | undefined;
  #worldNumber: number | undefined;

  constructor(opening: Promise<OpenedPage>, options: PageOptions) {
    this.opened = opening.then(async (opened) => {
      await this.#prepare(opened, options);
      return opened;
    });
    this.opened.catch(logUnlessGone);
    for (const hook of onNewPage) hook(this);
  }

  async send<Method extends string>(method: Method, params: object = {}): Promise<Answer<Method>> {
    return (await this.opened).channel.send(method, params);
  }

  tell(method: string, params: object = {}): void {
    this.send(method, params).catch(logUnlessGone);
  }

  on<Method extends string>(method: Method, listener: (report: Report<Method>) => void): void {
    this.opened.then(({ channel }) => channel.on(method, listener)).catch(() => {});
  }

  /** Hears `World.post(kind, value)`. */
  hear(kind: string, listener: (value: unknown) => unknown): void {
    this.#hearers.set(kind, listener);
  }

  /** Calls a function of `World.calls` (inpage/world.ts) in the page's isolated world. */
  async call(name: string, ...given: unknown[]): Promise<unknown> {
    // Written out at once: the caller may change what it gave as soon as this returns.
    const text = codec.encode([name, ...given]);
    const { channel } = await this.opened;
    let start = 0;
    for (; text.length - start > PIECE; start += PIECE) {
      this.#inWorld(channel, 'take', text.slice(start, start + PIECE)).catch(logUnlessGone);
    }
    return resultOf(await this.#inWorld(channel, 'run', text.slice(start)));
  }

  /** The same for what nobody waits for. A page that is between two documents does not hear it. */
  push(name: string, ...given: unknown[]): void {
    this.call(name, ...given).catch(logUnlessGone);
  }

  /** Runs code in the isolated world with the rights of a person's gesture; promises are awaited. */
  async evaluate(code: string): Promise<unknown> {
    const { channel } = await this.opened;
    const answer = await channel.send('Runtime.evaluate', {
      expression: code,
      uniqueContextId: this.#requireWorld(),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    return resultOf(answer);
  }

  /** The disk path of a file that the page was handed by the person, "" for one that it made itself. */
  async pathOfFile(number: number): Promise<string> {
    const { channel } = await this.opened;
    const text = codec.encode(['fileOf', number]);
    const { result } = await this.#inWorld(channel, 'run', text, false);
    if (!result.objectId) return '';
    const { path } = await channel.send('DOM.getFileInfo', { objectId: result.objectId });
    channel.tell('Runtime.releaseObject', { objectId: result.objectId });
    return path;
  }

  async #inWorld(channel: Channel, name: 'take' | 'run', text: string, returnByValue = true): Promise<Evaluation> {
    return channel.send('Runtime.callFunctionOn', {
      functionDeclaration: `text => world.${name}(text)`,
      arguments: [{ value: text }],
      uniqueContextId: this.#requireWorld(),
      awaitPromise: true,
      returnByValue,
    });
  }

  #requireWorld(): string {
    if (this.#world === undefined) throw new EngineGone('The page shows no document.');
    return this.#world;
  }

  /** Nothing may be loaded before the engine has obeyed: a page that loads meanwhile is shown without its scripts. */
  async #prepare({ channel, targetId }: OpenedPage, options: PageOptions): Promise<void> {
    this.mainFrame = targetId;
    channel.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD || context.auxData.frameId !== targetId) return;
      this.#world = context.uniqueId;
      this.#worldNumber = context.id;
    });
    for (const ending of ['Runtime.executionContextsCleared', 'Inspector.targetCrashed']) {
      channel.on(ending, () => {
        this.#world = undefined;
      });
    }
    channel.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== WIRE || executionContextId !== this.#worldNumber) return;
      heed(() => {
        const [kind, value] = codec.decode(payload) as [string, unknown];
        return this.#hearers.get(kind)?.(value);
      });
    });
    const scripts = pageScripts(options.bridgeScript);
    const ready = Promise.all([
      ...['Page', 'Runtime', 'Log', 'Inspector'].map((domain) => channel.send(`${domain}.enable`)),
      channel.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      channel.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      channel.send('Runtime.addBinding', { name: WIRE, executionContextName: WORLD }),
      channel.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.ownWorld }),
      channel.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.isolatedWorld, worldName: WORLD }),
    ]);
    writeTimesAsTheDesktop(channel);
    options.whilePaused(channel);
    channel.tell('Runtime.runIfWaitingForDebugger');
    await ready;
  }
}

/** Distributions ship the engine's languages apart from it, and without them every time reads as in America. */
function writeTimesAsTheDesktop(channel: Channel): void {
  const locale = localeFor('LC_TIME');
  if (!locale) return;
  // Pages of one process share what the first of them set, and the others are refused.
  channel.send('Emulation.setLocaleOverride', { locale: `${locale.language}_${locale.country}` }).catch(() => {});
}

/** What an evaluation gave, or its failure thrown. */
export function resultOf({ result, exceptionDetails }: Evaluation): unknown {
  if (exceptionDetails) {
    const { exception, text } = exceptionDetails;
    throw new Error(exception?.description ? messageIn(exception.description) : String(exception?.value ?? text));
  }
  if (result.unserializableValue !== undefined) return Number(result.unserializableValue.replace(/n$/, ''));
  return result.value;
}

/** An error is described by its stack: its kind, its message and the places it came through. */
const messageIn = (stack: string): string => stack.replace(/^\w*Error: /, '').replace(/\n {4}at .*$/s, '');

type PageFunction = (...given: never[]) => unknown;
const require = createRequire(import.meta.url);

/** Pages get these functions as text. They are loaded by name because they know the browser's types, not Node's. */
const pageFunction = (file: string, name: string): PageFunction =>
  require(`./inpage/${file}${extname(import.meta.url)}`)[name];

export const watchKeys = (): PageFunction => pageFunction('keys', 'watchKeys');

function pageScripts(bridgeScript: string | undefined): { ownWorld: string; isolatedWorld: string } {
  const [toPage, fromPage] = [randomUUID(), randomUUID()];
  const link = pageFunction('link', 'linkWorlds');
  const watchers = [
    pageFunction('leaving', 'watchLeaving'),
    pageFunction('frame', 'watchFrame'),
    pageFunction('contextmenu', 'watchContextMenu'),
    pageFunction('menu', 'drawMenus'),
    pageFunction('cover', 'coverPage'),
    pageFunction('views', 'showViews'),
  ];
  // Frames inside the page get none of it.
  const onTop = (text: string) => `if (window === window.top) {\n${text}\n}`;
  return {
    ownWorld: onTop(`(${link})('${fromPage}', '${toPage}');`),
    isolatedWorld: onTop(`
      const codec = (${createCodec})({
        write: (bytes) => bytes.toBase64(),
        read: (text) => Uint8Array.fromBase64(text),
      });
      const link = (${link})('${toPage}', '${fromPage}');
      const page = (${pageFunction('world', 'openWorld')})(codec, link);
      (${watchKeys()})(page, false);
      ${watchers.map((watch) => `(${watch})(page);`).join('\n')}
      ${bridgeScript ? `(${pageFunction('bridge', 'runBridge')})(page, function (require, module, exports) {\n${bridgeScript}\n});` : ''}
    `),
  };
}
