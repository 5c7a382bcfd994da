import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { type Bus, logFailure, openBus, withPatience } from './bus.ts';
import { beforeReady } from './hooks.ts';
import type { Menu } from './menu.ts';
import { isHeadless, record } from './testing.ts';
import { createTrayItem, createTrayMenu, type TrayItem } from './tray-objects.ts';

/** Keeps the names of all icons, for the panels that draw them: one that starts later finds them there. */
const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

let bus: Bus | undefined;
let isWatched = false;
/** A notification area is on the screen just now. */
let isAreaThere = false;
let lastTray = 0;
const trays = new Set<Tray>();

beforeReady.push(() => withPatience(followArea()));

async function followArea(): Promise<void> {
  const session = await openBus('session');
  if (!session) return;
  bus = session;
  // A busy session may answer only after the icon was made.
  for (const tray of trays) tray.serve();
  const look = async (): Promise<void> => {
    const question = { ...WATCHER, interface: 'org.freedesktop.DBus.Properties' };
    const asked = [WATCHER.interface, 'IsStatusNotifierHostRegistered'];
    const [answer] = await session.call(question, 'Get', 'ss', ...asked);
    isAreaThere = Object(answer).value === true;
  };
  for (const change of ['StatusNotifierHostRegistered', 'StatusNotifierHostUnregistered']) {
    await session.hear(WATCHER.interface, change, () => void look().catch(logFailure));
  }
  await session.follow(WATCHER.name, async (served) => {
    isWatched = served;
    isAreaThere = false;
    if (!served) return;
    // One that was started anew has forgotten every icon.
    for (const tray of trays) tray.register();
    await look();
  });
}

/** An icon in the notification area, also in one that appears later. */
export class Tray extends EventEmitter implements Pick<Electron.Tray, 'setToolTip' | 'destroy' | 'displayBalloon'> {
  #item: TrayItem | undefined;
  #name = `org.kde.StatusNotifierItem-${process.pid}-${++lastTray}`;
  #named: Promise<unknown> | undefined;
  readonly #icon: string;
  #toolTip: string | undefined;
  #menu: Menu | undefined;

  constructor(icon: string) {
    super();
    this.#icon = icon;
    trays.add(this);
    this.serve();
  }

  /** Offers the icon to panels, once the session's bus is there. */
  serve(): void {
    if (isHeadless() || !bus) return;
    this.#item = createTrayItem(bus.library, this.#icon, MENU_PATH, () => this.emit('click', {}));
    if (this.#toolTip !== undefined) this.#item.setToolTip(this.#toolTip);
    if (this.#menu) this.setContextMenu(this.#menu);
    bus.connection.export(ITEM_PATH, this.#item);
    this.#named = bus.connection.requestName(this.#name);
    this.register();
  }

  /** Whether a person can see it now. */
  get isShown(): boolean {
    return trays.has(this) && (isHeadless() || (this.#item !== undefined && isAreaThere));
  }

  setToolTip(text: string): void {
    this.#toolTip = text;
    this.#item?.setToolTip(text);
  }

  setContextMenu(menu: Menu): void {
    this.#menu = menu;
    if (!this.#item || !bus) return;
    bus.connection.unexport(MENU_PATH);
    bus.connection.export(MENU_PATH, createTrayMenu(bus.library, menu));
  }

  /** Only Windows has balloons; elsewhere Electron shows nothing either. */
  displayBalloon({ title, content }: Electron.DisplayBalloonOptions): void {
    if (isHeadless()) record({ kind: 'balloon', title, content });
  }

  destroy(): void {
    trays.delete(this);
    if (!this.#item || !bus) return;
    this.#item = undefined;
    bus.connection.unexport(ITEM_PATH);
    bus.connection.unexport(MENU_PATH);
    bus.connection.releaseName(this.#name).catch(logFailure);
  }

  register(): void {
    if (!isWatched) return;
    this.#named?.then(() => bus?.call(WATCHER, 'RegisterStatusNotifierItem', 's', this.#name)).catch(logFailure);
  }
}
