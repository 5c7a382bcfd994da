import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import type * as Electron from 'electron';
import { fromEngine } from './addresses.ts';
import { logUnlessGone, type Session } from './connection.ts';
import { watchConsole } from './console.ts';
import { nativeImage, type Picture } from './desktop.ts';
import { openPage } from './engine.ts';
import { refusable } from './events.ts';
import { happened } from './hooks.ts';
import { type InputEvent, inputCommand } from './input.ts';
import { serveBridge } from './ipc.ts';
import { LoadFailure, Loading } from './loading.ts';
import { EnginePage, resultOf } from './page.ts';
import { getPrinters } from './print.ts';
import { answerRequest, documentAddress, type PageSession, session } from './session.ts';
import { isHeadless } from './testing.ts';

type Calls =
  | 'close'
  | 'copy'
  | 'executeJavaScript'
  | 'getURL'
  | 'id'
  | 'isDestroyed'
  | 'isLoading'
  | 'loadURL'
  | 'printToPDF'
  | 'reload'
  | 'replaceMisspelling'
  | 'send'
  | 'sendInputEvent'
  | 'setWindowOpenHandler';

type OpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0];

/** Inches. */
const PAPER = { A4: [8.27, 11.69], Letter: [8.5, 11] } as const;

/** The same question comes before a page leaves for another address, right after it said so, and before it closes. */
const LEAVING_MS = 300;

let lastId = 0;
export const nextContentsId = (): number => ++lastId;

/** What a page needs of the window around it. */
interface Frame {
  whilePaused(channel: Session): void;
  close(): void;
}

/** The page of one window. */
export class WebContents extends EventEmitter implements Pick<Electron.WebContents, Calls> {
  readonly id = nextContentsId();
  readonly page: EnginePage;
  readonly session: PageSession;
  readonly debugger = new Debugger(this);
  readonly preferences: Electron.WebPreferences;
  /** Set by the first child view, which must be there before the page is loaded. */
  showsViews = false;
  #loading: Loading;
  #destroyed = false;
  /** When the page last wanted to go to another address by itself. */
  #leftAt = Number.NEGATIVE_INFINITY;
  #openHandler: OpenHandler = () => ({ action: 'deny' });
  #frame: Frame;

  constructor(preferences: Electron.WebPreferences, frame: Frame) {
    super();
    this.preferences = preferences;
    this.#frame = frame;
    this.session = preferences.partition ? session.fromPartition(preferences.partition) : session.defaultSession;
    const script = preferences.preload ? readFileSync(preferences.preload, 'utf8') : undefined;
    this.page = new EnginePage(openPage(), { bridgeScript: script, whilePaused: frame.whilePaused });
    this.#loading = new Loading(this.page);
    this.#watch();
    serveBridge(this);
    happened.emit('contents-created', this);
  }

  async loadURL(url: string): Promise<void> {
    await this.#settle(this.#loading.load(url));
    // Otherwise Alt+Left and a mouse's back button lead to the empty text the window was opened on.
    this.page.tell('Page.resetNavigationHistory');
  }

  reload(): void {
    this.#settle(this.#loading.reload()).catch(() => {});
  }

  getURL(): string {
    return this.#loading.address;
  }

  isLoading(): boolean {
    return this.#loading.isLoading;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  /** As when the page closes itself: the window is asked. */
  close(): void {
    this.#frame.close();
  }

  send(channel: string, ...given: unknown[]): void {
    this.page.push('push', channel, given);
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler;
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.page.opened;
    await this.#loading.settled();
    const answer = await this.page.send('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
      allowUnsafeEvalBlockedByCSP: false,
    });
    return resultOf(answer);
  }

  async capturePage(area?: Electron.Rectangle): Promise<Picture> {
    await this.page.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
    const clip = area && { ...area, scale: 1 };
    const { data } = await this.page.send('Page.captureScreenshot', { format: 'png', clip });
    return nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  }

  async printToPDF({ printBackground, pageSize }: Electron.PrintToPDFOptions): Promise<Buffer> {
    const [paperWidth, paperHeight] = PAPER[pageSize === 'A4' ? 'A4' : 'Letter'];
    const { data } = await this.page.send('Page.printToPDF', { printBackground, paperWidth, paperHeight });
    return Buffer.from(data, 'base64');
  }

  getPrintersAsync = getPrinters;

  sendInputEvent(event: InputEvent): void {
    this.page.tell(...inputCommand(event));
  }

