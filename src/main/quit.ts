import { setTimeout as pause } from 'node:timers/promises';
import { app } from '../shell/index.ts';
import { frame } from './frame.ts';
import { messageOf, tagged } from './log.ts';
import { send } from './windows/push.ts';

/** A page that hangs must not keep the program. */
const LAST_WORDS_MS = 500;

/** What each page still has to hand over. Asked once a quit. */
let lastWords: 'unasked' | 'asked' | 'heard' = 'unasked';
/** The trouble for which the person was held back, because words would have been lost. Whoever asks again means it. */
let warnedOf: object | null = null;

/** The person said goodbye: from now on closing a window closes it. */
export function quit(): void {
  frame.state.quitting = true;
  app.quit();
}

/** There is no window left that could say why it should not. */
export function quitAnyway(): void {
  lastWords = 'heard';
  frame.drafts?.allWritten();
  warnedOf = frame.drafts?.trouble ?? null;
  quit();
}

/**
 * The shell is about to quit. Safe to run again: a second pass finds nothing to write and nothing to close.
 * The draft comes first, because a quit destroys the page; the store comes last.
 */
export function leave(event: { preventDefault(): void }): void {
  if (awaitsLastWords() || keepsUnwrittenWords()) {
    frame.state.quitting = false;
    event.preventDefault();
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

/** Letters typed a moment ago, and settings whose box was not left yet, are known to the pages alone. */
function awaitsLastWords(): boolean {
  if (lastWords === 'asked') return true;
  const windows = [frame.mainWindow, ...frame.messageWindows].filter((window) => window && !window.isDestroyed());
  if (lastWords === 'heard' || frame.state.sessionEnding || windows.length === 0) return false;
  lastWords = 'asked';
  const answers = windows.map((window) => window?.webContents.executeJavaScript('lastWords()'));
  void Promise.race([Promise.allSettled(answers), pause(LAST_WORDS_MS)]).then(() => {
    lastWords = 'heard';
    quit();
  });
  return true;
}

/** For one and the same trouble only once: nobody is locked in. */
function keepsUnwrittenWords(): boolean {
  const { drafts, mainWindow } = frame;
  if (!drafts || drafts.allWritten() || drafts.trouble === warnedOf) return false;
  warnedOf = drafts.trouble;
  lastWords = 'unasked';
  if (mainWindow?.isMinimized()) mainWindow.restore();
  mainWindow?.show();
  send('vtr:draft-trouble', { saving: false, message: drafts.trouble?.message ?? '', holdsQuit: true });
  return true;
}
