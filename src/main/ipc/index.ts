import { contextHint } from '../../bridge/operations/context-hint.ts';
import {
  BARE_ANSWERS,
  channelOf,
  type OperationName,
  type Operations,
  operations,
  SHOWS_EVERYWHERE,
} from '../../bridge/operations/index.ts';
import {
  type PrintWindowOperations,
  printWindowChannel,
  printWindowOperations,
} from '../../bridge/operations/print-window.ts';
import { type Shape, shaped } from '../../bridge/operations/shapes.ts';
import { type IpcMainInvokeEvent, ipcMain } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { lookAgain } from '../background/look-again.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import { actionHandlers } from './actions.ts';
import { addressBookHandlers } from './address-book.ts';
import { aiHandlers } from './ai.ts';
import { appHandlers } from './app.ts';
import { calendarHandlers } from './calendar.ts';
import { draftHandlers } from './drafts.ts';
import { feedHandlers } from './feeds.ts';
import { fetchingHandlers } from './fetching.ts';
import { fileHandlers } from './files.ts';
import { type HandlersOf, safely } from './handlers.ts';
import { identityHandlers } from './identities.ts';
import { invitationHandlers } from './invitations.ts';
import { mailboxHandlers } from './mailboxes.ts';
import { newMailHandlers } from './new-mail.ts';
import { preferenceHandlers } from './preferences.ts';
import { printWindowHandlers } from './print-window.ts';
import { readingHandlers } from './reading.ts';
import { sendingHandlers } from './sending.ts';
import { setupHandlers } from './setup.ts';
import { thisComputerHandlers } from './this-computer.ts';
import { updateHandlers } from './updates.ts';
import { windowHandlers } from './windows.ts';

const handlers: HandlersOf<Operations> = {
  ...actionHandlers,
  ...addressBookHandlers,
  ...aiHandlers,
  ...appHandlers,
  ...calendarHandlers,
  ...draftHandlers,
  ...feedHandlers,
  ...fileHandlers,
  ...identityHandlers,
  ...mailboxHandlers,
  ...windowHandlers,
  ...preferenceHandlers,
  ...newMailHandlers,
  ...invitationHandlers,
  ...fetchingHandlers,
  ...readingHandlers,
  ...sendingHandlers,
  ...setupHandlers,
  ...thisComputerHandlers,
  ...updateHandlers,
};

/** Every channel of the program. None is registered anywhere else. */
export function registerIpc(): void {
  const bare = new Set<string>(BARE_ANSWERS);
  const shown = new Set<string>(SHOWS_EVERYWHERE);
  for (const name of Object.keys(operations) as OperationName[]) {
    const handler = answering(operations[name], handlers[name]);
    const answer = shown.has(name) ? thenLookAgain(handler) : handler;
    ipcMain.handle(channelOf(name), bare.has(name) ? answer : safely(answer));
  }
  for (const name of Object.keys(printWindowOperations) as (keyof PrintWindowOperations)[]) {
    ipcMain.handle(printWindowChannel(name), answering(printWindowOperations[name], printWindowHandlers[name]));
  }
  ipcMain.on('vtr:context-hint', (event, hint: unknown) => {
    try {
      if (isOurs(event)) frame.lastContextHint = contextHint(hint);
    } catch (failure) {
      tagged('bridge')('a page sent an unfit hint:', messageOf(failure));
    }
  });
}

/** Shapes and handlers agree, name by name; a loop over the names cannot show that to the compiler. */
const answering =
  (shapes: readonly Shape<unknown>[], handler: (...given: never[]) => unknown) =>
  (event: IpcMainInvokeEvent, ...sent: unknown[]): unknown => {
    if (!isOurs(event)) throw new Error('Only the pages of this program may ask.');
    return Reflect.apply(handler, undefined, [...shaped(shapes, sent), event.sender]);
  };

/** Also after a refusal: part of it can have been done. */
const thenLookAgain =
  (answer: ReturnType<typeof answering>): typeof answer =>
  async (...asked) => {
    try {
      return await answer(...asked);
    } finally {
      lookAgain();
    }
  };

/** Our pages have no frames in them, so the page's own address says who asks. */
const isOurs = ({ sender }: Pick<IpcMainInvokeEvent, 'sender'>): boolean => sender.getURL().startsWith(pageUrl(''));
