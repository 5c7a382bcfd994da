import type { BrowserWindow } from '../../shell/index.ts';
import { quit as quitProgram } from '../quit.ts';
import type { MailTray } from '../services.ts';

/**
 * Closing the window hides it and mail goes on being fetched. Without an icon to come back through, it quits: nobody
 * could reach the program any more.
 */
export function closeToTray(
  window: BrowserWindow,
  tray: MailTray | null,
  state: { quitting: boolean },
  quit = quitProgram,
): void {
  window.on('close', (event) => {
    if (state.quitting) return;
    if (!tray?.hasIcon()) {
      quit();
      // It was held back.
      if (!state.quitting) event.preventDefault();
      return;
    }
    event.preventDefault();
    window.hide();
    tray.explainOnce();
  });
}
