/*
 * Checks the store, the updater and the start-up hello in this process, one after the other, and
 * returns what the report sums up. The three share just that report; the store works on a
 * temporary database and the hello on a temporary folder. A call that throws is handed to the
 * report and skips whatever was still to come, but the sum is still returned.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SCHEMA_VERSION, Store } from '@veltrane/desktop-core';
import { app } from '../../shell/index.ts';
import { ACCOUNT_SERVICE } from '../config.ts';
import { Updater } from '../updates/check.ts';
import { Hello } from '../updates/hello.ts';
import { Report } from './report.ts';
import { INBOX } from './seed-messages.ts';

const BODY = 'smoke test body';

/** Proves without a window that a release can start: the store works and nothing counts this run as an install. */
export async function smokeTest(): Promise<number> {
  const report = new Report();
  try {
    checkStore(report);
    checkUpdater(report);
    // Without the await, a rejection would escape the catch and the sum would be taken too early.
    await checkHello(report);
  } catch (failure) {
    report.threw(failure);
  }
  return report.sum();
}

function checkStore(report: Report): void {
  const file = join(tmpdir(), `vtr-smoke-${process.pid}.db`);
  const removeFiles = (): void => {
    // SQLite in WAL mode keeps two more files beside the database. With force, a missing one is no
    // error.
    for (const ending of ['', '-wal', '-shm']) rmSync(file + ending, { force: true });
  };
  // Process numbers come round again: a run that was cut short may have left files of this name.
  removeFiles();
  const store = new Store(file, { accountServices: [ACCOUNT_SERVICE] });
  report.say(true, 'store opens', file);
  const { version } = store.db.prepare('SELECT version FROM schema_version').get() as { version: number };
  report.say(version === SCHEMA_VERSION, 'migrations applied', `schema v${version}`);

  const accountId = store.addAccount('smoke@localhost');
  const blobHash = store.putBlob(Buffer.from(BODY));
  store.putMessage({ accountId, ...INBOX, uid: 1, blobHash, bodyComplete: true });
  store.markComplete({ accountId, ...INBOX, lo: 1, hi: 1 });
  report.say(store.getBlob(blobHash)?.toString() === BODY, 'blob round-trips');
  report.say(store.verifyBlob(blobHash).ok, 'blob integrity verifies');
  // Only 1 to 1 was marked complete, so asking for 1 to 5 must leave 2 to 5. The comparison is by
  // text, so the order of the keys counts too.
  const gaps = JSON.stringify(store.missingRanges({ accountId, ...INBOX, lo: 1, hi: 5 }));
  report.say(gaps === '[{"lo":2,"hi":5}]', 'range tracking finds the gap', gaps);
  const { mail, ai } = store.attachment.capabilities;
  report.say(mail && !ai, 'free tier: mail yes, AI no');

  // Closed first, because Windows does not delete a file that is still open.
  store.close();
  removeFiles();
}

function checkUpdater(report: Report): void {
  const updater = new Updater({ currentVersion: app.getVersion() });
  updater.start();
  const { state } = updater.status();
  updater.stop();
  report.say(state !== 'disabled', 'updates are on, because a release key is pinned', state);
}

async function checkHello(report: Report): Promise<void> {
  // A new, empty folder: an install.json found in it later can only come from this run.
  const dir = mkdtempSync(join(tmpdir(), 'vtr-smoke-hello-'));
  const hello = new Hello({ dir, version: app.getVersion() });
  hello.start();
  // Asked for outright, so that the refusal and its reason can be read.
  const { sent, reason } = await hello.send();
  report.say(
    !hello.enabled && !sent && reason === 'disabled',
    '⛔ the start-up hello is off in a test run, so smoke tests never pad the install count',
    reason,
  );
  report.say(
    !existsSync(join(dir, 'install.json')),
    '⛔ and no install id was minted for a run that is not an install',
  );
  hello.stop();
  rmSync(dir, { recursive: true });
}
