import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { findRemains, missWhenGone, type OutboxInvite, readZoneAnew, Store } from '@veltrane/desktop-core';
import type { PreferenceName } from '../bridge/operations/preferences.ts';
import { app, type BrowserWindow, Notification } from '../shell/index.ts';
import { servePages } from '../shell/pages.ts';
import { lookAgain } from './background/look-again.ts';
import { outboxTick } from './background/outbox-tick.ts';
import { poll, restartPoll } from './background/poll.ts';
import { ACCOUNT_SERVICE } from './config.ts';
import { actOnArguments, claimAttachScheme, claimMailto } from './desktop/intents.ts';
import type { MeetingNotice } from './desktop/notifier.ts';
import { notifySettings, quietWindow, reminderLead } from './desktop/notify-settings.ts';
import { intentFromArgv, setJumpList, syncOnWake } from './desktop/os.ts';
import { closeToTray } from './desktop/tray.ts';
import { initCrashReporter, watchFaults } from './faults.ts';
import { sweep as sweepAttachmentPreviews } from './files/preview.ts';
import { frame } from './frame.ts';
import { registerIpc } from './ipc/index.ts';
import { messageOf, tagged } from './log.ts';
import { writePreference } from './mailbox/unsealed.ts';
import { dataFolder, PAGES, storePath } from './places.ts';
import { quit } from './quit.ts';
import { services } from './services.ts';
import { reopenLostWindow } from './windows/lost-window.ts';
import { openMainWindow, showWindow } from './windows/main-window.ts';
import { broadcast, send } from './windows/push.ts';
import { CSP, hardenApp } from './windows/window.ts';

const FIRST_OUTBOX_TICK_MS = 4000;
const OUTBOX_TICK_MS = 20_000;
const FIRST_FETCH_MS = 8000;
const ATTACHMENT_CHECK_MS = 15_000;
const REMINDER_MS = 30_000;
/** The page can say first what is about to happen. */
const WAITING_UPDATE_MS = 3000;
/** At login the notification area can take its time. */
const AREA_MS = 30_000;
/** Windows remembers an icon only once it has been drawn. */
const TRAY_PROMOTION_MS = 5000;

/**
 * Starts the program once the shell is ready. The order matters: each step uses what stands above it. It runs to its
 * end without waiting, and nothing in it touches the network; whatever throws here ends the start.
 */
export function boot(): void {
  hardenApp();
  servePages(PAGES, CSP);
  initCrashReporter();
  watchFaults();
  reopenLostWindow();
  sweepAttachmentPreviews();

  frame.store = openStore();
  startMail(frame.store);
  startReminders(frame.store);
  startUpdates();
  startHello();
  startKeepers(frame.store);
  startSubscriptions(frame.store);
  registerIpc();

  const startHidden = intentFromArgv(process.argv) === 'hidden';
  const window = openMainWindow({ startHidden });
  putInUpdateSoon(window);
  startNotifier();
  services.installMenu({
    ...menuActions,
    settings() {
      showWindow();
      send('vtr:menu-settings', null);
    },
    command(name) {
      showWindow();
      send('vtr:menu-command', name);
    },
  });
  claimMailto();
  claimAttachScheme();
  actOnArguments(process.argv, { firstRun: true });

  setJumpList();
  const onWake = () => {
    // The other end has long forgotten it.
    frame.mailbox?.deeds.hangUp();
    poll();
  };
  syncOnWake(onWake, { log: tagged('power') });
  startTray(window, startHidden);
}

/** A store that was lost is never replaced in silence. */
function openStore(): Store {
  const path = storePath();
  const remains = findRemains(path);
  const store = new Store(path, { accountServices: [ACCOUNT_SERVICE] });
  if (remains) {
    tagged('store')('the file was empty or gone; what was left of it:', remains.kept ?? 'nothing');
    writePreference(store, 'store_note', lostStoreNote(path, remains.kept));
  }
  missWhenGone(path);
  return store;
}

function lostStoreNote(path: string, kept: string | null): string {
  const rest = kept && ` What was left of the old one, perhaps your newest drafts, is beside it: “${basename(kept)}”.`;
  return `Your mail file was gone, so Mail began a new one. Add your mailboxes again to fetch your mail. If you have a backup, close Mail and put it back as ${path}.${rest ?? ''}`;
}

const menuActions = {
  compose() {
    showWindow();
    send('vtr:menu-compose', null);
  },
  sync() {
    poll();
    showWindow();
  },
  quit,
};

const preference = (name: PreferenceName): string | null => frame.mailbox?.pref(name) ?? null;

