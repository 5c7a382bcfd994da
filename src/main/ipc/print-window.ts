import type { PrintWindowOperations } from '../../bridge/operations/print-window.ts';
import * as printpreview from '../printpreview/index.ts';
import { BEHIND } from '../switches.ts';
import { send } from '../windows/push.ts';
import type { HandlersOf } from './handlers.ts';

export const printWindowHandlers: HandlersOf<PrintWindowOperations> = {
  async print(choice, bar) {
    const outcome = await printpreview.printFrom(bar, { behind: BEHIND, choice });
    // The Print window has closed by now, so the main window says where the pages went.
    if (outcome.ok) send('vtr:printed', outcome.said);
    return outcome;
  },
  cancel: (bar) => printpreview.cancelFrom(bar),
  choose: (key, bar) => printpreview.chooseFrom(bar, key),
  printers: (bar) => printpreview.printersFrom(bar),
};
