import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { type Bus, DAEMON, openBus, withPatience } from './bus.ts';
import { beforeReady } from './hooks.ts';
import type { Menu } from './menu.ts';
import { isHeadless, record } from './testing.ts';
import { createTrayItem, createTrayMenu, type TrayItem } from './tray-objects.ts';

const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

/** The bus, when the desktop has a notification area on it. */
let area: Bus | undefined;
let lastTray = 0;

beforeReady.push(() => withPatience(findArea()));

async function findArea(): Promise<void> {
  const bus = await openBus('session');
  const [hasWatcher] = (await bus?.call(DAEMON, 'NameHasOwner', 's', WATCHER.name)) ?? [];
  if (hasWatcher === true) area = bus;
}

/** An icon in the notification area. Throws where the desktop has none. */
export class Tray extends EventEmitter implements Pick<Electron.Tray, 'setToolTip' | 'destroy' | 'displayBalloon'> {
  #item: TrayItem | undefined;
  #name = `org.kde.StatusNotifierItem-${process.pid}-${++lastTray}`;

  constructor(icon: string) {
    super();
    if (isHeadless()) return;
    if (!area) throw new Error('This desktop has no notification area.');
    this.#item = createTrayItem(area.library, icon, MENU_PATH, () => this.emit('click', {}));
    area.connection.export(ITEM_PATH, this.#item);
    void this.#appear(area);
  }

  setToolTip(text: string): void {
    this.#item?.setToolTip(text);
  }

  setContextMenu(menu: Menu): void {
    if (!this.#item || !area) return;
    area.connection.unexport(MENU_PATH);
    area.connection.export(MENU_PATH, createTrayMenu(area.library, menu));
  }

  /** Only Windows has balloons; elsewhere Electron shows nothing either. */
  displayBalloon({ title, content }: Electron.DisplayBalloonOptions): void {
    if (isHeadless()) record({ kind: 'balloon', title, content });
  }

  destroy(): void {
    if (!this.#item || !area) return;
    this.#item = undefined;
    area.connection.unexport(ITEM_PATH);
    area.connection.unexport(MENU_PATH);
    area.connection.releaseName(this.#name).catch(console.error);
  }

  async #appear(bus: Bus): Promise<void> {
    const register = () => this.#item && bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', this.#name);
    try {
      await bus.connection.requestName(this.#name);
      await register();
      // A panel that was started anew has forgotten every icon.
      await bus.hear(DAEMON.interface, 'NameOwnerChanged', (name, _before, owner) => {
        if (name === WATCHER.name && owner !== '') register()?.catch(console.error);
      });
    } catch (error) {
      console.error('[tray]', error instanceof Error ? error.message : error);
    }
  }
}
