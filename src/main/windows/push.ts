import type { Pushes } from '../../bridge/operations/pushes.ts';
import type { BrowserWindow, WebContents } from '../../shell/index.ts';
import { frame } from '../frame.ts';

export interface Push {
  channel: keyof Pushes;
  payload: unknown;
}

/** A person asked for these, so they wait for a page that is still loading. The others only say that things changed. */
const WAIT_FOR_PAGE: ReadonlySet<keyof Pushes> = new Set([
  'vtr:menu-compose',
  'vtr:menu-settings',
  'vtr:show-court',
  'vtr:show-meeting',
]);

/** Tells the main window's page. Without a window it is dropped: nothing waits for an answer. */
export function send<Channel extends keyof Pushes>(channel: Channel, payload: Pushes[Channel]): void {
  const window = frame.mainWindow;
  if (!window || window.isDestroyed()) return;
  if (frame.heldPushes && WAIT_FOR_PAGE.has(channel)) frame.heldPushes.push({ channel, payload });
  else window.webContents.send(channel, payload);
}

/** Tells the page that asked, and only while it is there. */
export function answerTo<Channel extends keyof Pushes>(
  asker: WebContents,
  channel: Channel,
  payload: Pushes[Channel],
): void {
  if (!asker.isDestroyed()) asker.send(channel, payload);
}

/** Tells every mail window: a message window has a composer of its own. */
export function broadcast<Channel extends keyof Pushes>(channel: Channel, payload: Pushes[Channel]): void {
  send(channel, payload);
  for (const window of frame.messageWindows) {
    if (!window.isDestroyed()) window.webContents.send(channel, payload);
  }
}

/** From here on `window` is the main window, and what a person asks for waits until its page has loaded. */
export function holdUntilLoaded(window: BrowserWindow): void {
  const held: Push[] = [];
  frame.heldPushes = held;
  window.webContents.once('did-finish-load', () => {
    if (frame.heldPushes !== held) return;
    frame.heldPushes = null;
    for (const { channel, payload } of held) window.webContents.send(channel, payload);
  });
}
