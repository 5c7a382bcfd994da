import type { BrowserWindow } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { closeToTray } from '../desktop/tray.ts';
import { frame } from '../frame.ts';
import { holdUntilLoaded } from './push.ts';
import { createWindow, type MainWindowOptions } from './window.ts';

/** A page that dies again this soon would go on doing so. */
const SOON_MS = 10_000;

/** Opens the main window and begins to load its page, without waiting for it. */
export function openMainWindow(options?: MainWindowOptions): BrowserWindow {
  const window = createWindow(options);
  frame.mainWindow = window;
  holdUntilLoaded(window);
  watchSessionEnd(window);
  reviveAfterCrash(window);
  void window.loadURL(pageUrl('index.html'));
  return window;
}

/** Brings the main window back from wherever it went. */
export function showWindow(): void {
  const window = frame.mainWindow;
  if (!window || window.isDestroyed()) {
    closeToTray(openMainWindow(), frame.tray, frame.state);
    return;
  }
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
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
