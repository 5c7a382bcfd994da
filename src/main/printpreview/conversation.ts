import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import type { PrintShown } from '../../bridge/operations/windows.ts';
import type { BrowserWindow } from '../../shell/index.ts';
import { built } from '../frame.ts';
import { CHECKING } from '../switches.ts';
import { createMessageWindow, type MessageWindowOptions } from '../windows/window.ts';
import { show } from './index.ts';
import { WORDS } from './words.ts';

/** Altogether, for every page of the conversation. Nobody waits for a check, whose machine may be busy with others. */
export const DRAWING_MS = CHECKING ? 60_000 : 15_000;
/** A page asks for its conversation only after it has loaded. */
const LEAST_MS = 600;
const LOOK_AGAIN_MS = 50;

/**
 * A page that shows one conversation sets `data-drawn` on its root element once everything stands on it, pictures
 * included; also when there is nothing to show. Paper takes no later additions.
 */
const HAS_DRAWN = `'drawn' in document.documentElement.dataset`;

/** Draws a conversation in windows that nobody sees, and opens the Print window on the result. */
export async function printConversation(
  accountId: number,
  threadId: string | null,
  title: string,
): Promise<PrintShown> {
  if (!threadId) return { shown: false, why: 'Open a conversation first.' };
  const subject = title || 'Message';
  const messages = built('mailbox').conversation(accountId, threadId).length;
  const drawings = versionsOf(messages).map(({ key, label, only }) => ({
    key,
    label,
    window: createMessageWindow({ accountId, threadId, title: subject, hidden: true, only }),
  }));
  const release = (): void => {
    for (const { window } of drawings) if (!window.isDestroyed()) window.destroy();
  };

  const drawn = Promise.all(drawings.map(({ window }) => untilDrawn(window))).then(() => true);
  const inTime = await Promise.race([drawn, pause(DRAWING_MS, false, { ref: false })]).catch(() => false);
  if (!inTime) {
    release();
    return { shown: false, why: WORDS.cannotDraw };
  }
  const versions = drawings.map(({ window, ...version }) => ({ ...version, from: window.webContents }));
  return show({ versions, subject, onClosed: release });
}

interface Version extends Pick<MessageWindowOptions, 'only'> {
  key: string;
  label: string;
}

function versionsOf(messages: number): Version[] {
  if (messages < 2) return [{ key: 'all', label: '' }];
  return [
    { key: 'one', label: 'This email', only: 'latest' },
    { key: 'all', label: `All ${messages}` },
  ];
}

/** Fails when the window goes first. */
async function untilDrawn({ webContents }: BrowserWindow): Promise<void> {
  await once(webContents, 'did-finish-load');
  await pause(LEAST_MS);
  while (!(await webContents.executeJavaScript(HAS_DRAWN))) await pause(LOOK_AGAIN_MS);
}
