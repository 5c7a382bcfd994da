interface MenuOptions {
  label?: string;
  iconName?: string;
  action?: string;
  /** Makes the items afresh at each opening. */
  fill?: (() => HTMLElement[] | Promise<HTMLElement[]>) | null;
}

/** The page's one drop-down menu. The caller places both parts side by side. */
export function moreMenu(
  _items: HTMLElement[],
  _options: MenuOptions = {},
): { button: HTMLButtonElement; menu: HTMLElement } {
  return { button: document.createElement('button'), menu: document.createElement('div') };
}
