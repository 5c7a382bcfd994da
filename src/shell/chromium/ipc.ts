/*
 * Connects a page's messages to the program. An 'invoke' goes to the one handler registered for
 * its channel and is settled under the question's own number, so answers may return in another
 * order than the questions. A 'send' becomes an event on the shared emitter and gets no answer.
 * Handlers live in one map for the whole module, so all bridged pages reach the same ones.
 */
import { EventEmitter } from 'node:events';
import type { IpcMainInvokeEvent } from 'electron';
import type { WebContents } from './contents.ts';

type Handler = (event: IpcMainInvokeEvent, ...given: unknown[]) => unknown;

interface Question {
  number: number;
  channel: string;
  given: unknown[];
}

const handlers = new Map<string, Handler>();

/** Raises an event for every message that a page sends without waiting for an answer. */
class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    handlers.delete(channel);
  }
}

export const ipcMain = new IpcMain();

/** Handlers start in the order the page asked, and each answer leaves when it is there. */
export function serveBridge(contents: WebContents): void {
  const { page } = contents;
  // Built anew for each message, so the address is the one the page has when its handler starts.
  const event = () => ({ sender: contents, senderFrame: { url: contents.getURL() } }) as unknown as IpcMainInvokeEvent;
  page.hear('invoke', async (question) => {
    const { number, channel, given } = question as Question;
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      // Awaited inside the try, so a rejected call is reported to the page like an error from the
      // handler.
      await page.call('settle', number, { value: await handler(event(), ...given) });
    } catch (error) {
      const failure = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
      page.push('settle', number, { failure: `Error invoking remote method '${channel}': ${failure}` });
    }
  });
  page.hear('send', (message) => {
    const { channel, given } = message as Question;
    ipcMain.emit(channel, event(), ...given);
  });
  page.hear('file-path', async (question) => {
    const { number, file } = question as { number: number; file: number };
    // A failed lookup settles as an empty path, so the page is not left waiting.
    page.push('settle', number, { value: await page.pathOfFile(file).catch(() => '') });
  });
}
