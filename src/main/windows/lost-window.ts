import { explainFileFault } from '@veltrane/desktop-core';
import { dialog, onScreenLost } from '../../shell/index.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import { dataFolder } from '../places.ts';
import { quitAnyway } from '../quit.ts';
import { openMainWindowAgain } from './main-window.ts';

/** When it is ended again this soon, the system would go on doing so. */
const SOON_MS = 60_000;

/** The system may end what draws the windows, most often for want of memory. It is started once more. */
export function reopenLostWindow(): void {
  let last = Number.NEGATIVE_INFINITY;
  onScreenLost((why) => {
    if (frame.state.quitting) return;
    const now = performance.now();
    const isSoon = now - last < SOON_MS;
    last = now;
    tagged('window')('what draws the windows has ended:', why === null ? 'crashed or killed' : messageOf(why));
    if (why === null && !isSoon) {
      // Whoever had closed it to the notification area wants no window now.
      openMainWindowAgain({ startHidden: frame.mainWindow?.isVisible() === false });
      return;
    }
    dialog.showErrorBox('Mail has to close', reasonToClose(why));
    quitAnyway();
  });
}

function reasonToClose(why: unknown): string {
  if (why === null) {
    return 'The system ended Chromium, which draws the windows of Mail, twice within a minute. Most often the memory of this computer is full: close other programs, then start Mail again.';
  }
  return (
    explainFileFault(why, dataFolder())?.message ??
    `${messageOf(why)}\n\nClose other programs or restart this computer, then start Mail again.`
  );
}