  copy(): void {
    this.page.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: ['copy'] });
  }

  /** Writes over the selection, which is the misspelt word. */
  replaceMisspelling(text: string): void {
    this.page.tell('Input.insertText', { text });
  }

  #watch(): void {
    const { page } = this;
    page.on('Fetch.requestPaused', async (paused) => {
      const { channel } = await page.opened;
      const rules = { session: this.session, document: this.#loading.allowed, showsViews: this.showsViews };
      answerRequest(channel, paused, rules).catch(logUnlessGone);
    });
    page.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      if (frameId !== page.mainFrame || disposition !== 'currentTab') return;
      this.#leftAt = performance.now();
      this.#askToNavigate(url);
    });
    // A link in a PDF file takes a road of its own.
    page.on('Page.frameStartedNavigating', ({ frameId, url }) => {
      const isLink = frameId === page.mainFrame && documentAddress(url) !== this.#loading.allowed;
      if (isLink && this.#hasViewer) this.#askToNavigate(url);
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || documentAddress(frame.url) !== this.#loading.allowed) return;
      this.emit('did-navigate', refusable({}), this.#loading.address);
    });
    page.hear('navigate', (url) => this.#askToNavigate(String(url)));
    page.hear('open-window', (url) => this.#askToOpen(String(url)));
    page.on('Page.windowOpen', ({ url }) => this.#askToOpen(url));
    page.on('Page.javascriptDialogOpening', ({ type }) => this.#answerDialog(type));
    page.hear('context-menu', (place) => {
      const more = { misspelledWord: '', dictionarySuggestions: [] };
      this.emit('context-menu', refusable({}), { ...(place as object), ...more });
    });
    page.hear('view-loaded', (address) => this.emit('view-loaded', address));
    watchConsole(page, (message) => this.emit('console-message', refusable({ ...message })));
    page.on('Inspector.targetCrashed', () => this.gone('crashed'));
    page.on('closed', () => this.#ended());
    page.opened.catch(() => this.#ended());
  }

  #ended(): void {
    this.#destroyed = true;
    this.emit('destroyed');
  }

  gone(reason: string): void {
    this.emit('render-process-gone', refusable({}), { reason, exitCode: 1 });
  }

  get #hasViewer(): boolean {
    return this.showsViews || Boolean(this.preferences.plugins);
  }

  /** A page that is about to go is asked first. Our own page always asks back, so that nothing closes unasked. */
  #answerDialog(type: string): void {
    if (type !== 'beforeunload' && !isHeadless()) return;
    // Links in PDF files leave without notice, and would pass for a wish to close: they are stopped at their request.
    const accept = type === 'beforeunload' && (this.isLoading() || this.#hasViewer);
    this.page.tell('Page.handleJavaScriptDialog', { accept });
    if (type !== 'beforeunload' || accept) return;
    if (performance.now() - this.#leftAt > LEAVING_MS) this.#frame.close();
  }

  /** Nothing but `loadURL` and `reload` ever changes the document: the listeners are told, whatever they answer. */
  #askToNavigate(engineUrl: string): void {
    const url = fromEngine(engineUrl);
    this.emit('will-navigate', refusable({ url, isMainFrame: true, isSameDocument: false }), url);
  }

  /** No page ever gets a window of its own making: the handler is told, whatever it answers. */
  #askToOpen(engineUrl: string): void {
    const url = fromEngine(engineUrl);
    const details = {
      url,
      frameName: '',
      features: '',
      disposition: 'new-window',
      referrer: { url: '', policy: 'default' },
    };
    this.#openHandler(details as Electron.HandlerDetails);
  }

  async #settle(load: Promise<void>): Promise<void> {
    this.emit('did-start-loading');
    try {
      await load;
    } catch (error) {
      this.emit('did-stop-loading');
      if (error instanceof LoadFailure) {
        this.emit('did-fail-load', refusable({}), error.errno, error.code, error.url, true);
        // The engine's error page counts as loaded; a load that was given up leaves the page as it was.
        if (error.code !== 'ERR_ABORTED') this.emit('did-finish-load');
      }
      throw error;
    }
    this.emit('did-stop-loading');
    this.emit('did-finish-load');
    // The engine asks before a window closes only where the person has done something.
    this.page.tell('Runtime.evaluate', { expression: '1', userGesture: true });
  }
}

class Debugger extends EventEmitter {
  #contents: WebContents;
  #attached = false;

  constructor(contents: WebContents) {
    super();
    this.#contents = contents;
  }

  isAttached(): boolean {
    return this.#attached;
  }

  attach(_version?: string): void {
    if (this.#attached) throw new Error('Debugger is already attached to the target');
    this.#attached = true;
  }

  detach(): void {
    this.#attached = false;
  }

  sendCommand(method: string, params?: object): Promise<unknown> {
    return this.#contents.page.send(method, params);
  }
}
