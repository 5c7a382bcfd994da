/*
 * Gathers the builders of the main process's services in one table. Most entries only hand their
 * options to a constructor, so each call makes a new instance and the caller has to keep it. The
 * mailbox takes more: its builder sets up both sign-ins and draws the secrets from the store it is
 * given. The types of the built services are derived from the same table, so a changed builder
 * changes them too.
 */
import { type Store, secureStorageBackend } from '@veltrane/desktop-core';
import { safeStorage } from '../shell/index.ts';
import { Calendar } from './calendar/index.ts';
import { Reminders, type RemindersOptions } from './calendar/reminders.ts';
import { Contacts } from './contacts/index.ts';
import { Notifier, type NotifierOptions } from './desktop/notifier.ts';
import { promoteOnce } from './desktop/promote.ts';
import { MailTray, type TrayActions } from './desktop/tray.ts';
import { Drafts, type DraftsOptions } from './drafts/index.ts';
import * as attach from './files/attach.ts';
import { Mailbox, type MailboxOptions } from './mailbox/index.ts';
import { useGoogleSignIn, useMicrosoftSignIn } from './mailbox/providers.ts';
import * as printFolders from './printpreview/folders.ts';
import { googleCanSignIn, gSignIn, msSignIn } from './sign-in/clients.ts';
import { Subscriptions, type SubscriptionsOptions } from './subscriptions/index.ts';
import { Updater, type UpdaterOptions } from './updates/check.ts';
import { Hello, type HelloOptions } from './updates/hello.ts';
import { UpdateMoments } from './updates/moments.ts';
import * as contextmenu from './windows/contextmenu.ts';
import { installMenu } from './windows/menu.ts';

/** Every service that start-up builds. `frame` and the operations take their types from here. */
export const services = {
  mailbox: buildMailbox,
  calendar: (options: StoreOptions): Calendar => new Calendar(options),
  contacts: (options: StoreOptions): Contacts => new Contacts(options),
  // The attachments module is put in here, which is why the caller's options leave it out.
  drafts: (options: Omit<DraftsOptions, 'attachments'>): Drafts => new Drafts({ ...options, attachments: attach }),
  reminders: (options: RemindersOptions): Reminders => new Reminders(options),
  subscriptions: (options: SubscriptionsOptions): Subscriptions => new Subscriptions(options),

  updater: (options: UpdaterOptions): Updater => new Updater(options),
  updateMoments: (): UpdateMoments => new UpdateMoments(),
  hello: (options: HelloOptions): Hello => new Hello(options),

  notifier: (options: NotifierOptions): Notifier => new Notifier(options),
  tray: (actions: TrayActions): MailTray => new MailTray(actions),
  promoteTrayIcon: promoteOnce,
  installMenu,
  installContextMenu: contextmenu.install,
  // Hands out the module itself, not an instance: every call returns the same object.
  printPreviews: () => printFolders,
};

/**
 * Service<'calendar'> is Calendar, for example; a name that is not in the table does not compile.
 */
export type Service<Name extends keyof typeof services> = ReturnType<(typeof services)[Name]>;

type Log = (...words: unknown[]) => void;

interface StoreOptions {
  store: Store;
  log: Log;
}

type MailboxParts = Omit<MailboxOptions, 'secrets' | 'microsoft' | 'google'>;

/**
 * Both providers are switched on or off before the Mailbox is constructed. The secrets come from
 * the very store that the options pass on to it, so the two belong together.
 */
function buildMailbox(options: MailboxParts): Mailbox {
  useMicrosoftSignIn(msSignIn.clientId !== '');
  useGoogleSignIn(googleCanSignIn());
  const secrets = options.store.secrets(secureStorageBackend(safeStorage));
  return new Mailbox({ ...options, secrets, microsoft: msSignIn, google: gSignIn });
}
