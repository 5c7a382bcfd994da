import type { Codec } from '../codec.ts';
import type { Link } from './link.ts';

/**
 * The functions of this folder run inside the pages, in a world of their own that the page's scripts can neither see
 * nor change. Each file exports one function, which reaches the page as text: it may use nothing outside itself but its
 * arguments and the browser's own objects. `../page.ts` lists them and the order in which they start.
 */
export interface World {
  /** Tells the program something; it is heard by `page.hear(kind, …)`, in the order posted. */
  post(kind: string, value?: unknown): void;
  /** What the program may call by `page.call(name, …)`. */
  calls: Record<string, (...given: never[]) => unknown>;
  /** Hears an event after all the page's own listeners, so that it is known whether the page used it. */
  hearLast<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void): void;
  /** Gets every key press before the page does while it is set; an open menu sets it. Answers true for a key it used. */
  keyTaker: ((event: KeyboardEvent) => boolean) | undefined;
  /** Lays something of the program's own over the whole page, whose scripts can neither read nor press it. */
  layOver(style: string): Layer;
  readonly link: Link;
}

export interface Layer {
  root: ShadowRoot;
  /** Keeps the pointer from the page. */
  shield: HTMLElement;
  lift(): void;
}

declare global {
  /** The wire to the program. It exists in the isolated world only. */
  function __wire(text: string): void;
  /** Reached by the program's own calls, which run in the isolated world too. */
  var world: { take(piece: string): void; run(lastPiece: string): unknown };
}

export function openWorld(codec: Codec, link: Link): World {
  const calls: World['calls'] = {};
  let pieces: string[] = [];
  window.world = {
    take: (piece) => void pieces.push(piece),
    run(lastPiece) {
      const text = pieces.join('') + lastPiece;
      pieces = [];
      const [name, ...given] = codec.decode(text) as [string, ...never[]];
      return calls[name]?.(...given);
    },
  };
  return {
    post: (kind, value) => __wire(codec.encode([kind, value])),
    calls,
    hearLast(name, listener) {
      // Registered anew at every event: listeners run in the order they were added.
      const renew = () => {
        window.removeEventListener(name, listener);
        window.addEventListener(name, listener);
      };
      window.addEventListener(name, renew, true);
    },
    keyTaker: undefined,
    layOver(style) {
      const host = document.createElement('div');
      const root = host.attachShadow({ mode: 'closed' });
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(`
        :host { all: initial !important; position: fixed !important; inset: 0 !important; color-scheme: light dark !important; }
        .shield { position: fixed; inset: 0; }
        ${style}
      `);
      root.adoptedStyleSheets = [sheet];
      const shield = document.createElement('div');
      shield.className = 'shield';
      root.append(shield);
      // Or the field that is being written in would lose the focus.
      root.addEventListener('mousedown', (event) => event.preventDefault());
      // Everything outside an open modal dialog is dead to clicks.
      const dialogs = document.querySelectorAll('dialog:modal');
      (dialogs.item(dialogs.length - 1) ?? document.documentElement).append(host);
      host.popover = 'manual';
      host.showPopover();
      return { root, shield, lift: () => host.remove() };
    },
    link,
  };
}
