import { type IpcMainInvokeEvent, ipcMain } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { frame } from '../frame.ts';
import { actionHandlers } from './actions.ts';
import { appHandlers } from './app.ts';
import { draftHandlers } from './drafts.ts';
import { type HandlersOf, safely } from './handlers.ts';
import { identityHandlers } from './identities.ts';
import { mailboxHandlers } from './mailboxes.ts';
import { BARE_ANSWERS, channelOf, type OperationName, type Operations, operations } from './operations/index.ts';
import { shaped } from './operations/shapes.ts';
import { readingHandlers } from './reading.ts';
import { sendingHandlers } from './sending.ts';

const handlers: HandlersOf<Operations> = {
  ...actionHandlers,
  ...appHandlers,
  ...draftHandlers,
  ...identityHandlers,
  ...mailboxHandlers,
  ...readingHandlers,
  ...sendingHandlers,
};

/** Every channel of the program. None is registered anywhere else. */
export function registerIpc(): void {
  const bare = new Set<string>(BARE_ANSWERS);
  for (const name of Object.keys(operations) as OperationName[]) {
    const answer = (event: IpcMainInvokeEvent, ...sent: unknown[]): unknown => {
      refuseStrangers(event);
      // Shapes and handlers agree, name by name; a loop over the names cannot show that to the compiler.
      return Reflect.apply(handlers[name], handlers, [...shaped(operations[name], sent), event.sender]);
    };
    ipcMain.handle(channelOf(name), bare.has(name) ? answer : safely(answer));
  }
  ipcMain.on('vtr:context-hint', (event, hint: unknown) => {
    refuseStrangers(event);
    frame.lastContextHint = typeof hint === 'object' && hint !== null ? { kind: 'none', ...hint } : { kind: 'none' };
  });
}

/** Our pages have no frames in them, so the page's own address says who asks. */
function refuseStrangers({ sender }: Pick<IpcMainInvokeEvent, 'sender'>): void {
  if (!sender.getURL().startsWith(pageUrl(''))) throw new Error('Only the pages of this program may ask.');
}
