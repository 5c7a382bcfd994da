/*
 * Builds the two D-Bus objects through which a desktop panel shows an icon and its menu. The bus
 * library comes in as an argument, so the classes are declared inside the functions that receive
 * it. Each class is first configured with its D-Bus signatures, then instantiated, and its
 * instance passes through withMembers before the caller exports it. Presses on the icon go to the
 * callback, and clicks in the menu go to the items of the given Menu.
 */
import { basename, dirname, extname } from 'node:path';
import type { Interface, Variant } from '@jellybrick/dbus-next';
import type { Menu } from './menu.ts';
import { program } from './paths.ts';

type Library = typeof import('@jellybrick/dbus-next');
type Properties = Record<string, Variant>;
type Layout = [id: number, properties: Properties, children: Variant[]];

export interface TrayItem extends Interface {
  setToolTip(text: string): void;
}

/** The icon as the panel asks for it: org.kde.StatusNotifierItem. */
export function createTrayItem(library: Library, icon: string, menuPath: string, pressed: () => void): TrayItem {
  class Item extends library.interface.Interface implements TrayItem {
    Category = 'Communications';
    Id = 'veltrane-mail';
    Title = program.name;
    Status = 'Active';
    /**
     * The icon's path is split in two: `/opt/app/tray.png` becomes the name "tray", looked up in
     * the folder `/opt/app`.
     */
    IconName = basename(icon, extname(icon));
    IconThemePath = dirname(icon);
    /**
     * Icon name, pictures, title and text, in the order of the signature `(sa(iiay)ss)` below; the
     * first two stay empty.
     */
    ToolTip: [string, [], string, string] = ['', [], program.name, ''];
    ItemIsMenu = false;
    Menu = menuPath;

    setToolTip(text: string) {
      this.ToolTip = ['', [], text, ''];
      // Panels keep the tooltip they have read, so the new value is set first and then announced.
      this.NewToolTip();
    }
    /**
     * The body is empty because the signal carries no values; being configured under `signals` is
     * what makes a call send it.
     */
    NewToolTip() {}
    Activate() {
      pressed();
    }
    SecondaryActivate() {
      pressed();
    }
    ContextMenu() {}
    Scroll() {}
  }
  const property = (signature: string) => ({ signature, access: library.interface.ACCESS_READ });
  Item.configureMembers({
    properties: {
      Category: property('s'),
      Id: property('s'),
      Title: property('s'),
      Status: property('s'),
      IconName: property('s'),
      IconThemePath: property('s'),
      ToolTip: property('(sa(iiay)ss)'),
      ItemIsMenu: property('b'),
      Menu: property('o'),
    },
    methods: {
      Activate: { inSignature: 'ii' },
      SecondaryActivate: { inSignature: 'ii' },
      ContextMenu: { inSignature: 'ii' },
      Scroll: { inSignature: 'is' },
    },
    signals: { NewToolTip: {} },
  });
  return withMembers(new Item('org.kde.StatusNotifierItem'));
}

/** The icon's menu, which the panel draws itself: com.canonical.dbusmenu. Its items do not change. */
export function createTrayMenu(library: Library, menu: Menu): Interface {
  const { Variant } = library;
  const propertiesOf = (id: number): Properties => {
    // Id 0 is the root of the menu and has no item, so it gets the submenu property below. No item
    // may have commandId 0, or layoutOf would call itself without end.
    const item = menu.items.find(({ commandId }) => commandId === id);
    if (!item) return { 'children-display': new Variant('s', 'submenu') };
    if (item.type === 'separator') return { type: new Variant('s', 'separator') };
    // An underscore marks the letter after it, as an ampersand does in our own labels.
    const label = item.label
      .replaceAll('_', '__')
      .replace(/&(.)/g, (_pair, after) => (after === '&' ? '&' : `_${after}`));
    // The label's own underscores are doubled before ampersands turn into marks, or the new marks
    // would be doubled too: "&Save_all" becomes "_Save__all", and "R&&D" becomes "R&D".
    return { label: new Variant('s', label), enabled: new Variant('b', item.enabled) };
  };
  const layoutOf = (id: number): Layout => [
    id,
    propertiesOf(id),
    id === 0 ? menu.items.map(({ commandId }) => new Variant('(ia{sv}av)', layoutOf(commandId))) : [],
  ];

  class TrayMenu extends library.interface.Interface {
    Version = 3;
    TextDirection = 'ltr';
    Status = 'normal';
    IconThemePath: string[] = [];

    GetLayout(parent: number) {
      // The revision stays at 1 because the layout of this object does not change.
      return [1, layoutOf(parent)];
    }
    GetGroupProperties(ids: number[]) {
      // An empty list asks for everything, the root included.
      const wanted = ids.length > 0 ? ids : [0, ...menu.items.map(({ commandId }) => commandId)];
      return wanted.map((id) => [id, propertiesOf(id)]);
    }
    GetProperty(id: number, name: string) {
      return propertiesOf(id)[name] ?? new Variant('s', '');
    }
    Event(id: number, kind: string) {
      // Panels also report other kinds, such as hovering; only a click runs an item, and an
      // unknown id does nothing.
      if (kind === 'clicked') menu.items.find(({ commandId }) => commandId === id)?.click();
    }
    EventGroup(events: [number, string][]) {
      for (const [id, kind] of events) this.Event(id, kind);
      return [];
    }
    AboutToShow() {
      // Tells the panel that it need not fetch the layout again before it opens the menu.
      return false;
    }
    AboutToShowGroup() {
      return [[], []];
    }
  }
  const property = (signature: string) => ({ signature, access: library.interface.ACCESS_READ });
  TrayMenu.configureMembers({
    properties: {
      Version: property('u'),
      TextDirection: property('s'),
      Status: property('s'),
      IconThemePath: property('as'),
    },
    methods: {
      GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
      GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
      GetProperty: { inSignature: 'is', outSignature: 'v' },
      Event: { inSignature: 'isvu' },
      EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
      AboutToShow: { inSignature: 'i', outSignature: 'b' },
      AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
    },
  });
  return withMembers(new TrayMenu('com.canonical.dbusmenu'));
}

/** The library gives every object empty fields, which hide the members that were configured for its class. */
function withMembers<Served extends Interface>(served: Served): Served {
  delete served.$properties;
  delete served.$methods;
  delete served.$signals;
  return served;
}
