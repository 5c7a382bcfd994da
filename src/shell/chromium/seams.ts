import type { Rectangle } from 'electron';
import type { Answer, Report } from './devtools.ts';

/** One conversation with the engine: with the browser itself or with one page. */
export interface Session {
  /** Rejects when the engine refuses, and when the page or the engine is gone. */
  send<Method extends string>(method: Method, params?: object): Promise<Answer<Method>>;
  /** The same for what nobody waits for: a page that is gone is no failure, any other refusal is logged. */
  tell(method: string, params?: object): void;
  on<Method extends string>(method: Method, listener: (report: Report<Method>) => void): void;
}

/** `engine` of engine.ts. */
export interface Engine {
  /** The conversation with the browser itself; starts it when it is not running. */
  browser(): Promise<Session>;
}

/** A page as the engine has it: `contents.page` of every web contents. All calls may be made before it exists. */
export interface Page extends Session {
  /** Calls a function of `World.calls` (inpage/world.ts) in the page's isolated world. */
  call(name: string, ...args: unknown[]): Promise<unknown>;
  /** Runs code in the isolated world with the rights of a person's gesture; promises are awaited. */
  evaluate(code: string): Promise<unknown>;
  /** Hears `World.post(kind, value)`. */
  hear(kind: string, listener: (value: unknown) => void): void;
}

/** The truth about a window: `window.record`. Change it through the window's own calls only. */
export interface WindowRecord {
  bounds: Rectangle;
  visible: boolean;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  title: string;
  minimum: { width: number; height: number };
  destroyed: boolean;
  /** False after `removeMenu()`: neither Alt nor an accelerator reaches the application menu. */
  hasMenu: boolean;
}

/**
 * What the keys need of menu.ts. A chord is written Ctrl+Alt+Shift+Key, in this order, with the key as `KeyboardEvent`
 * names it and letters in capitals: "Ctrl+Shift+R", "Alt+1", "F9", "Ctrl+ArrowDown", "Ctrl+,", "Ctrl++".
 */
export interface MenuKeys {
  /**
   * Asked for every chord with Ctrl or Alt and every function key that neither the page nor the engine's editing used.
   * "Alt" alone is the key let go without another one. Runs the item that claims this chord, as fired by its accelerator.
   */
  pressChord(chord: string, window: unknown): boolean;
}
