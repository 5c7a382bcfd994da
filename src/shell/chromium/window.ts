import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { logUnlessGone, type Session } from './connection.ts';
import { WebContents } from './contents.ts';
import { screen } from './desktop.ts';
import { findBrowser } from './engine.ts';
import { refusable } from './events.ts';
import { happened } from './hooks.ts';
import type { KeyPress } from './key-press.ts';
import { pressChord } from './menu.ts';
import { Mirror, type OnScreen } from './mirror.ts';
import { focusedWindow, openWindows, windows } from './open-windows.ts';
import { isHeadless, record as recordForChecks } from './testing.ts';
import type { WebContentsView } from './view.ts';
import { watchViewerKeys } from './viewer-keys.ts';
import { watchViewerTitle } from './viewer-title.ts';

type Calls =
  | 'close'
  | 'destroy'
  | 'focus'
  | 'getBounds'
  | 'getContentSize'
  | 'getNormalBounds'
  | 'getSize'
  | 'getTitle'
  | 'hide'
  | 'id'
  | 'isDestroyed'
  | 'isFocused'
  | 'isFullScreen'
  | 'isMaximized'
  | 'isMinimized'
  | 'isVisible'
  | 'loadURL'
  | 'maximize'
  | 'minimize'
  | 'removeMenu'
  | 'restore'
  | 'setBounds'
  | 'setFullScreen'
  | 'setOverlayIcon'
  | 'setPosition'
  | 'setSize'
  | 'setSkipTaskbar'
  | 'setTitle'
  | 'show'
  | 'showInactive'
  | 'unmaximize';

/** The truth about a window. It changes through the window's own calls only. */
export interface WindowRecord {
  bounds: Electron.Rectangle;
  visible: boolean;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  title: string;
  minimum: { width: number; height: number };
  destroyed: boolean;
  /** False after `removeMenu()`: neither Alt nor an accelerator reaches the application menu. */
  hasMenu: boolean;
}

let lastId = 0;

/**
 * The truth about a window is its record, kept here because callers are answered at once and the engine is not. Every
 * change goes through `#change`, which shows it on the screen and raises the events.
 */
export class BrowserWindow extends EventEmitter implements Pick<Electron.BrowserWindow, Calls> {
  readonly id = ++lastId;
  readonly record: WindowRecord;
  readonly webContents: WebContents;
  readonly contentView = new ContentView(this);
  /** Where the window goes when it is no longer maximised. */
  #normalBounds: Electron.Rectangle;
  /** There is a real window to show the record in. */
  #opened = false;
  #mirror = new Mirror();
  #looking: NodeJS.Timeout | undefined;

  static getAllWindows(): BrowserWindow[] {
    return openWindows();
  }

  static getFocusedWindow(): BrowserWindow | null {
    return focusedWindow() ?? null;
  }

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super();
    const { minWidth = 0, minHeight = 0, title = '' } = options;
    this.record = {
      bounds: firstBounds(options),
      visible: false,
      focused: false,
      minimized: false,
      maximized: false,
      fullScreen: false,
      title,
      minimum: { width: minWidth, height: minHeight },
      destroyed: false,
      hasMenu: true,
    };
    this.#normalBounds = this.record.bounds;
    this.webContents = new WebContents(options.webPreferences ?? {}, {
      whilePaused: (channel) => {
        this.#opened = true;
        this.#show(channel);
      },
      close: () => void this.#look().then(() => this.close()),
    });
    windows.add(this);
    this.#watch();
    if (options.webPreferences?.plugins) {
      this.watchViewer(() => this.webContents);
      this.webContents.on('did-finish-load', () => this.#watchViewerTitle());
    }
    options.parent?.once('closed', () => this.destroy());
    if (options.show !== false) this.show();
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    this.#change({ visible: true });
  }

  hide(): void {
    this.#change({ visible: false, focused: false });
  }

  focus(): void {
    if (!this.record.visible || this.record.minimized) return;
    for (const other of BrowserWindow.getAllWindows()) if (other !== this) other.#change({ focused: false });
    this.#change({ focused: true });
    this.#mirror.focus(this.webContents.page);
  }

  minimize(): void {
    this.#change({ minimized: true, focused: false });
  }

