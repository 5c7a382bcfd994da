import * as printpreview from '../printpreview/index.ts';
import { send } from '../push.ts';
import { BEHIND } from '../switches.ts';
import type { HandlersOf } from './handlers.ts';
import type { PrintWindowOperations } from './operations/print-window.ts';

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
