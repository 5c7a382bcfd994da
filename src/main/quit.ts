import { app } from '../shell/index.ts';
import { frame } from './frame.ts';
import { messageOf, tagged } from './log.ts';

/** The person was held back once, because words would have been lost. */
let isWarned = false;

/** The person said goodbye: from now on closing a window closes it. */
export function quit(): void {
  frame.state.quitting = true;
  app.quit();
}

/** There is no window left that could say why it should not. */
export function quitAnyway(): void {
  isWarned = true;
  quit();
}

/**
 * The shell is about to quit. Safe to run again: a second pass finds nothing to write and nothing to close.
 * The draft comes first, because a quit destroys the page without asking it for anything; the store comes last.
 */
export function leave(event: { preventDefault(): void }): void {
  if (!isWarned && frame.drafts?.allWritten() === false) {
    // The composer says why. Whoever asks again means it.
    isWarned = true;
    frame.state.quitting = false;
    event.preventDefault();
    frame.mainWindow?.show();
    return;
  }
  if (frame.updateMoments?.holdsQuit(event)) return;
  frame.state.quitting = true;
  try {
    frame.drafts?.shutdown();
  } catch (failure) {
    tagged('drafts')(messageOf(failure));
  }
  frame.notifier?.clear();
  frame.tray?.destroy();
  frame.updater?.stop();
  // A running installer lies in one of those folders; the next start removes it.
  if (!frame.installerStarted) frame.updater?.sweep({ keep: null });
  frame.printPreviews?.discardOpen();
  frame.hello?.stop();
  frame.subscriptions?.stop();
  frame.mailbox?.deeds.hangUp();
  const timers = [
    frame.outboxTimer,
    frame.firstFetch,
    frame.syncTimer,
    frame.remindTimer,
    frame.lookTimer,
    frame.dueTimer,
  ];
  for (const timer of timers) if (timer) clearInterval(timer);
  frame.store?.close();
}
