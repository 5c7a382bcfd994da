/*
 * Puts notifications on the desktop over the session bus and turns the desktop's signals back into
 * events. The service is looked for before the program is ready. `show` then sends through it and
 * files the notification in `shown` under the number that comes back, by which later signals find
 * it. A headless run records the notification instead, and without a service `show` does nothing.
 */
import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { type Bus, openBus, withPatience } from './bus.ts';
import { beforeReady } from './hooks.ts';
import { program } from './paths.ts';
import { isHeadless, record } from './testing.ts';

const SERVICE = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
const URGENCY = { low: 0, normal: 1, critical: 2 };

/**
 * Undefined until a service has told its abilities, and again after a send fails because its name
 * is gone. It stays set when the service merely leaves the bus, so that the next send can still
 * try it.
 */
let service: { bus: Bus; readsMarkup: boolean } | undefined;
const shown = new Map<unknown, Notification>();

beforeReady.push(() => withPatience(findService()));

async function findService(): Promise<void> {
  const bus = await openBus('session');
  if (!bus) return;
  // The news can arrive together with the number that it names, which is noted only after both were read.
  const hear = (news: string, told: (id: unknown) => void) =>
    bus.hear(SERVICE.interface, news, (id) => void setImmediate(told, id));
  // One action is offered with each notification, so whichever is invoked counts as a click.
  // Numbers that are not in `shown` are passed over.
  await hear('ActionInvoked', (id) => shown.get(id)?.emit('click', {}));
  await hear('NotificationClosed', (id) => {
    const notification = shown.get(id);
    shown.delete(id);
    notification?.emit('close', {});
  });
  const meet = async (): Promise<void> => {
    const [abilities] = await bus.call(SERVICE, 'GetCapabilities');
    service = { bus, readsMarkup: Array.isArray(abilities) && abilities.includes('body-markup') };
  };
  await bus.follow(SERVICE.name, async (served) => {
    // Whatever was on the screen went with the service.
    for (const notification of shown.values()) notification.emit('close', {});
    shown.clear();
    // A service that takes over the name may have other abilities, so they are asked for again.
    if (served) await meet();
  });
  // Many desktops start it with the first question.
  if (!service) await meet();
}

export class Notification
  extends EventEmitter
  implements Pick<Electron.Notification, 'title' | 'body' | 'silent' | 'urgency' | 'show' | 'close'>
{
  title: string;
  body: string;
  silent: boolean;
  urgency: 'normal' | 'critical' | 'low';
  readonly #icon: string;
  /** The number the desktop gave it; it arrives after `show` has returned. */
  #id: Promise<unknown> | undefined;

  constructor({
    title = '',
    body = '',
    silent = false,
    urgency = 'normal',
    icon = '',
  }: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
    this.silent = silent;
    this.urgency = urgency;
    this.#icon = String(icon);
  }

  static isSupported(): boolean {
    return isHeadless() || service !== undefined;
  }

  show(): void {
    const { title, body, silent, urgency } = this;
    if (isHeadless()) record({ kind: 'notification', title, body, silent, urgency });
    else if (service) this.#id = this.#send(service).catch((error: Error) => this.#failed(error));
  }

  close(): void {
    // Closing waits for the number, so it also works right after `show`. Before any `show` there
    // is no promise and nothing happens.
    void this.#id
      ?.then((id) => service?.bus.call(SERVICE, 'CloseNotification', 'u', id))
      .catch(() => {
        // The person was quicker.
      });
  }

  #failed(error: Error): void {
    // The service has ended, and the desktop does not start it again.
    if ('type' in error && /ServiceUnknown|NameHasNoOwner/.test(String(error.type))) service = undefined;
    this.emit('failed', {}, error.message);
  }

  async #send({ bus, readsMarkup }: NonNullable<typeof service>): Promise<unknown> {
    const { Variant } = bus.library;
    const hints = {
      urgency: new Variant('y', URGENCY[this.urgency]),
      'suppress-sound': new Variant('b', this.silent),
      'desktop-entry': new Variant('s', 'veltrane-mail'),
      ...(this.silent ? {} : { 'sound-name': new Variant('s', 'message-new-instant') }),
    };
    const body = readsMarkup ? escapeMarkup(this.body) : this.body;
    // In the order of the signature: 0 replaces no earlier notification, `default` is the action
    // of a click on the notification itself, and -1 leaves the time on the screen to the desktop.
    const content = [program.name, 0, this.#icon, this.title, body, ['default', 'Open'], hints, -1];
    const [id] = await bus.call(SERVICE, 'Notify', 'susssasa{sv}i', ...content);
    shown.set(id, this);
    return id;
  }
}

/**
 * The ampersand has to go first, or those that the other two replacements bring in would be
 * escaped again.
 */
const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
