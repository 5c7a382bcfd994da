import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { BrowserWindow, type WebContentsView } from '../../shell/index.ts';
import { DRAWING_MS } from '../printpreview/conversation.ts';
import { send } from '../windows/push.ts';
import { inPage, untilInPage } from './page.ts';
import { arriving, type CheckTools } from './tools.ts';

/** Clearly longer than the program allows itself: what it gives up is then its own answer. */
const DRAWN_IN_MS = 2 * DRAWING_MS;

/** Prints the conversation of a row by the item of its right-click menu. Null: no window has come. */
export async function openPrintWindow(t: CheckTools, subject: string): Promise<PrintWindow | null> {
  const index = await t.page(({ items }, words) => items.findIndex((row) => row.subject === words), subject);
  const hint = { kind: 'message', index } as const;
  await t.page((_page, pointed) => vtr.contextHint({ ...pointed, rich: false }), hint);
  send('vtr:context-action', { action: 'msg:print', hint });
  const found = (): BrowserWindow | undefined =>
    BrowserWindow.getAllWindows().find((each) => each.getTitle() === `Print — ${subject}` && each.isVisible());
  await t.soon(() => found() !== undefined, DRAWN_IN_MS);
  const window = found();
  if (!window) return null;
  const opened = new PrintWindow(window);
  await t.soon(() => opened.file !== '' && !opened.view.webContents.isLoading(), DRAWN_IN_MS);
  return opened;
}

/** What the bar's script keeps on its global object. */
interface Bar {
  offerPrinters(): Promise<void>;
}

/** The bar above, the pages below. */
export class PrintWindow {
  readonly window: BrowserWindow;
  readonly view: WebContentsView;
  /** What reached a printer, were nothing to hold it back. */
  readonly printed: unknown[] = [];

  constructor(window: BrowserWindow) {
    this.window = window;
    this.view = window.contentView.children[0] as WebContentsView;
    this.view.webContents.print = (options, done) => {
      this.printed.push(options);
      done?.(false, 'cancelled');
    };
  }

  /** The one on show, or nothing. */
  get file(): string {
    const url = this.view.webContents.getURL();
    return url.includes('.pdf') ? fileURLToPath(url) : '';
  }

  /** Runs a function in the bar. */
  bar<Answer, Given extends unknown[]>(
    work: (page: Bar, ...given: Given) => Answer,
    ...given: Given
  ): Promise<Awaited<Answer>> {
    return this.window.webContents.executeJavaScript(inPage(work, ...given), true);
  }

  until(holds: () => unknown): Promise<boolean> {
    return this.window.webContents.executeJavaScript(untilInPage(holds), true);
  }

  press(selector: string): Promise<void> {
    return this.bar((_page, wanted) => document.querySelector<HTMLElement>(wanted)?.click(), selector);
  }

  /** The viewer lays its pages out after it has told of its load, and then fits them in. */
  async isDrawn(): Promise<boolean> {
    const { width, height } = this.view.getBounds();
    const end = Date.now() + DRAWN_IN_MS;
    let before: Buffer = Buffer.alloc(0);
    while (Date.now() < end) {
      const picture = (await this.view.webContents.capturePage()).toPNG();
      // An empty ground takes next to no bytes.
      if (picture.length > (width * height) / 100 && picture.equals(before)) return true;
      before = picture;
      await pause(100);
    }
    return false;
  }

  /** What the bar says, once it does. */
  async said(): Promise<string> {
    return arriving(() => this.bar(() => document.querySelector('#pp-said')?.textContent ?? ''));
  }

  /** Leaves by the key, and answers whether the window has gone. */
  async leave(t: CheckTools): Promise<boolean> {
    await this.bar(() => {
      document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    });
    return t.soon(() => this.window.isDestroyed());
  }
}
