/*
 * Runs clipboard calls as scripts inside an open page and carries contents between program and
 * page as JSON, with bytes in base64. Each call ends in `inPage`, which picks the window and,
 * where needed, makes its page believe it has the focus. Reading passes through `read` first,
 * which refuses outside headless runs and grants the engine's permission just for the script.
 */
import type * as Electron from 'electron';
import { findBrowser } from './engine.ts';
import { focusedWindow, openWindows } from './open-windows.ts';
import { isHeadless } from './testing.ts';

type Item = Pick<Electron.ClipboardItem, 'types'> & { getType(type: string): Promise<Blob> };

/** The system's clipboard, reached through a page: the engine lets only a page with the focus write to it. */
export const clipboard = {
  async writeText(text) {
    await inPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  },
  async write(items: Item[]) {
    // `getType` is taken off its item and called alone, so an implementation must not depend on
    // `this`.
    const contents = items.map(({ types, getType }) =>
      Promise.all(
        types.map(async (type) => [type, Buffer.from(await (await getType(type)).bytes()).toString('base64')]),
      ),
    );
    // The JSON stands in the script as a literal: the bytes 72 and 105 travel as `SGk=` and become
    // a two-byte blob in the page.
    await inPage(`navigator.clipboard.write(${JSON.stringify(await Promise.all(contents))}.map((contents) =>
      new ClipboardItem(Object.fromEntries(contents.map(([type, bytes]) =>
        [type, new Blob([Uint8Array.fromBase64(bytes)], { type })])))))`);
  },
  async readText() {
    return String(await read('navigator.clipboard.readText()'));
  },
  async read(): Promise<Item[]> {
    const items = (await read(`navigator.clipboard.read().then((items) => Promise.all(items.map(async (item) =>
      Promise.all(item.types.map(async (type) => [type, (await (await item.getType(type)).bytes()).toBase64()])))))
    `)) as [type: string, bytes: string][][];
    return items.map((item) => {
      // The bytes are already here, so `getType` answers from this map without asking the page
      // again.
      const blobs = new Map(item.map(([type, bytes]) => [type, new Blob([Buffer.from(bytes, 'base64')], { type })]));
      return {
        types: [...blobs.keys()],
        async getType(type) {
          const blob = blobs.get(type);
          if (!blob) throw new Error(`The clipboard holds no ${type}.`);
          return blob;
        },
      };
    });
  },
} satisfies Pick<Electron.Clipboard, 'writeText' | 'readText'> & {
  read(): Promise<Item[]>;
  write(items: Item[]): Promise<void>;
};

/** Only check runs read: a person's clipboard would need their consent at every turn. */
async function read(code: string): Promise<unknown> {
  if (!isHeadless()) throw new Error('The clipboard of a person at work is not read.');
  const browser = await findBrowser();
  const setRead = (setting: 'granted' | 'denied') =>
    browser.send('Browser.setPermission', { permission: { name: 'clipboard-read' }, setting });
  await setRead('granted');
  try {
    return await inPage(code);
  } finally {
    // Runs after a failed script too, so that the permission does not outlast the read.
    await setRead('denied');
  }
}

async function inPage(code: string): Promise<unknown> {
  const window = focusedWindow() ?? openWindows()[0];
  if (!window) throw new Error('The clipboard needs an open window.');
  const { page } = window.webContents;
  // Pages that nobody sees are told that they have the focus anyway.
  if (window.isFocused() || !window.isVisible() || isHeadless()) return page.evaluate(code);
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  try {
    return await page.evaluate(code);
  } finally {
    // Not awaited: the result need not wait for it, and a page closed meanwhile cannot turn it
    // into an error.
    page.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
  }
}
