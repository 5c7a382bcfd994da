import type { CrashReporter, Store } from '@veltrane/desktop-core';
import type { ContextHint } from '../bridge/operations/context-hint.ts';
import type { BrowserWindow } from '../shell/index.ts';
import type { Service } from './services.ts';
import type { WaitingUpdate } from './updates/moments.ts';
import type { Push } from './windows/push.ts';

/**
 * What the main process holds for the whole run. Null until start-up has built it. Read each member at the moment of
 * use and keep no copy: checks of the running program replace single ones.
 */
export interface Frame {
  reporter: CrashReporter | null;
  store: Store | null;
  mailbox: Service<'mailbox'> | null;
  calendar: Service<'calendar'> | null;
  contacts: Service<'contacts'> | null;
  drafts: Service<'drafts'> | null;
  reminders: Service<'reminders'> | null;
  /** Stays null when it cannot be built: the calendar then has no subscriptions until the next start. */
  subscriptions: Service<'subscriptions'> | null;
  updater: Service<'updater'> | null;
  updateMoments: Service<'updateMoments'> | null;
  hello: Service<'hello'> | null;
  notifier: Service<'notifier'> | null;
  tray: Service<'tray'> | null;
  printPreviews: Service<'printPreviews'> | null;

  mainWindow: BrowserWindow | null;
  messageWindows: Set<BrowserWindow>;
  /** What waits for the main window's page to load; null once it has. */
  heldPushes: Push[] | null;
  lastContextHint: ContextHint;

  outboxTimer: NodeJS.Timeout | null;
  /** The fetch soon after the start. */
  firstFetch: NodeJS.Timeout | null;
  /** Null when mail is fetched only when asked. */
  syncTimer: NodeJS.Timeout | null;
  remindTimer: NodeJS.Timeout | null;
  /** Runs while something that changed has not been told yet. */
  lookTimer: NodeJS.Timeout | null;
  /** Until the next conversation that was put away comes back. */
  dueTimer: NodeJS.Timeout | null;

  state: {
    /** Only now does closing a window close it; before, it goes to the notification area. */
    quitting: boolean;
    /** The operating system is shutting down: an installer started now would be killed half-way. */
    sessionEnding: boolean;
  };

  /** The Connect that the person started in the browser and that a handback may answer once. */
  pendingAttach: { product: string; nonce: string; at: number } | null;

  /** An update is being fetched on request, or an installer is being started. */
  updating: boolean;
  /** An installer of this run waits for the program to end. */
  installerStarted: boolean;
  waitingAtStart: WaitingUpdate | null;
}

export const frame: Frame = {
  reporter: null,
  store: null,
  mailbox: null,
  calendar: null,
  contacts: null,
  drafts: null,
  reminders: null,
  subscriptions: null,
  updater: null,
  updateMoments: null,
  hello: null,
  notifier: null,
  tray: null,
  printPreviews: null,
  mainWindow: null,
  messageWindows: new Set(),
  heldPushes: null,
  lastContextHint: { kind: 'none' },
  outboxTimer: null,
  firstFetch: null,
  syncTimer: null,
  remindTimer: null,
  lookTimer: null,
  dueTimer: null,
  state: { quitting: false, sessionEnding: false },
  pendingAttach: null,
  updating: false,
  installerStarted: false,
  waitingAtStart: null,
};

type Optional = 'subscriptions' | 'mainWindow' | 'syncTimer' | 'waitingAtStart' | 'pendingAttach' | 'heldPushes';

/** A service, for code that can only run once start-up is done. */
export function built<Name extends Exclude<keyof Frame, Optional>>(name: Name): NonNullable<Frame[Name]> {
  const service = frame[name];
  if (service === null || service === undefined) throw new Error(`${name} was used before start-up had built it.`);
  return service;
}
