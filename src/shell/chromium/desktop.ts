import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { openBus, withPatience } from './bus.ts';
import { findBrowser } from './engine.ts';
import { beforeReady, onNewPage } from './hooks.ts';
import type { EnginePage } from './page.ts';
import { isHeadless, record, testing } from './testing.ts';

export { clipboard } from './clipboard.ts';

/** A refusal comes at once. */
const REFUSAL_TIME_MS = 2000;

export const shell = {
  /** Hands an address to the person's own programs. */
  async openExternal(url) {
    if (isHeadless()) return record({ kind: 'openExternal', url });
    // Never through a shell, and an address cannot be taken for an option.
    const opener = spawn('xdg-open', [new URL(url).href], { detached: true, stdio: 'ignore' });
    opener.unref();
    await new Promise<void>((resolve, reject) => {
      opener.on('error', reject);
      opener.on('exit', (code) =>
        code === 0 ? resolve() : reject(new Error(`No program opens ${new URL(url).protocol} addresses.`)),
      );
      // On some desktops it lives as long as the browser it started.
      setTimeout(resolve, REFUSAL_TIME_MS).unref();
    });
  },
} satisfies Pick<Electron.Shell, 'openExternal'>;

type Theme = Electron.NativeTheme['themeSource'];
let theme: Theme = 'system';
const pages = new Set<EnginePage>();

export const nativeTheme = {
  get themeSource(): Theme {
    return theme;
  },
  set themeSource(wanted: Theme) {
    theme = wanted;
    for (const page of pages) showTheme(page);
  },
} satisfies Pick<Electron.NativeTheme, 'themeSource'>;

onNewPage.push((page) => {
  pages.add(page);
  page.on('closed', () => pages.delete(page));
  showTheme(page);
});

function showTheme(page: EnginePage): void {
  // An empty value lifts the override: the engine then follows the desktop. Check runs must not depend on one.
  const value = theme !== 'system' ? theme : isHeadless() ? 'light' : '';
  page.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
}

type Display = (typeof testing.displays)[number];
let displays: Display[] = [];

beforeReady.push(readDisplays);

async function readDisplays(): Promise<void> {
  if (isHeadless()) return;
  const browser = await findBrowser();
  const { screenInfos } = await browser.send('Emulation.getScreenInfos');
  const inOrder = screenInfos.toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary));
  displays = inOrder.map(({ left, top, width, height, availLeft, availTop, availWidth, availHeight }) => ({
    bounds: { x: left, y: top, width, height },
    workArea: { x: availLeft, y: availTop, width: availWidth, height: availHeight },
  }));
}

/** The person's displays, the primary one first. */
export const screen = {
  getAllDisplays(): Display[] {
    if (isHeadless()) return testing.displays;
    // One may have been plugged in: the next to ask gets the new answer.
    readDisplays().catch(console.error);
    return displays;
  },
  getPrimaryDisplay(): Display {
    const [primary] = screen.getAllDisplays();
    if (!primary) throw new Error('There is no display.');
    return primary;
  },
};

/** Raises "resume" when the computer has woken and "unlock-screen" when the person is back. */
export const powerMonitor = new EventEmitter();

beforeReady.push(() => withPatience(watchPower()));

async function watchPower(): Promise<void> {
  const system = await openBus('system');
  await system?.hear('org.freedesktop.login1.Manager', 'PrepareForSleep', (begins) => {
    if (begins === false) powerMonitor.emit('resume');
  });
  const session = await openBus('session');
  for (const saver of ['org.freedesktop.ScreenSaver', 'org.gnome.ScreenSaver']) {
    await session?.hear(saver, 'ActiveChanged', (active) => {
      if (active === false) powerMonitor.emit('unlock-screen');
    });
  }
}

/** A picture as the bytes it came in. */
export class Picture {
  readonly #png: Buffer;

  constructor(png: Buffer) {
    this.#png = png;
  }

  toPNG(): Buffer {
    return this.#png;
  }
  isEmpty(): boolean {
    return this.#png.length === 0;
  }
}

export const nativeImage = { createFromBuffer: (png: Buffer) => new Picture(png) };
