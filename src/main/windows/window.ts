import { app, BrowserWindow, session, type WebContents } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { windowIcon } from '../assets.ts';
import { openExternally } from '../desktop/open-externally.ts';
import { messageOf, tagged } from '../log.ts';
import { PRODUCT } from '../name.ts';
import { BRIDGE } from '../places.ts';
import { BEHIND } from '../switches.ts';
import { behindTheScreen } from './behind-the-screen.ts';
import * as winstate from './winstate.ts';
import { fitted, workAreas } from './work-area.ts';

/**
 * Pages show what strangers write. They load the program's own files and nothing else, run no script written in a page,
 * and never touch the network. The page carries the same policy in its own head; the stricter one wins.
 */
export const CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self' data:",
  "font-src 'self'",
  "connect-src 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "base-uri 'none'",
].join('; ');

/** The page's own ground, painted before the page: no white flash while it loads. */
export const GROUND = '#f6f8fa';

/** Holds for every page, whatever it shows. */
export const SHUT_IN = {
  contextIsolation: true,
  sandbox: true,
  nodeIntegration: false,
  nodeIntegrationInWorker: false,
  nodeIntegrationInSubFrames: false,
  webSecurity: true,
  allowRunningInsecureContent: false,
  webviewTag: false,
  // The engine knows no policy for this one, as it does for other devices.
  disableBlinkFeatures: 'WebBluetooth',
} as const;

const look = () => ({
  show: false,
  backgroundColor: GROUND,
  icon: windowIcon(),
  webPreferences: { ...SHUT_IN, preload: BRIDGE, spellcheck: true },
});

/** Called once, before any window exists: every page of this process is shut in, whoever makes it. */
export function hardenApp(): void {
  app.on('web-contents-created', (_event, contents) => {
    contents.on('will-navigate', (event) => {
      event.preventDefault();
      openExternally(event.url);
    });
    contents.setWindowOpenHandler(({ url }) => {
      openExternally(url);
      return { action: 'deny' };
    });
    contents.on('will-attach-webview', (event) => event.preventDefault());
  });

  const pages = session.defaultSession;
  pages.webRequest.onHeadersReceived(({ responseHeaders = {} }, answer) => {
    const others = Object.entries(responseHeaders).filter(([name]) => name.toLowerCase() !== 'content-security-policy');
    answer({ responseHeaders: { ...Object.fromEntries(others), 'Content-Security-Policy': [CSP] } });
  });
  refusePermissions(pages);
}

/** No page may use the camera, the microphone, the person's place or anything else that is asked for. */
export function refusePermissions(pages: WebContents['session']): void {
  pages.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  pages.setPermissionCheckHandler(() => false);
}

export interface MainWindowOptions {
  /** Where its place is remembered. Without a folder nothing is read or remembered. */
  stateDir?: string | null;
  /** A start at login: not even a flash of a window. */
  startHidden?: boolean;
}

/** The main window, still hidden and empty: it shows itself when its page can be seen. */
export function createWindow({ stateDir = null, startHidden = false }: MainWindowOptions = {}): BrowserWindow {
  const { maximized, ...place } = winstate.opening(stateDir ? winstate.load(stateDir) : null, workAreas());
  const window = new BrowserWindow({
    ...look(),
    ...place,
    minWidth: winstate.MIN_WIDTH,
    minHeight: winstate.MIN_HEIGHT,
    title: PRODUCT,
  });
  window.once('ready-to-show', () => {
    if (startHidden) return;
    if (BEHIND) behindTheScreen(window, { maximised: maximized });
    else if (maximized) window.maximize();
    else window.show();
  });
  const track = (): void => {
    if (stateDir) winstate.track(window, stateDir);
  };
  if (!startHidden) track();
  else {
    // Until somebody opens it, there is no place of its own to remember.
    window.once('show', () => {
      if (maximized) window.maximize();
      track();
    });
  }
  printFaults(window.webContents, 'renderer');
  window.webContents.on('render-process-gone', (_event, { reason }) =>
    console.error(`[renderer] process gone: ${reason}`),
  );
  return window;
}

export interface MessageWindowOptions {
  accountId: number;
  threadId: string;
  title?: string;
  /** Drawn for printing and never shown. */
  hidden?: boolean;
  /** Just the newest message of the conversation. */
  only?: 'latest' | null;
}

/** One conversation in a window of its own: the mail page, told by its address to show nothing else. */
export function createMessageWindow({
  accountId,
  threadId,
  title = 'Message',
  hidden = false,
  only = null,
}: MessageWindowOptions): BrowserWindow {
  const { webPreferences, ...frame } = look();
  const window = new BrowserWindow({
    ...frame,
    ...{ ...fitted({ width: 860, height: 760 }), minWidth: 480, minHeight: 400, title },
    // A page that nobody sees would otherwise be slowed down, and must draw all the same.
    webPreferences: { ...webPreferences, backgroundThrottling: !hidden },
  });
  window.removeMenu();
  window.once('ready-to-show', () => {
    if (hidden) return;
    if (BEHIND) behindTheScreen(window);
    else window.show();
  });
  printFaults(window.webContents, 'message-window');
  const printing = { ...(hidden ? { paper: '1' } : {}), ...(only === 'latest' ? { only } : {}) };
  const query = { thread: threadId, account: String(accountId), ...printing };
  // Closed before it had loaded, it has met no fault.
  window.loadURL(pageUrl('index.html', query)).catch((failure) => tagged('message-window')(messageOf(failure)));
  return window;
}

/** A page that failed looks like one that is still loading, so its faults are printed. */
function printFaults(contents: WebContents, tag: string): void {
  contents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    if (level === 'warning' || level === 'error') console.error(`[${tag}] ${message} (${sourceId}:${lineNumber})`);
  });
}
