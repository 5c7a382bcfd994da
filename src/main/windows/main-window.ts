import type { BrowserWindow } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { openExternally } from '../desktop/open-externally.ts';
import { closeToTray } from '../desktop/tray.ts';
import { built, frame } from '../frame.ts';
import { tagged } from '../log.ts';
import { dataFolder } from '../places.ts';
import { services } from '../services.ts';
import { holdUntilLoaded, send } from './push.ts';
import { createWindow, type MainWindowOptions } from './window.ts';

/** A page that dies again this soon would go on doing so. */
const SOON_MS = 10_000;

/** Opens the main window and begins to load its page, without waiting for it. */
export function openMainWindow(options: Pick<MainWindowOptions, 'startHidden'> = {}): BrowserWindow {
  const window = createWindow({ ...options, stateDir: dataFolder() });
  frame.mainWindow = window;
  holdUntilLoaded(window);
  watchSessionEnd(window);
  services.installContextMenu(window, {
    hint: () => frame.lastContextHint,
    send: (action, hint) => send('vtr:context-action', { action, hint }),
    openExternal: openExternally,
  });
  keepWhatIsWritten(window);
  reviveAfterCrash(window);
  void window.loadURL(pageUrl('index.html'));
  return window;
}

/** As at the start, when the tray icon is there already. */
export function openMainWindowAgain(options?: Pick<MainWindowOptions, 'startHidden'>): void {
  closeToTray(openMainWindow(options), frame.tray, frame.state);
}

/** Brings the main window back from wherever it went. */
export function showWindow(): void {
  const window = frame.mainWindow;
  if (!window || window.isDestroyed()) {
    openMainWindowAgain();
    return;
  }
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** The draft being typed is on disk whenever the person turns away from the window, and when its page ends. */
function keepWhatIsWritten(window: BrowserWindow): void {
  const writeDraft = (): void => {
    built('drafts').flush();
  };
  window.on('blur', writeDraft);
  window.on('hide', writeDraft);
  window.on('minimize', writeDraft);
  const page = window.webContents;
  const pageGone = (): void => {
    built('drafts').pageGone(page.id);
  };
  // Loading again ends a page as well, and the composer in it.
  page.on('did-navigate', pageGone);
  page.on('render-process-gone', (_event, { reason }) => {
    pageGone();
    tagged('drafts')('the page went away holding a composer:', reason);
  });
}

/** The person would be left with an empty window, and no way to load its page again. */
function reviveAfterCrash(window: BrowserWindow): void {
  let last = Number.NEGATIVE_INFINITY;
  window.webContents.on('render-process-gone', () => {
    const now = performance.now();
    if (now - last < SOON_MS) return;
    last = now;
    // Everybody else has heard of it first.
    setImmediate(() => {
      if (window.isDestroyed()) return;
      holdUntilLoaded(window);
      window.webContents.reload();
    });
  });
}

/**
 * Windows asks first and then does it. Either way an installer started now would be killed half-way, and so is this
 * program: it hears of no quit, so what is being typed is written now.
 */
function watchSessionEnd(window: BrowserWindow): void {
  const ending = (): void => {
    frame.state.sessionEnding = true;
    frame.drafts?.flush();
  };
  window.on('query-session-end', ending);
  window.on('session-end', ending);
}
