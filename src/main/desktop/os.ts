import { badgeLabel, badgePng } from '@veltrane/desktop-core';
import { app, type BrowserWindow, nativeImage, powerMonitor } from '../../shell/index.ts';
import { messageOf } from '../log.ts';

// Conveniences of the operating system. Where one is missing or refused the answer is false and mail goes on arriving.

export type LaunchIntent = 'compose' | 'sync' | 'hidden' | null;

export function intentFromArgv(argv: readonly string[]): LaunchIntent {
  if (argv.includes('--compose')) return 'compose';
  if (argv.includes('--get-mail')) return 'sync';
  if (argv.includes('--hidden')) return 'hidden';
  return null;
}

/** The taskbar button shows how many conversations wait on the person. */
export function setBadge(window: BrowserWindow | null, count: number): boolean {
  if (!window || window.isDestroyed()) return false;
  try {
    const png = badgePng(count);
    if (png) window.setOverlayIcon(nativeImage.createFromBuffer(png), badgeLabel(count));
    else window.setOverlayIcon(null, '');
    return true;
  } catch {
    return false;
  }
}

export function setJumpList(): boolean {
  if (process.platform !== 'win32') return false;
  const task = { program: process.execPath, iconPath: process.execPath, iconIndex: 0 };
  try {
    return app.setUserTasks([
      { ...task, title: 'Write a message', description: 'Start a new message', arguments: '--compose' },
      { ...task, title: 'Get mail now', description: 'Fetch new mail', arguments: '--get-mail' },
    ]);
  } catch {
    return false;
  }
}

const HIDDEN = ['--hidden'];

/** The window stays away at login: the program is there by its icon. */
export function setLaunchAtLogin(enabled: boolean): boolean {
  try {
    app.setLoginItemSettings({ openAtLogin: enabled, args: enabled ? HIDDEN : [] });
    return true;
  } catch {
    return false;
  }
}

/** Asked each time: the person or a rule of their company may have changed it elsewhere. */
export function launchesAtLogin(): boolean {
  try {
    // Windows finds only an entry with these very arguments.
    return app.getLoginItemSettings({ args: HIDDEN }).openAtLogin;
  } catch {
    return false;
  }
}

/** A machine that wakes is often unlocked a moment later: both together fetch once. */
const WAKE_GATE_MS = 30_000;

/** The timed fetch stands still while the machine sleeps and may be minutes away when it wakes. */
export function syncOnWake(fetch: () => void, { log }: { log: (line: string) => void }): boolean {
  let last = 0;
  const woken = (name: string) => (): void => {
    // The clock may have been set back since; the one that nobody sets stands still while the machine sleeps.
    if (Math.abs(Date.now() - last) < WAKE_GATE_MS) return;
    last = Date.now();
    log(`fetching after ${name}`);
    try {
      fetch();
    } catch (failure) {
      log(messageOf(failure));
    }
  };
  try {
    powerMonitor.on('resume', woken('resume'));
    powerMonitor.on('unlock-screen', woken('unlock'));
    return true;
  } catch {
    return false;
  }
}
