import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app, BrowserWindow, Notification, screen, shell, Tray, testing } from '../../shell/index.ts';
import { tagged } from '../log.ts';
import { behindTheScreen } from '../windows/behind-the-screen.ts';

const log = tagged('behind');

/**
 * Prepares this process to run the real program on a computer that somebody may be using: with a profile of its own,
 * drawn where nobody sees it, and with nothing that leaves for the desktop. Called before the shell is ready.
 */
export function runBehindTheScreen(prefix: string): void {
  testing?.begin();
  // The sample meetings are kept in this zone, and the week's grid moves only those of its own.
  process.env.TZ = 'Europe/London';
  app.setPath('userData', mkdtempSync(join(tmpdir(), prefix)));
  // Windows stops drawing a window that others cover, and a picture of it would never come.
  app.commandLine.appendSwitch('disable-features', 'CalculateNativeWinOcclusion');

  BrowserWindow.prototype.show = function () {
    behindTheScreen(this);
  };
  BrowserWindow.prototype.focus = () => {};
  Notification.prototype.show = function () {
    log('a notification, not shown:', this.title);
  };
  Tray.prototype.displayBalloon = ({ title = '' }) => {
    log('a tray balloon, not shown:', title);
  };
  shell.openExternal = async (address) => {
    log('not opened outside the app:', address);
  };
}

export function isOnDisplay(window: BrowserWindow): boolean {
  const own = window.getBounds();
  return screen
    .getAllDisplays()
    .some(
      ({ bounds: d }) =>
        own.x < d.x + d.width && d.x < own.x + own.width && own.y < d.y + d.height && d.y < own.y + own.height,
    );
}
