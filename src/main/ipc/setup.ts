import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal } from '@veltrane/desktop-core';
import type { SetupOperations } from '../../bridge/operations/setup.ts';
import { app } from '../../shell/index.ts';
import { restartPoll } from '../background/poll.ts';
import { writeWhole } from '../files/write-whole.ts';
import { built, frame } from '../frame.ts';
import { applySetup } from '../setup-file/apply.ts';
import { buildSetup, writeSetup } from '../setup-file/build.ts';
import { FILE_NAME, LARGEST_FILE, readSetup, type SetupParts } from '../setup-file/format.ts';
import { saidAfter } from '../setup-file/said-after.ts';
import { CHECKING } from '../switches.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import type { HandlersOf } from './handlers.ts';

const filters = [{ name: 'Mail setup', extensions: ['json'] }];

const parts = (): SetupParts => ({
  mailbox: built('mailbox'),
  contacts: built('contacts'),
  calendar: built('calendar'),
  subscriptions: frame.subscriptions,
});

export const setupHandlers: HandlersOf<SetupOperations> = {
  async saveSetup() {
    if (CHECKING) return { saved: false, why: 'Nothing is saved while a check runs behind the screen.' };
    const path = await askWhereToSave({
      title: 'Copy your Mail setup to a file',
      defaultPath: join(app.getPath('documents'), FILE_NAME),
      filters,
    });
    if (!path) return { saved: false };
    const { text, hasPhotographs } = writeSetup(await buildSetup(parts()));
    await writeWhole(path, text);
    return { saved: true, hasPhotographs };
  },
  async bringSetupBack() {
    if (CHECKING) return { brought: false, why: 'Nothing is brought back while a check runs behind the screen.' };
    const [path] = await askForFiles({
      title: 'Bring back your Mail setup',
      filters,
      properties: ['openFile'],
    });
    if (!path) return { brought: false };
    if ((await stat(path)).size > LARGEST_FILE) {
      throw new Refusal('TOO_BIG', 'That file is too big to be a Mail setup.');
    }
    const done = await applySetup(readSetup(await readFile(path, 'utf8')), parts());
    // The file may carry another pace.
    restartPoll();
    return { brought: true, done, said: saidAfter(done) };
  },
};
