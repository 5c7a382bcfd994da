import { app } from '../shell/index.ts';
import { registerPages } from '../shell/pages.ts';
import { emptySessionFolder } from '../shell/session-folder.ts';
import { boot } from './boot.ts';
import { actOnArguments, openUrl } from './desktop/intents.ts';
import { bootFailed } from './faults.ts';
import { frame } from './frame.ts';
import { leave, quit } from './quit.ts';
import { runCheck } from './run-check.ts';
import { checkAsked } from './switches.ts';
import { showWindow } from './windows/main-window.ts';

/** Picks the one thing this process is for. Nothing may wait before it returns: the shell may become ready meanwhile. */
export function launch(): void {
  // Ties the taskbar button and notifications to the program; the installer gives its shortcut the same id.
  app.setAppUserModelId?.('com.veltrane.email');
  registerPages();

  const check = checkAsked();
  if (check) {
    runCheck(check);
    return;
  }
  emptySessionFolder();

  app.on('second-instance', (_event, argv) => {
    showWindow();
    actOnArguments(argv);
  });
  app.on('open-url', (event, url) => {
    event.preventDefault();
    openUrl(url);
  });
  app.on('before-quit', leave);
  // The program goes on in the notification area. Without an icon there, nobody could reach it any more.
  app.on('window-all-closed', () => {
    if (!frame.tray?.hasIcon()) quit();
  });
  app.whenReady().then(boot).catch(bootFailed);
}
