import { createRequire } from 'node:module';
import type * as Electron from 'electron';
import * as standIn from './chromium/index.ts';

/**
 * The one door to the desktop. Under Electron it hands on Electron's own objects, elsewhere a stand-in that drives an
 * installed Chromium. Callers see Electron's types either way; a call that the stand-in lacks is added there first.
 *
 * Call through the object at the moment of use (`shell.openExternal(url)`): check runs replace single members.
 */
type Names =
  | 'app'
  | 'BrowserWindow'
  | 'WebContentsView'
  | 'session'
  | 'protocol'
  | 'ipcMain'
  | 'dialog'
  | 'Menu'
  | 'Tray'
  | 'Notification'
  | 'nativeImage'
  | 'nativeTheme'
  | 'screen'
  | 'powerMonitor'
  | 'safeStorage'
  | 'shell'
  | 'clipboard';
type Shell = Pick<typeof import('electron'), Names>;

const real = Boolean(process.versions.electron);
const found = (real ? createRequire(import.meta.url)('electron') : standIn) as unknown as Shell;

export const {
  app,
  BrowserWindow,
  WebContentsView,
  session,
  protocol,
  ipcMain,
  dialog,
  Menu,
  Tray,
  Notification,
  nativeImage,
  nativeTheme,
  screen,
  powerMonitor,
  safeStorage,
  shell,
  clipboard,
} = found;

export type BrowserWindow = Electron.BrowserWindow;
export type WebContents = Electron.WebContents;
export type WebContentsView = Electron.WebContentsView;
export type Rectangle = Electron.Rectangle;
export type Display = Electron.Display;
export type MenuItemConstructorOptions = Electron.MenuItemConstructorOptions;
export type IpcMainInvokeEvent = Electron.IpcMainInvokeEvent;
export type Tray = Electron.Tray;
export type Notification = Electron.Notification;

/** What checks may steer and look at. Undefined under Electron. */
export const testing = real ? undefined : standIn.testing;

/** See the stand-in. Electron draws its windows itself, and ends with them. */
export const onScreenLost: typeof standIn.onScreenLost = real ? () => {} : standIn.onScreenLost;

/** Starts what draws the windows, so that the first one opens sooner. Electron has done so by itself. */
export const startScreen: typeof standIn.startScreen = real ? () => {} : standIn.startScreen;

/** Whether the desktop shows this icon now. Electron does not tell: there it counts as shown. */
export const isTrayShown = (tray: Electron.Tray): boolean => !('isShown' in tray) || tray.isShown === true;

/** The settings that a page really runs under; undefined where the shell does not tell. */
export function lastWebPreferences(contents: WebContents): Electron.WebPreferences | undefined {
  if ('preferences' in contents) return contents.preferences as Electron.WebPreferences;
  // Electron has this call and leaves it out of its types.
  if ('getLastWebPreferences' in contents && typeof contents.getLastWebPreferences === 'function') {
    return contents.getLastWebPreferences() ?? undefined;
  }
  return undefined;
}
