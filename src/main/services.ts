import type { Store } from '@veltrane/desktop-core';
import { buildMailbox } from './build-mailbox.ts';
import { Calendar } from './calendar/index.ts';
import { Reminders, type RemindersOptions } from './calendar/reminders.ts';
import { Contacts } from './contacts/index.ts';
import { Notifier, type NotifierOptions } from './desktop/notifier.ts';
import { promoteOnce } from './desktop/promote.ts';
import { MailTray, type TrayActions } from './desktop/tray.ts';
import { Drafts, type DraftsOptions } from './drafts/index.ts';
import * as attach from './files/attach.ts';
import * as printFolders from './printpreview/folders.ts';
import { Subscriptions, type SubscriptionsOptions } from './subscriptions/index.ts';
import { Updater, type UpdaterOptions } from './updates/check.ts';
import { Hello, type HelloOptions } from './updates/hello.ts';
import { UpdateMoments } from './updates/moments.ts';
import * as contextmenu from './windows/contextmenu.ts';
import { installMenu } from './windows/menu.ts';

/**
 * Every service that start-up builds, in one place. Those that do not exist yet stand here as the least that the frame
 * calls. Whoever builds one puts it on its line; `frame` and the operations then see its own type.
 */
export const services = {
  mailbox: buildMailbox,
  calendar: (options: StoreOptions): Calendar => new Calendar(options),
  contacts: (options: StoreOptions): Contacts => new Contacts(options),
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
  printPreviews: () => printFolders,
};

export type Service<Name extends keyof typeof services> = ReturnType<(typeof services)[Name]>;

type Log = (...words: unknown[]) => void;

interface StoreOptions {
  store: Store;
  log: Log;
}
