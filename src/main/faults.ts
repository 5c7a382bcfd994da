import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import { type CrashReport, CrashReporter, explainFileFault } from '@veltrane/desktop-core';
import { app, dialog } from '../shell/index.ts';
import { frame } from './frame.ts';
import { messageOf } from './log.ts';
import { crashLogPath, storePath } from './places.ts';

/** Reports stay on this computer, one JSON object a line, until the person deletes them. There is no sender. */
export function initCrashReporter(file = crashLogPath()): CrashReporter {
  frame.reporter = new CrashReporter({
    appName: 'VeltraneEmail',
    appVersion: app.getVersion(),
    writer: (report) => appendFileSync(file, `${JSON.stringify(report)}\n`),
    // A file that another program has locked must fail here: the page then says that the reports are still there.
    clear: () => rmSync(file, { force: true }),
    kept: keptReports(file),
  });
  return frame.reporter;
}

function keptReports(file: string): CrashReport[] {
  try {
    const lines = readFileSync(file, 'utf8').split('\n').filter(Boolean);
    return lines.map((line): CrashReport => JSON.parse(line));
  } catch {
    // There are none, or the last one was cut short: the next report is told of again.
    return [];
  }
}

/** Never the whole object: a request that failed can carry what it was sent with. */
const whatFailed = (failure: unknown): unknown => (failure instanceof Error ? failure.stack : failure);

/** Printed as well as recorded: a failure that nobody waits for would otherwise be silent. */
export function watchFaults(): void {
  process.on('uncaughtException', (failure) => {
    console.error('[main] uncaught failure:', whatFailed(failure));
    frame.reporter?.record(failure, { where: 'main', fatal: true });
    app.exit(1);
  });
  process.on('unhandledRejection', (failure) => {
    console.error('[main] unhandled rejection:', whatFailed(failure));
    frame.reporter?.record(failure, { where: 'main' });
  });
}

/** Says why the program cannot start and ends it. The box is the system's: perhaps no window can be built. */
export function bootFailed(failure: unknown): void {
  frame.reporter?.record(failure, { where: 'boot', fatal: true });
  console.error('[main] boot failed:', whatFailed(failure));
  try {
    const known = explainFileFault(failure, storePath());
    dialog.showErrorBox(
      'Mail could not start',
      known?.message ?? `${messageOf(failure)}\n\nPlease send this message to support.`,
    );
  } catch {
    // Said on the error stream already.
  }
  app.exit(1);
}
