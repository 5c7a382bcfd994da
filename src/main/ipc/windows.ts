/*
 * Opens a conversation in a window of its own and passes on printing. `frame.messageWindows` holds
 * each such window until it closes.
 */
import type { WindowOperations } from '../../bridge/operations/windows.ts';
import { openExternally } from '../desktop/open-externally.ts';
import { frame } from '../frame.ts';
import { printConversation } from '../printpreview/conversation.ts';
import { services } from '../services.ts';
import { createMessageWindow } from '../windows/window.ts';
import type { HandlersOf } from './handlers.ts';

const LONGEST_TITLE = 120;

export const windowHandlers: HandlersOf<WindowOperations> = {
  openMessageWindow(accountId, threadId, title) {
    // An empty title becomes "Message"; one of 130 characters is cut to 120.
    const window = createMessageWindow({ accountId, threadId, title: (title || 'Message').slice(0, LONGEST_TITLE) });
    frame.messageWindows.add(window);
    window.on('closed', () => frame.messageWindows.delete(window));
    // Spelling, editing, links and copying work in it. No item acts on a message.
    services.installContextMenu(window, {
      // A last hint of any other kind counts as none, so only links get their items.
      hint: () => (frame.lastContextHint.kind === 'link' ? frame.lastContextHint : null),
      openExternal: openExternally,
    });
    return { opened: true };
  },
  printMessage: printConversation,
};
