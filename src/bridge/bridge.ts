// Runs before the page of every mail window, in a scope that the page cannot reach. Sandboxed: the bundle may require
// 'electron' and nothing else.
import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { contextHint } from './operations/context-hint.ts';
import { channelOf, operations } from './operations/index.ts';
import type { Pushes, Subscriptions } from './operations/pushes.ts';
import { type Shape, shaped, text } from './operations/shapes.ts';

const hear = <Channel extends keyof Pushes>(
  channel: Channel,
  listener: (payload: Pushes[Channel]) => void,
): (() => void) => {
  const heard = (_event: unknown, payload: Pushes[Channel]): void => listener(payload);
  ipcRenderer.on(channel, heard);
  return () => {
    ipcRenderer.removeListener(channel, heard);
  };
};

const subscriptions: Subscriptions = {
  onUpdateReady: (callback) => hear('vtr:update-ready', (version) => callback(text(version))),
  onUpdateNote: (callback) =>
    hear('vtr:update-note', (note) =>
      callback({ version: text(note?.version), going: Boolean(note?.going), why: text(note?.why) }),
    ),
  onPrinted: (callback) => hear('vtr:printed', (words) => callback(text(words))),
  onMenuCompose: (callback) => hear('vtr:menu-compose', (prefill) => callback(prefill ?? null)),
  onMenuSettings: (callback) => hear('vtr:menu-settings', () => callback()),
  onMenuCommand: (callback) => hear('vtr:menu-command', (name) => callback(text(name))),
  onContextAction: (callback) => hear('vtr:context-action', (chosen) => callback(chosen ?? {})),
  onShowCourt: (callback) => hear('vtr:show-court', callback),
  onShowMeeting: (callback) => hear('vtr:show-meeting', callback),
  onCalendarChanged: (callback) => hear('vtr:calendar-changed', callback),
  onMailArrived: (callback) => hear('vtr:mail-arrived', callback),
  onFolderLost: (callback) => hear('vtr:folder-lost', (folder) => callback(text(folder))),
  onFetchTrouble: (callback) => hear('vtr:fetch-trouble', (why) => callback(text(why))),
  onSyncProgress: (callback) => hear('vtr:sync-progress', callback),
  onDraftTrouble: (callback) => hear('vtr:draft-trouble', (trouble) => callback(trouble ?? {})),
  onBookProgress: (callback) => hear('vtr:book-progress', (share) => callback(Number(share))),
  onAttached(callback) {
    const attached = hear('vtr:attached', (account) => callback({ ok: true, ...account }));
    const failed = hear('vtr:attach-failed', (refusal) => callback({ ok: false, ...refusal }));
    return () => {
      attached();
      failed();
    };
  },
};

const ask = (name: string, shapes: readonly Shape<unknown>[], given: unknown[]): Promise<unknown> =>
  ipcRenderer.invoke(channelOf(name), ...shaped(shapes, given));

const asked = Object.entries(operations).map(([name, shapes]) => [
  name,
  (...given: unknown[]) => ask(name, shapes, given),
]);

async function pathsOf(dropped: readonly File[]): Promise<string[]> {
  const paths: string[] = [];
  for (const file of dropped) {
    try {
      paths.push(await webUtils.getPathForFile(file));
    } catch {
      // Dragged from a web page or out of another program: it has no place on disk.
    }
  }
  return paths.filter((path) => path !== '');
}

contextBridge.exposeInMainWorld('vtr', {
  ...Object.fromEntries(asked),
  ...subscriptions,
  contextHint: (hint: unknown) => ipcRenderer.send('vtr:context-hint', contextHint(hint)),
  attachDropped: async (dropped: unknown) =>
    ask('attachDropped', operations.attachDropped, [await pathsOf(Array.isArray(dropped) ? dropped : [])]),
});