function startMail(store: Store): void {
  const mailbox = services.mailbox({
    store,
    log: tagged('sync'),
    onAbandoned: (invite) => invite && frame.calendar?.forgetInvited(Number(invite.eventId), invite.undo ?? {}),
    onResent: (invite) => invite && frame.calendar?.reassertInvited(Number(invite.eventId), reasserted(invite)),
    onSent: lookAgain,
    onMail: lookAgain,
    onFolderLost: (folder) => send('vtr:folder-lost', folder),
  });
  frame.mailbox = mailbox;
  setTimeout(outboxTick, FIRST_OUTBOX_TICK_MS);
  frame.outboxTimer = setInterval(outboxTick, OUTBOX_TICK_MS);
  frame.firstFetch = setTimeout(poll, FIRST_FETCH_MS);
  restartPoll();
  lookAgain();
  setTimeout(() => mailbox.checkAttachmentsSoon(), ATTACHMENT_CHECK_MS).unref();
}

const reasserted = ({ sequence, when, rescheduled, undo }: OutboxInvite) => ({
  sequence,
  when,
  rescheduled,
  answers: undo?.answers ?? [],
});

function startReminders(store: Store): void {
  const log = tagged('reminders');
  /** A notification takes the place of the last one, so meetings that are due together share one. */
  const due: MeetingNotice[] = [];
  const reminders = services.reminders({
    store,
    log,
    leadMinutes: () => reminderLead(preference),
    announce: (meeting) => due.push(meeting),
  });
  frame.reminders = reminders;
  frame.remindTimer = setInterval(() => {
    try {
      readZoneAnew();
      reminders.tick();
      const [first, ...others] = due.splice(0);
      if (first) frame.notifier?.meeting(first, ...others);
    } catch (failure) {
      log(messageOf(failure));
    }
  }, REMINDER_MS);
  frame.remindTimer.unref();
}

function startUpdates(): void {
  const moments = services.updateMoments();
  const updater = services.updater({
    currentVersion: app.getVersion(),
    log: tagged('updater'),
    onFound(version) {
      send('vtr:update-ready', version);
      moments.fetchQuietly();
    },
  });
  frame.updater = updater;
  frame.updateMoments = moments;
  updater.start();
  // Before the sweep, which spares only the folder of the update that is about to go in.
  frame.waitingAtStart = moments.waitingAtStart();
  updater.sweep({ keep: frame.waitingAtStart?.folder ?? null });
  frame.printPreviews = services.printPreviews();
  frame.printPreviews.sweep();
}

function startHello(): void {
  frame.hello = services.hello({
    dir: dataFolder(),
    version: app.getVersion(),
    isOff() {
      try {
        return preference('hello_off') === 'on';
      } catch {
        return false;
      }
    },
    log: tagged('hello'),
  });
  frame.hello.start();
}

function startKeepers(store: Store): void {
  frame.calendar = services.calendar({ store, log: tagged('calendar') });
  frame.contacts = services.contacts({ store, log: tagged('contacts') });
  frame.drafts = services.drafts({
    store,
    sessionId: randomUUID(),
    log: tagged('drafts'),
    notify: (trouble) => broadcast('vtr:draft-trouble', trouble),
  });
}

/** The one service without which the program still starts. */
function startSubscriptions(store: Store): void {
  const log = tagged('feeds');
  try {
    const subscriptions = services.subscriptions({
      store,
      log,
      onChanged: (change) => send('vtr:calendar-changed', change),
    });
    subscriptions.start();
    frame.subscriptions = subscriptions;
  } catch (failure) {
    log('could not start calendar subscriptions:', messageOf(failure));
  }
}

function putInUpdateSoon(window: BrowserWindow): void {
  if (!frame.waitingAtStart) return;
  window.webContents.once('did-finish-load', () =>
    setTimeout(() => frame.updateMoments?.putInWaiting(), WAITING_UPDATE_MS).unref(),
  );
}

function startNotifier(): void {
  frame.notifier = services.notifier({
    quietHours: () => quietWindow(preference),
    settings: () => notifySettings(preference),
    onClick(accountId) {
      showWindow();
      send('vtr:show-court', { accountId });
    },
    onMeetingClick(meeting) {
      showWindow();
      send('vtr:show-meeting', meeting);
    },
    log: tagged('notify'),
  });
  if (!Notification.isSupported()) tagged('notify')('this desktop has no notifications just now');
}

function startTray(window: BrowserWindow, startHidden: boolean): void {
  const tray = services.tray({ show: showWindow, ...menuActions });
  frame.tray = tray;
  closeToTray(window, tray, frame.state);
  const log = tagged('tray');
  if (!tray.hasIcon()) {
    log('this desktop shows no icons just now: closing the window ends the program');
    const isReachable = () => tray.hasIcon() || frame.mainWindow?.isVisible();
    if (startHidden) setTimeout(() => isReachable() || showWindow(), AREA_MS).unref();
  }
  if (process.platform !== 'win32' || !tray.hasIcon()) return;
  setTimeout(() => {
    services
      .promoteTrayIcon(process.execPath)
      .then(log)
      .catch((failure) => log(messageOf(failure)));
  }, TRAY_PROMOTION_MS).unref();
}
