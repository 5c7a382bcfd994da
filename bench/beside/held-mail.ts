/*
 * Fills a store with a hundred thousand messages, times searches in it, and then measures how long
 * the main thread is held up while twenty thousand messages are fetched, renamed, renumbered and
 * deleted. During each of these jobs `held` plays a person at work, whose timer asks the store for
 * folders and threads and changes a star. The jobs share one store and must keep their order: the
 * fetch fills the folder, the rename calls it `Old`, and the later ones look for it under that
 * name.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Store } from '@veltrane/desktop-core';
import { SyncEngine } from '../../src/sync/engine.ts';
import { fillStore, UIDVALIDITY } from '../filled-store.ts';
import { OWNER } from '../made-up-mail.ts';
import { median, report } from './report.ts';
import { connected, withServer } from './served-mail.ts';

// With a hundred thousand messages held: searching them, and how long windows wait while a fifth as many change.

const HELD = 100_000;
const CHANGED = { folder: 'Work', messages: 20_000 };
const RUNS = 15;
const LIMIT = 201;
const QUERIES = ['meeting', 'the', 'karasol', 'the to', '"please thanks"', 'th'];
/** The folders and counts beside a list, one page of it, and a mark: what a person at work asks of the store. */
const WORK_EVERY_MS = 20;

const home = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
const store = new Store(join(home, 'mail.db'));
const accountId = store.addAccount(OWNER);
const place = { accountId, folder: CHANGED.folder };

function searches(): void {
  // The least a search could cost: the same full-text table asked directly, without what
  // `store.search` adds.
  const bare = store.db.prepare(
    'SELECT rowid FROM message_search WHERE message_search MATCH ? ORDER BY rowid DESC LIMIT ?',
  );
  const time = (ask: () => unknown) => {
    const started = performance.now();
    ask();
    return performance.now() - started;
  };
  for (const query of QUERIES) {
    // A star after each word makes it match as a beginning: `the to` becomes `the* to*`. A quoted
    // query stays as it is, since it is a phrase.
    const words = query.startsWith('"') ? query : query.replace(/\w+/g, '$&*');
    // Each row holds one run of both ways, close in time, so that a disturbance is likely to
    // strike both. The medians are then taken by column.
    const figures = Array.from({ length: RUNS }, () => [
      time(() => store.search({ accountId, query, limit: LIMIT })),
      time(() => bare.all(words, LIMIT)),
    ]);
    const [ours, least] = [0, 1].map((column) => median(figures.map((row) => row[column] ?? Number.NaN)));
    report(
      `searching ${query}`,
      `${ours?.toFixed(1)} ms`,
      `under 5 ms, or 1.5 times the bare index: ${least?.toFixed(1)} ms`,
    );
  }
}

async function held(what: string, work: () => Promise<unknown>): Promise<void> {
  let longest = 0;
  let busiest = 0;
  let last = performance.now();
  let cpu = process.threadCpuUsage();
  let run = 0;
  // Closes one stretch and opens the next. `threadCpuUsage(cpu)` answers the microseconds used
  // since `cpu` was taken, hence the division by 1000.
  const note = (waited: number) => {
    longest = Math.max(longest, waited);
    const { user, system } = process.threadCpuUsage(cpu);
    busiest = Math.max(busiest, (user + system) / 1000);
    last = performance.now();
    cpu = process.threadCpuUsage();
  };
  // A turn that came late was held up by the one before it; its own questions count too.
  const person = setInterval(() => {
    // Only the lateness counts: a turn that begins 65 ms after the last note, where 20 were due,
    // has waited 45 ms.
    note(performance.now() - last - WORK_EVERY_MS);
    store.folders({ accountId });
    const rows = store.threads({ accountId, state: 'yours', limit: LIMIT });
    // With no rows the remainder is NaN and `row` undefined, so nothing is starred.
    const row = rows[run % rows.length];
    run += 1;
    if (row) store.setStarred({ accountId, threadId: row.threadId, starred: !row.starred });
    note(performance.now() - last);
  }, WORK_EVERY_MS);
  const started = performance.now();
  await work();
  const seconds = (performance.now() - started) / 1000;
  // A pause at the very end of the work shows only when the next turn comes late, so the timer has
  // to live a little longer.
  await pause(2 * WORK_EVERY_MS);
  clearInterval(person);
  report(`longest pause while ${what} (${seconds.toFixed(0)} s)`, `${longest.toFixed(0)} ms`, 'under 50 ms');
  // The rest is waiting: for the store, or for a processor that others use.
  report('  most that this thread itself worked at a stretch', `${busiest.toFixed(0)} ms`);
}

async function untilNothingIsOwed(): Promise<void> {
  // Work that is owed stands as rows in this table; the loop ends once a look finds none. The
  // pause between looks leaves the thread free for the timer in `held`.
  while (store.sql('SELECT 1 FROM long_work').get()) await pause(WORK_EVERY_MS);
}

try {
  fillStore(store, accountId, HELD);
  searches();
  const many = CHANGED.messages.toLocaleString('en');
  // The connection is made before `held` starts its clock, so signing in is not part of the
  // figure.
  await withServer([CHANGED], (address) =>
    connected(address, (client) =>
      held(`${many} are fetched`, () => new SyncEngine({ store, client, accountId }).syncFolder(CHANGED.folder)),
    ),
  );
  await held(`${many} are renamed`, async () => {
    store.owe({ kind: 'rename-folder', accountId, from: CHANGED.folder, to: 'Old' });
    await store.whenFree(place);
  });
  await held(`${many} are numbered afresh`, async () => {
    store.applyUidValidity({ accountId, folder: 'Old', uidvalidity: UIDVALIDITY + 1 });
    await store.whenFree({ accountId, folder: 'Old' });
  });
  const uids = Array.from({ length: CHANGED.messages }, (_, index) => index + 1);
  await held(`${many} are deleted and cleared up`, async () => {
    store.owe({ kind: 'drop-messages', accountId, folder: 'Old', uids });
    await untilNothingIsOwed();
  });
} finally {
  store.close();
  rmSync(home, { recursive: true });
}
