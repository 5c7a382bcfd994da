/**
 * The functions of this folder run inside the pages, in a world of their own that the page's scripts can neither see
 * nor change. Each file exports one function, which reaches the page as text: it may use nothing outside itself but its
 * arguments and the browser's own objects. `../page.ts` lists them and the order in which they start.
 */
export interface World {
  /** Tells the program something; it is heard by `page.on(kind, …)`, in the order posted. */
  post(kind: string, value: unknown): void;
  /** What the program may call by `page.call(name, …)`. Arguments and result cross as JSON. */
  calls: Record<string, (...args: never[]) => unknown>;
  /** Gets every key press before the page does while it is set; an open menu sets it. Answers true for a key it used. */
  keyTaker: ((event: KeyboardEvent) => boolean) | undefined;
}
