/*
 * Draws a context menu or a menu bar and answers with the id of the chosen item, or null when it
 * closes without a choice. Both kinds go through `openLayer`, which keeps one layer open at a
 * time; `drawList` fills it with rows, and choosing an item's row settles the promise. Keys arrive
 * through `world.keyTaker`, set while drawing and cleared on settling. Which row is lit is
 * recorded only in its `lit` class.
 */
import type { DrawnItem, DrawnLabel, DrawnList } from '../drawn-menu.ts';
import type { World } from './world.ts';

/**
 * Menus drawn over the page. They stand in a closed shadow root, where the page's scripts can neither read nor press
 * them, and never take the focus: Paste would have no field to go to.
 */
export function drawMenus(world: World): void {
  const STYLE = `
    .bar, .list {
      position: fixed; box-sizing: border-box; background: light-dark(Canvas, color-mix(in srgb, CanvasText 11%, Canvas)); color: CanvasText; font: 14px system-ui, sans-serif; cursor: default;
      user-select: none; border: 0 solid color-mix(in srgb, CanvasText 22%, Canvas);
    }
    .bar { inset: 0 0 auto; display: flex; padding: 2px 4px; border-bottom-width: 1px; }
    .bar > div { padding: 5px 10px; border-radius: 4px; }
    .list {
      min-width: 180px; max-width: calc(100vw - 8px); max-height: calc(100vh - 8px); overflow: auto; padding: 4px;
      border-width: 1px; border-radius: 8px; box-shadow: 0 6px 20px rgb(0 0 0 / 28%);
    }
    .list > div { display: flex; justify-content: space-between; gap: 32px; padding: 5px 12px; border-radius: 4px; white-space: nowrap; }
    .list > hr { height: 1px; margin: 4px 8px; border: 0; background: color-mix(in srgb, CanvasText 16%, Canvas); }
    .name { overflow: hidden; text-overflow: ellipsis; }
    .keys { opacity: 0.65; }
    [aria-disabled] { opacity: 0.45; }
    .lit { background: Highlight; color: HighlightText; }
  `;

  // An item or a bar title that can be chosen. Separators and disabled items get no row, so the
  // keys pass over them.
  interface Row {
    element: HTMLElement;
    letter: string;
    choose(): void;
  }
  interface Layer {
    root: ShadowRoot;
    settle(chosen: number | null): void;
  }

  // Where the last context menu event happened; `openMenu` is given no position of its own.
  let pointer = { x: 0, y: 0 };
  let close: (() => void) | undefined;

  const make = (name: string, text = ''): HTMLElement => {
    const element = document.createElement('div');
    element.className = name;
    element.textContent = text;
    return element;
  };

  const makeLabel = ({ text, letter }: DrawnLabel): HTMLElement => {
    const name = make('name', text);
    // An index outside the text means that no letter is marked. With `Save` and 2, the pieces are
    // `Sa`, an underlined `v` and `e`.
    if (letter < 0 || letter >= text.length) return name;
    const marked = document.createElement('u');
    marked.textContent = text.charAt(letter);
    name.replaceChildren(text.slice(0, letter), marked, text.slice(letter + 1));
    return name;
  };

  // Empty when the index is outside the text; `takeListKey` never matches an empty letter.
  const letterOf = ({ text, letter }: DrawnLabel): string => text.charAt(letter).toUpperCase();

  const light = (rows: Row[], row: Row | undefined): void => {
    for (const { element } of rows) element.classList.toggle('lit', element === row?.element);
    row?.element.scrollIntoView({ block: 'nearest' });
  };

  const litRow = (rows: Row[]): number => rows.findIndex(({ element }) => element.classList.contains('lit'));

  /** The row after the lit one, or before it, round the ends. */
  const step = (rows: Row[], by: 1 | -1): Row | undefined => {
    const lit = litRow(rows);
    // Adding the length keeps the index from going negative: from row 0 of 3, a step of -1 gives
    // (0 - 1 + 3) % 3 = 2.
    return lit === -1 ? rows.at(by === 1 ? 0 : -1) : rows[(lit + by + rows.length) % rows.length];
  };

  /** Covers the page until something is chosen or the person turns elsewhere. */
  const openLayer = (draw: (layer: Layer) => void): Promise<number | null> => {
    // The former layer must settle first, with null: its `settle` clears `close` and `keyTaker`,
    // which would otherwise be those of the new layer.
    close?.();
    const { root, shield, lift } = world.layOver(STYLE);
    return new Promise((resolve) => {
      const settle = (chosen: number | null) => {
        close = undefined;
        world.keyTaker = undefined;
        window.removeEventListener('blur', leave);
        window.removeEventListener('resize', leave);
        lift();
        resolve(chosen);
      };
      const leave = () => settle(null);
      close = leave;
      window.addEventListener('blur', leave);
      window.addEventListener('resize', leave);
      // Stops the page from scrolling behind the menu, while a list too long for the window still
      // scrolls. `preventDefault` needs a listener that is not passive.
      root.addEventListener('wheel', (event) => event.target === shield && event.preventDefault(), { passive: false });
      shield.addEventListener('mousedown', leave);
      draw({ root, settle });
    });
  };

  const drawList = (layer: Layer, items: DrawnItem[]): { list: HTMLElement; rows: Row[] } => {
    const list = make('list');
    list.role = 'menu';
    const rows: Row[] = [];
    for (const item of items) {
      if (item.kind === 'separator') {
        list.append(document.createElement('hr'));
        continue;
      }
      const element = make('');
      element.role = 'menuitem';
      element.append(makeLabel(item.label), make('keys', item.keys));
      list.append(element);
      if (!item.enabled) {
        element.ariaDisabled = 'true';
        continue;
      }
      const row: Row = { element, letter: letterOf(item.label), choose: () => layer.settle(item.id) };
      rows.push(row);
      element.addEventListener('pointermove', () => light(rows, row));
      element.addEventListener('pointerleave', () => light(rows, undefined));
      element.addEventListener('click', (event) => event.isTrusted && row.choose());
    }
    layer.root.append(list);
    return { list, rows };
  };

  // A letter chooses at once, and the first row wins when several share it. Enter or Space with
  // nothing lit finds index -1 and does nothing.
  const takeListKey = (key: string, rows: Row[]): void => {
    if (key === 'ArrowDown') light(rows, step(rows, 1));
    else if (key === 'ArrowUp') light(rows, step(rows, -1));
    else if (key === 'Home') light(rows, rows[0]);
    else if (key === 'End') light(rows, rows.at(-1));
    else if (key === 'Enter' || key === ' ') rows[litRow(rows)]?.choose();
    else rows.find(({ letter }) => letter !== '' && letter === key.toUpperCase())?.choose();
  };

  world.calls.openMenu = (items: DrawnItem[]) =>
    openLayer((layer) => {
      const { list, rows } = drawList(layer, items);
      // The size can be measured only now that `drawList` has put the list into the document.
      const { width, height } = list.getBoundingClientRect();
      const { x, y } = pointer;
      // Opens to the left of the pointer when the right side is too narrow: at x 700 in a window
      // 800 wide, a list of 200 would end at 900, past 796, so it starts at 500. The top is found
      // likewise, and neither goes below 4.
      list.style.left = `${Math.max(4, x + width > innerWidth - 4 ? x - width : x)}px`;
      list.style.top = `${Math.max(4, y + height > innerHeight - 4 ? Math.min(y, innerHeight - 4) - height : y)}px`;
      world.keyTaker = ({ key }) => {
        if (key === 'Escape' || key === 'Alt') layer.settle(null);
        else takeListKey(key, rows);
        // Answered for unused keys too, so that none reaches the page while the menu is open.
        return true;
      };
    });

  world.calls.openMenuBar = (lists: DrawnList[], opened: number) =>
    openLayer((layer) => {
      const bar = make('bar');
      bar.role = 'menubar';
      layer.root.append(bar);
      // Unset until the first list opens. Until then the keys move along the titles; afterwards
      // all but the sideways and closing keys go to the list.
      let below: { list: HTMLElement; rows: Row[] } | undefined;

      // Reads `titles`, which is assigned further down, so no title may be chosen before the `map`
      // there has finished.
      const open = (row: Row | undefined, items: DrawnItem[]) => {
        light(titles, row);
        below?.list.remove();
        below = drawList(layer, items);
        const { width } = below.list.getBoundingClientRect();
        const left = row?.element.getBoundingClientRect().left ?? 0;
        // Moves the list left when it would pass the window's edge: a title at 700 with a list of
        // 200 in a width of 800 gives 596.
        below.list.style.left = `${Math.max(4, Math.min(left, innerWidth - width - 4))}px`;
        below.list.style.top = `${bar.offsetHeight}px`;
        below.list.style.maxHeight = `${innerHeight - bar.offsetHeight - 4}px`;
      };
      const titles = lists.map(({ label, items }): Row => {
        const element = make('');
        element.role = 'menuitem';
        element.append(makeLabel(label));
        bar.append(element);
        const row: Row = { element, letter: letterOf(label), choose: () => open(row, items) };
        element.addEventListener('pointermove', () => {
          // Without this, each move over the open title would draw its list anew and lose the lit
          // item.
          if (element.classList.contains('lit')) return;
          if (below) row.choose();
          else light(titles, row);
        });
        element.addEventListener('click', row.choose);
        return row;
      });

      /** A list opened by key has its first item lit: the next key may choose it. */
      const lightFirst = () => {
        if (below) light(below.rows, below.rows[0]);
      };

      // With `opened` at -1 the first title is lit, but `titles[-1]` is undefined and no list
      // opens.
      light(titles, titles[Math.max(opened, 0)]);
      titles[opened]?.choose();
      lightFirst();
      const takeKey = (key: string) => {
        if (key === 'Escape' || key === 'Alt' || key === 'F10') return layer.settle(null);
        const sideways = key === 'ArrowRight' || key === 'ArrowLeft';
        if (below && !sideways) return takeListKey(key, below.rows);
        // Sideways keys go round the ends: ArrowRight from the last of three titles leads to the
        // first. If a list is open, the neighbour's list replaces it; if not, only the light
        // moves.
        const next = sideways ? step(titles, key === 'ArrowRight' ? 1 : -1) : titles[litRow(titles)];
        if (sideways && !below) return light(titles, next);
        if (sideways || key === 'ArrowDown' || key === 'ArrowUp') next?.choose();
        else takeListKey(key, titles);
        lightFirst();
      };
      world.keyTaker = ({ key }) => {
        takeKey(key);
        return true;
      };
    });

  // Heard in the capture phase, before `hearLast` listeners report the event to the program, so
  // the position is already known when `openMenu` is called in answer.
  window.addEventListener(
    'contextmenu',
    (event) => {
      pointer = { x: event.clientX, y: event.clientY };
    },
    true,
  );
}
