import { iconButton, make } from './elements.ts';

interface MenuOptions {
  label?: string;
  iconName?: string;
  action?: string;
  /** Makes the items afresh at each opening. */
  fill?: (() => HTMLElement[] | Promise<HTMLElement[]>) | null;
}

const BUTTON_LOOKS = ['btn', 'btn-sm', 'btn-quiet', 'btn-danger'];

/** The page's one drop-down menu. The caller places both parts side by side. */
export function moreMenu(
  items: HTMLElement[],
  { label = 'More', iconName = 'chevronDown', action = 'more', fill = null }: MenuOptions = {},
): { button: HTMLButtonElement; menu: HTMLElement } {
  const button = iconButton(iconName, label, { cls: 'btn btn-sm btn-quiet', action });
  button.ariaHasPopup = 'menu';
  button.ariaExpanded = 'false';
  const menu = make('div', 'more-menu');
  menu.role = 'menu';
  menu.ariaLabel = label;
  menu.hidden = true;

  const show = (open: boolean): void => {
    menu.hidden = !open;
    button.ariaExpanded = String(open);
    // Ahead of the page's own handlers, and only while there is something to close.
    if (open) document.addEventListener('pointerdown', closeFromOutside, true);
    else document.removeEventListener('pointerdown', closeFromOutside, true);
  };
  /** The keyboard goes back to the button, unless what was chosen has taken it. */
  const leave = (): void => {
    if (menu.contains(document.activeElement)) button.focus();
    show(false);
  };
  const closeFromOutside = ({ target }: Event): void => {
    if (target instanceof Node && !menu.contains(target) && !button.contains(target)) show(false);
  };
  const adopt = (item: HTMLElement): void => {
    item.classList.remove(...BUTTON_LOOKS);
    item.classList.add('more-item');
    item.role = 'menuitem';
    item.tabIndex = -1;
    item.addEventListener('click', leave);
    menu.append(item);
  };
  const open = async (): Promise<void> => {
    if (fill) {
      menu.replaceChildren();
      const fresh = await fill();
      menu.replaceChildren();
      fresh.forEach(adopt);
    }
    show(true);
    step(menu, 1);
  };
  const openOrNot = (): void => void open().catch(() => {});

  items.forEach(adopt);
  button.addEventListener('click', () => {
    if (menu.hidden) return openOrNot();
    leave();
  });
  button.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown' || !menu.hidden) return;
    event.preventDefault();
    event.stopPropagation();
    openOrNot();
  });
  menu.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') return leave();
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (by === undefined && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    if (by) return step(menu, by);
    leave();
  });
  return { button, menu };
}

/** Moves the keyboard to the next item, or with -1 to the one before. After the last comes the first. */
function step(menu: HTMLElement, by: number): void {
  const items = [...menu.querySelectorAll<HTMLElement>('.more-item')];
  const here = items.findIndex((item) => item.contains(document.activeElement));
  const next = here === -1 && by < 0 ? -1 : here + by;
  items.at(next % items.length)?.focus();
}
