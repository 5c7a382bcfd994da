/*
 * Shows PDF files inside a window's page by having that page place a frame over the given bounds.
 * Loading a file gives it a fresh address in `shown`, and the protocol handler reads the file when
 * the frame asks for that address. The owner's page is then told to place the frame, and its
 * `view-loaded` report settles the loading. Window, bounds and file may come in any order, since
 * each of them tries to show the view again.
 */
import { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type * as Electron from 'electron';
import { fromEngine, toEngine } from './addresses.ts';
import { nextContentsId } from './contents.ts';
import type { Picture } from './desktop.ts';
import { happened } from './hooks.ts';
import { LoadFailure } from './loading.ts';
import { getPrinters, printFile } from './print.ts';
import { type PageSession, protocol, session, VIEW_SCHEME } from './session.ts';
import type { BrowserWindow } from './window.ts';

type Calls = 'close' | 'getURL' | 'id' | 'isDestroyed' | 'isLoading' | 'loadURL' | 'print' | 'setWindowOpenHandler';

/** The files on show, by the address under which their frame asks for them. */
const shown = new Map<string, string>();
/**
 * Counts up for every loading, so that a late report about an earlier file does not match the
 * present address.
 */
let lastShowing = 0;

protocol.registerSchemesAsPrivileged([{ scheme: VIEW_SCHEME }]);
protocol.handle(VIEW_SCHEME, async ({ url }) => {
  // The address is only a key into `shown`: once a loading is forgotten, its address answers 404.
  const file = shown.get(url);
  if (!file) return new Response('', { status: 404 });
  return new Response(await readFile(file), { headers: { 'content-type': 'application/pdf' } });
});

/** Shows one file over a part of a window's page: a frame of that page, since the engine has no windows in windows. */
export class WebContentsView {
  readonly webContents: ViewContents;

  constructor(options: Electron.WebContentsViewConstructorOptions = {}) {
    this.webContents = new ViewContents(options.webPreferences ?? {});
  }

  setBounds(bounds: Electron.Rectangle): void {
    this.webContents.place({ ...bounds });
  }

  getBounds(): Electron.Rectangle {
    return { ...this.webContents.bounds };
  }

  putInto(window: BrowserWindow): void {
    this.webContents.putInto(window);
  }
}

class ViewContents extends EventEmitter implements Pick<Electron.WebContents, Calls> {
  readonly id = nextContentsId();
  readonly preferences: Electron.WebPreferences;
  readonly session: PageSession;
  bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #owner: BrowserWindow | undefined;
  #url = '';
  /** Where the frame finds what it shows, and the part of the address that tells the viewer how. */
  #address: string | undefined;
  #loading: PromiseWithResolvers<void> | undefined;
  #destroyed = false;

  constructor(preferences: Electron.WebPreferences) {
    super();
    this.preferences = preferences;
    this.session = preferences.partition ? session.fromPartition(preferences.partition) : session.defaultSession;
    // Comes last, so that listeners find the preferences and the session already set.
    happened.emit('contents-created', this);
  }

  putInto(owner: BrowserWindow): void {
    this.#owner = owner;
    owner.webContents.showsViews = true;
    // A page that loads anew has lost its frames, so the view is placed again each time.
    owner.webContents.on('did-finish-load', () => this.#show());
    owner.webContents.on('view-loaded', (address) => {
      if (address === this.#address) this.#finish();
    });
    owner.webContents.on('destroyed', () => this.close());
    // A page that has already loaded will not report it again, so the view is placed at once.
    if (owner.webContents.getURL() && !owner.webContents.isLoading()) this.#show();
  }

  place(bounds: Electron.Rectangle): void {
    this.bounds = bounds;
    this.#show();
  }

  async loadURL(url: string): Promise<void> {
    // Ends the loading before this one while `#url` still holds its address, which the failure
    // names.
    this.#forget(new LoadFailure('ERR_ABORTED', this.#url));
    this.#url = url;
    const [file = '', look = ''] = url.split(/(?=#)/);
    const showing = `${VIEW_SCHEME}://file/${++lastShowing}.pdf`;
    shown.set(showing, fileURLToPath(file));
    this.#address = toEngine(showing) + look;
    this.#loading = Promise.withResolvers();
    this.#show();
    // Stays pending while the view is in no window, until the frame reports or another loadURL or
    // close rejects it.
    await this.#loading.promise;
  }

  getURL(): string {
    return this.#url;
  }
  isLoading(): boolean {
    return this.#loading !== undefined;
  }
  isDestroyed(): boolean {
    return this.#destroyed;
  }

  close(): void {
    if (this.#destroyed) return;
    // Set before anything else, so that a second close, such as the one from the owner's end,
    // returns early.
    this.#destroyed = true;
    this.#forget(new LoadFailure('ERR_ABORTED', this.#url));
    this.#owner?.webContents.page.push('removeView', this.id);
    this.#owner = undefined;
    this.emit('destroyed');
  }

  async capturePage(): Promise<Picture> {
    if (!this.#owner) throw new Error('The view is in no window.');
    // Takes the picture from the owner's page, cut to the part where the view lies.
    return this.#owner.webContents.capturePage(this.bounds);
  }

  getPrintersAsync = getPrinters;

  /** Prints the file on show as it stands. */
  print(options: Electron.WebContentsPrintOptions = {}, done?: (success: boolean, reason: string) => void): void {
    printFile(fileURLToPath(this.#url.replace(/#.*$/, '')), options).then(
      () => done?.(true, ''),
      (error) => done?.(false, error instanceof Error ? error.message : String(error)),
    );
  }

  /** The frame can open nothing, so there is nothing to ask. */
  setWindowOpenHandler(_handler: unknown): void {}

  #show(): void {
    const contents = this.#owner?.webContents;
    // Without a window, an address or a finished page there is nothing to place yet; whichever
    // comes last calls here again.
    if (!contents || !this.#address || contents.isLoading()) return;
    contents.page.push('placeView', this.id, this.#address, this.bounds);
  }

  #finish(): void {
    const loading = this.#loading;
    // Cleared before anyone hears of it, so that isLoading() is already false for listeners of
    // `did-finish-load`.
    this.#loading = undefined;
    loading?.resolve();
    this.emit('did-finish-load');
  }

  #forget(reason: Error): void {
    if (this.#address) shown.delete(fromEngine(this.#address).replace(/#.*$/, ''));
    // Keeps the rejection from counting as unhandled on this promise; the caller of loadURL still
    // receives it.
    this.#loading?.promise.catch(() => {});
    this.#loading?.reject(reason);
    this.#loading = undefined;
  }
}
