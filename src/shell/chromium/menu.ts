/*
 * Builds menus from templates, has the window's page draw them, and runs what is picked. Items
 * take their numbers from one counter; the drawn lists carry these numbers to the page, which
 * answers with the chosen one, and that is looked up among the items again. A key chord takes a
 * shorter way: it runs the item of the application menu that claims it, and only if there is none
 * may it open the menu bar.
 */
import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { chordsOf, shownKeys } from './accelerator.ts';
import type { DrawnItem, DrawnLabel, DrawnList } from './drawn-menu.ts';
import { ROLES, type Role, type RoleName } from './menu-roles.ts';
import { focusedWindow } from './open-windows.ts';
import type { BrowserWindow } from './window.ts';

type Press = Pick<Electron.KeyboardEvent, 'triggeredByAccelerator'>;
type Template = Omit<Electron.MenuItemConstructorOptions, 'click' | 'submenu' | 'role'> & {
  role?: RoleName;
  click?: (item: MenuItem, window: BrowserWindow | undefined, event: Press | undefined) => void;
  submenu?: Template[] | Menu;
};

let lastId = 0;
let applicationMenu: Menu | null = null;

class MenuItem
  implements
    Pick<
      Electron.MenuItem,
      'commandId' | 'type' | 'label' | 'accelerator' | 'registerAccelerator' | 'enabled' | 'role' | 'click'
    >
{
  readonly commandId = ++lastId;
  readonly type: Electron.MenuItem['type'];
  readonly role: RoleName | undefined;
  readonly accelerator: string | null;
  readonly submenu: Menu | undefined;
  label: string;
  registerAccelerator: boolean;
  enabled: boolean;
  click: (event?: Press, window?: BrowserWindow) => void;

  constructor(template: Template) {
    const role: Role | undefined = template.role && ROLES[template.role];
    this.role = template.role;
    this.type = template.type ?? (template.submenu ? 'submenu' : 'normal');
    this.label = template.label ?? role?.label ?? '';
    this.accelerator = template.accelerator ?? role?.accelerator ?? null;
    this.registerAccelerator = template.registerAccelerator ?? true;
    this.enabled = template.enabled ?? true;
    // A list is built into a menu of its own; a ready menu is kept as it is, so several items can
    // share it.
    this.submenu = Array.isArray(template.submenu) ? Menu.buildFromTemplate(template.submenu) : template.submenu;
    // The window is looked up at the time of the click. A role replaces the template's own click
    // and does nothing without a window, while a plain item still runs and is given undefined.
    this.click = (event, window = focusedWindow()) => {
      if (!role) template.click?.(this, window, event);
      else if (window) role.run(window);
    };
  }
}

export class Menu extends EventEmitter {
  items: MenuItem[] = [];

  static buildFromTemplate(template: Template[]): Menu {
    const menu = new Menu();
    menu.items = template.map((item) => new MenuItem(item));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu;
  }

  static getApplicationMenu(): Menu | null {
    return applicationMenu;
  }

  /** Draws the menu at the pointer. */
  popup({ window = focusedWindow() }: { window?: BrowserWindow } = {}): void {
    if (window) void choose(window, this.items, 'openMenu', drawnItems(this.items));
  }
}

/**
 * Runs the item that claims this chord, or opens the menu bar. A chord is written Ctrl+Alt+Shift+Key, in this order,
 * with the key as `KeyboardEvent` names it and letters in capitals: "Ctrl+Shift+R", "Alt+1", "F9", "Ctrl++". "Alt" alone
 * is the key let go without another one.
 */
export function pressChord(chord: string, window: BrowserWindow): void {
  if (!window.record.hasMenu || !applicationMenu) return;
  // Gathered afresh at each press, so an item enabled or disabled since the last one counts at
  // once.
  const items = allItems(applicationMenu.items);
  const item = items.find((candidate) => claims(candidate, chord));
  if (item) {
    item.click({ triggeredByAccelerator: true }, window);
    return;
  }
  const lists = applicationMenu.items.map(drawnList);
  // "Me&ssage" is drawn as "Message" with letter 2, so "Alt+S" opens it. A label without a marked
  // letter has -1, which gives "Alt+undefined" and matches no chord.
  const opened = lists.findIndex(({ label }) => `Alt+${label.text[label.letter]?.toUpperCase()}` === chord);
  // For "Alt" and "F10" the index stays -1: the bar is opened with no list named.
  if (opened !== -1 || chord === 'Alt' || chord === 'F10') void choose(window, items, 'openMenuBar', lists, opened);
}

/** Shows a menu in the window's page and runs what the person picks from it. */
async function choose(window: BrowserWindow, items: MenuItem[], call: string, ...drawn: unknown[]): Promise<void> {
  // A failed call counts as no choice: numbers start at 1, so null finds no item and nothing runs.
  const chosen = await window.webContents.page.call(call, ...drawn).catch(() => null);
  items.find((item) => item.commandId === chosen)?.click({ triggeredByAccelerator: false }, window);
}

/**
 * An item comes before those of its submenu, at any depth, so when two claim the same chord the
 * upper one wins.
 */
const allItems = (items: MenuItem[]): MenuItem[] =>
  items.flatMap((item) => [item, ...allItems(item.submenu?.items ?? [])]);

/**
 * A disabled item claims nothing, so its chord may go to a later item or to the menu bar.
 */
const claims = ({ enabled, registerAccelerator, accelerator }: MenuItem, chord: string): boolean =>
  enabled && registerAccelerator && accelerator !== null && chordsOf(accelerator).includes(chord);

const drawnList = ({ label, submenu }: MenuItem): DrawnList => ({
  label: drawnLabel(label),
  items: drawnItems(submenu?.items ?? []),
});

/**
 * A separator is sent without a number, so there is nothing to pick it by.
 */
const drawnItems = (items: MenuItem[]): DrawnItem[] =>
  items.map(({ type, commandId, label, accelerator, enabled }) =>
    type === 'separator'
      ? { kind: 'separator' }
      : {
          kind: 'item',
          id: commandId,
          label: drawnLabel(label),
          keys: accelerator ? shownKeys(accelerator) : '',
          enabled,
        },
  );

/** An ampersand marks the letter after it; two stand for one. */
function drawnLabel(label: string): DrawnLabel {
  let letter = -1;
  let dropped = 0;
  const text = label.replace(/&(.?)/g, (_pair, after: string, place: number) => {
    // The place counts in the label as written, so the ampersands dropped before it are taken off.
    // In "A && &B" the pair at 2 drops one, and the mark at 5 becomes letter 4 of "A & B". Only
    // the first marked letter counts.
    if (after !== '&' && letter === -1) letter = place - dropped;
    dropped += 1;
    return after;
  });
  return { text, letter };
}