  restore(): void {
    this.#change({ minimized: false });
  }

  maximize(): void {
    const { workArea } = screen.getPrimaryDisplay();
    const appears = !this.record.visible;
    this.#change({ visible: true, minimized: false, maximized: true, bounds: workArea });
    if (appears) this.focus();
  }

  unmaximize(): void {
    if (this.record.maximized) this.#change({ maximized: false, bounds: this.#normalBounds });
  }

  setFullScreen(fullScreen: boolean): void {
    this.#change({ fullScreen });
  }

  isVisible(): boolean {
    return this.record.visible;
  }
  isFocused(): boolean {
    return this.record.focused;
  }
  isMinimized(): boolean {
    return this.record.minimized;
  }
  isMaximized(): boolean {
    return this.record.maximized;
  }
  isFullScreen(): boolean {
    return this.record.fullScreen;
  }
  isDestroyed(): boolean {
    return this.record.destroyed;
  }

  getBounds(): Electron.Rectangle {
    return { ...this.record.bounds };
  }
  getNormalBounds(): Electron.Rectangle {
    return { ...this.#normalBounds };
  }
  getSize(): number[] {
    return [this.record.bounds.width, this.record.bounds.height];
  }
  /** The window's frame is the desktop's: all that is inside belongs to the page. */
  getContentSize(): number[] {
    return this.getSize();
  }

  setBounds(wanted: Partial<Electron.Rectangle>): void {
    if (this.record.maximized) return;
    const { minimum, bounds } = this.record;
    const { x, y, width, height } = { ...bounds, ...wanted };
    this.#change({
      bounds: { x, y, width: Math.max(width, minimum.width), height: Math.max(height, minimum.height) },
    });
  }
  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }
  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  getTitle(): string {
    return this.record.title;
  }
  /** The window's bar shows the title of its document. */
  setTitle(title: string): void {
    this.record.title = title;
    this.webContents.page.push('setTitle', title);
  }

  removeMenu(): void {
    this.record.hasMenu = false;
  }
  /** The engine's windows cannot leave the taskbar. */
  setSkipTaskbar(_skip: boolean): void {}
  setOverlayIcon(icon: Electron.NativeImage | null, description: string): void {
    if (isHeadless()) recordForChecks({ kind: 'overlay', icon, description });
  }

  /** Asks the listeners first; a refused close changes nothing. */
  close(): void {
    if (this.mayClose()) this.destroy();
  }

  /** Announces the close without closing anything yet. */
  mayClose(): boolean {
    if (this.record.destroyed) return false;
    const event = refusable({});
    this.emit('close', event);
    return !event.defaultPrevented;
  }

  /** Closes without asking. `closed` follows when the page is gone. */
  destroy(): void {
    if (this.record.destroyed) return;
    Object.assign(this.record, { destroyed: true, visible: false, focused: false });
    this.webContents.page.opened
      .then(async ({ targetId }) => (await findBrowser()).tell('Target.closeTarget', { targetId }))
      .catch(() => this.#closed());
  }

  /** Keys pressed over a PDF file are heard before the viewer: first by the page that shows it, then by the menu. */
  watchViewer(showing: () => EventEmitter | undefined): void {
    watchViewerKeys(this.webContents.page, (press) => {
      const event = refusable({});
      showing()?.emit('before-input-event', event, press);
      if (!event.defaultPrevented) pressChord(press.chord, this);
    });
  }

  /** The engine does not tell of a window that was only moved. */
  async catchUp(): Promise<void> {
    if (!isHeadless()) await this.#look();
  }

  #closed(): void {
    if (!windows.delete(this)) return;
    Object.assign(this.record, { destroyed: true, visible: false, focused: false });
    this.emit('closed');
    happened.emit('window-closed');
  }

  #watch(): void {
    const { page } = this.webContents;
    this.webContents.on('destroyed', () => this.#closed());
    // After the program's own listeners have heard of the load.
    this.webContents.once('did-finish-load', () => queueMicrotask(() => this.emit('ready-to-show')));
    page.hear('close', () => this.close());
    page.hear('key', (press) => pressChord((press as KeyPress).chord, this));
    page.hear('title', (title) => this.#pageTitled(String(title)));
    if (!isHeadless()) page.hear('frame-changed', (focused) => this.#frameChanged(focused === true));
  }

  #watchViewerTitle(): void {
    const titled = (title: string) => this.#pageTitled(title);
    watchViewerTitle(this.webContents.page, () => this.record.title, titled).catch(logUnlessGone);
  }

  #pageTitled(title: string): void {
    const event = refusable({});
    this.emit('page-title-updated', event, title, true);
    if (event.defaultPrevented) this.setTitle(this.record.title);
    else this.record.title = title;
  }

  /** The person has moved, resized, minimised or left the window, or come back to it. */
  #frameChanged(focused: boolean): void {
    if (this.record.visible) this.#change({ focused }, 'seen');
    clearTimeout(this.#looking);
    this.#looking = setTimeout(() => this.#look(), SETTLING_MS).unref();
  }

  async #look(): Promise<void> {
    const seen = await this.#mirror.look(this.webContents.page).catch(logUnlessGone);
    if (seen) this.#adopt(seen);
  }

  #show(session: Session): void {
    if (this.#opened) this.#mirror.show(session, { ...this.record });
  }

  #adopt({ bounds, state }: OnScreen): void {
    const minimized = state === 'minimized';
    if (minimized && !this.record.visible) return;
    const fullScreen = state === 'fullscreen';
    // Out of the full screen it goes back to what it was.
    const maximized = fullScreen ? this.record.maximized : state === 'maximized';
    this.#change(minimized ? { minimized } : { visible: true, minimized, maximized, fullScreen, bounds }, 'seen');
    const { minimum } = this.record;
    if (state === 'normal' && (bounds.width < minimum.width || bounds.height < minimum.height)) this.setBounds(bounds);
  }

  /** `ordered` by the program and still to be shown, or `seen` on the screen already. */
  #change(change: Partial<WindowRecord>, cause: 'ordered' | 'seen' = 'ordered'): void {
    if (this.record.destroyed) return;
    const before = { ...this.record };
    const now = Object.assign(this.record, change);
    const moved = now.bounds.x !== before.bounds.x || now.bounds.y !== before.bounds.y;
    const resized = now.bounds.width !== before.bounds.width || now.bounds.height !== before.bounds.height;
    if (!now.maximized && !now.fullScreen) this.#normalBounds = now.bounds;
    const placed = moved || resized || SHOWN.some((name) => before[name] !== now[name]);
    if (placed && cause === 'ordered') this.#show(this.webContents.page);

    if (before.focused && !now.focused) this.emit('blur');
    if (before.visible !== now.visible) this.emit(now.visible ? 'show' : 'hide');
    if (before.minimized !== now.minimized) this.emit(now.minimized ? 'minimize' : 'restore');
    if (before.maximized !== now.maximized) this.emit(now.maximized ? 'maximize' : 'unmaximize');
    if (moved) this.emit('move');
    if (resized) this.emit('resize');
    if (!before.focused && now.focused) this.emit('focus');
  }
}

/** Desktops move a window about while they restore it: only where it ends up counts. */
const SETTLING_MS = 200;

const SHOWN = ['visible', 'minimized', 'maximized', 'fullScreen'] as const;

/** What lies over a window's page. */
class ContentView {
  readonly children: WebContentsView[] = [];
  #window: BrowserWindow;

  constructor(window: BrowserWindow) {
    this.#window = window;
  }

  addChildView(view: WebContentsView): void {
    if (this.children.length === 0) this.#window.watchViewer(() => this.children.at(-1)?.webContents);
    this.children.push(view);
    view.putInto(this.#window);
  }
}

function firstBounds(options: Electron.BrowserWindowConstructorOptions): Electron.Rectangle {
  const { width = 800, height = 600, x, y, minWidth = 0, minHeight = 0 } = options;
  const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
  if (x !== undefined && y !== undefined) return { x, y, ...size };
  const { workArea } = screen.getPrimaryDisplay();
  return {
    x: Math.round(workArea.x + (workArea.width - size.width) / 2),
    y: Math.round(workArea.y + (workArea.height - size.height) / 2),
    ...size,
  };
}
