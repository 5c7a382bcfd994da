import type { BrowserWindow } from '../shell/index.ts';
import { pageUrl } from '../shell/pages.ts';
import { frame } from './frame.ts';
import { holdUntilLoaded } from './push.ts';
import { closeToTray } from './tray.ts';
import { createWindow, type MainWindowOptions } from './window.ts';

/** Opens the main window and begins to load its page, without waiting for it. */
export function openMainWindow(options?: MainWindowOptions): BrowserWindow {
  const window = createWindow(options);
  frame.mainWindow = window;
  holdUntilLoaded(window);
  watchSessionEnd(window);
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

/** Windows asks first and then does it. Either way an installer started now would be killed half-way. */
function watchSessionEnd(window: BrowserWindow): void {
  const ending = (): void => {
    frame.state.sessionEnding = true;
  };
  window.on('query-session-end', ending);
  window.on('session-end', ending);
}
