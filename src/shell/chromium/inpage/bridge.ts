/*
 * Loads a CommonJS script whose `require` knows one name, `electron`. What the script asks goes
 * out through `world.post` with a number, and the answer finds its promise in `waiting` by that
 * number when `world.calls.settle` runs. Pushed messages come the other way, by channel, to the
 * listeners kept here.
 */
import type { World } from './world.ts';

type Listener = (event: object, ...given: unknown[]) => void;
type Script = (require: (name: string) => unknown, module: { exports: object }, exports: object) => void;

/** Gives the program's bridge script the modules that Electron gives it, and runs it before any script of the page. */
export function runBridge(world: World, script: Script): void {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<Listener>>();
  const files = new Map<number, File>();
  // An answer meant for the document before this one must not match a question of ours.
  let lastNumber = Date.now() * 1000;

  const ask = (kind: string, question: object): Promise<unknown> => {
    const number = ++lastNumber;
    world.post(kind, { number, ...question });
    // The executor runs at once, so the number is in `waiting` before `ask` returns.
    return new Promise((resolve, reject) => waiting.set(number, { resolve, reject }));
  };

  world.calls.settle = (number: number, answer: { value: unknown } | { failure: string }) => {
    // A number that nobody waits for, such as one of an earlier document, finds nothing here and
    // its answer is dropped.
    const asked = waiting.get(number);
    waiting.delete(number);
    if ('failure' in answer) asked?.reject(new Error(answer.failure));
    else asked?.resolve(answer.value);
  };
  world.calls.push = (channel: string, given: unknown[]) => {
    // A copy is walked: a listener added during a push first hears the next one.
    for (const listener of [...(listeners.get(channel) ?? [])]) listener({}, ...given);
  };
  world.calls.fileOf = (number: number) => files.get(number);

  const ipcRenderer = {
    invoke: (channel: string, ...given: unknown[]) => ask('invoke', { channel, given }),
    send: (channel: string, ...given: unknown[]) => world.post('send', { channel, given }),
    on(channel: string, listener: Listener) {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
      return ipcRenderer;
    },
    removeListener(channel: string, listener: Listener) {
      listeners.get(channel)?.delete(listener);
      return ipcRenderer;
    },
  };
  const contextBridge = {
    exposeInMainWorld: (name: string, api: unknown) => world.link.expose(name, api, true),
  };
  const webUtils = {
    /** A promise here and a text under Electron: callers await either. */
    async getPathForFile(file: File) {
      const number = ++lastNumber;
      files.set(number, file);
      try {
        // The file stays in `files` for `fileOf` until the answer is in. Without `await` here,
        // `finally` would drop it at once.
        return await ask('file-path', { file: number });
      } finally {
        files.delete(number);
      }
    },
  };

  const module = { exports: {} };
  const require = (name: string) => {
    if (name !== 'electron') throw new Error(`module not found: ${name}`);
    return { ipcRenderer, contextBridge, webUtils };
  };
  script(require, module, module.exports);
}
