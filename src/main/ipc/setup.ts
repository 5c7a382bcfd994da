/*
 * Copies the person's setup to a file and brings it back from one. Saving asks for a place,
 * gathers the parts, turns them into text and writes it; bringing back picks a file, checks its
 * size, parses it and applies it. Both refuse to run during a check, and both end quietly when the
 * dialog is cancelled.
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal } from '@veltrane/desktop-core';
import type { SetupOperations } from '../../bridge/operations/setup.ts';
import { app } from '../../shell/index.ts';
import { restartPoll } from '../background/poll.ts';
import { readPicked } from '../files/read-picked.ts';
import { writeWhole } from '../files/write-whole.ts';
import { built, frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import { applySetup } from '../setup-file/apply.ts';
import { buildSetup, writeSetup } from '../setup-file/build.ts';
import { FILE_NAME, LARGEST_FILE, readSetup, type SetupParts } from '../setup-file/format.ts';
import { saidAfter, saidOfUnreadable } from '../setup-file/said-after.ts';
import { CHECKING } from '../switches.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import { fileFault, type HandlersOf } from './handlers.ts';

const filters = [{ name: 'Mail setup', extensions: ['json'] }];

/**
 * A function, so the services are looked up when a request comes and not while this module loads.
 */
const parts = (): SetupParts => ({
  mailbox: built('mailbox'),
  contacts: built('contacts'),
  calendar: built('calendar'),
  subscriptions: frame.subscriptions,
});

/** Says why it ended half-way, and on a line of its own what to do. */
function endedHalfWay(failure: unknown): Refusal {
  // A failure known as a file fault lends its own message. Any other is logged, because the person
  // gets only the general sentence.
  const fault = fileFault(failure);
  if (!fault) tagged('setup')('bringing it back ended half-way:', messageOf(failure));
  const reason = fault?.message ?? 'Not all of your setup could be brought back.';
  return new Refusal('NOT_WHOLE', `${reason}\nWhat came back stays. Bring the file back again for the rest.`);
}

export const setupHandlers: HandlersOf<SetupOperations> = {
  async saveSetup() {
    // Stands before the dialog, so a check never waits for someone to answer one.
    if (CHECKING) return { saved: false, why: 'Nothing is saved while a check runs behind the screen.' };
    const path = await askWhereToSave({
      title: 'Copy your Mail setup to a file',
      defaultPath: join(app.getPath('documents'), FILE_NAME),
      filters,
    });
    if (!path) return { saved: false };
    const setup = await buildSetup(parts());
    const { text, hasPhotographs } = writeSetup(setup);
    await writeWhole(path, text);
    return { saved: true, hasPhotographs, unreadable: saidOfUnreadable(setup.unreadable) };
  },
  async bringSetupBack() {
    if (CHECKING) return { brought: false, why: 'Nothing is brought back while a check runs behind the screen.' };
    const [path] = await askForFiles({
      title: 'Bring back your Mail setup',
      filters,
      properties: ['openFile'],
    });
    if (!path) return { brought: false };
    // One that is gone is said so when it is read.
    const size = await stat(path).then(
      (file) => file.size,
      () => 0,
    );
    // A failed `stat` counts as size 0 and passes here, which leaves the error to the read. A file
    // of exactly `LARGEST_FILE` passes too.
    if (size > LARGEST_FILE) throw new Refusal('TOO_BIG', 'That file is too big to be a Mail setup.');
    const setup = readSetup((await readPicked(path)).toString('utf8'));
    // Parsing is over by now, so only a failure while applying becomes "half-way". The poll
    // restarts after success and failure alike, since a pace may already have been applied.
    const done = await applySetup(setup, parts())
      .catch((failure) => Promise.reject(endedHalfWay(failure)))
      // The file may carry another pace.
      .finally(restartPoll);
    return { brought: true, done, said: saidAfter(done) + saidOfUnreadable(setup.unreadable) };
  },
};
