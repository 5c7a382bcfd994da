/*
 * Measures the store by itself, with no program or window around it. Mail is first written in
 * chunks, then lists and searches are timed over what was written, and the rare deeds come last
 * because they move and discard a whole folder. The parts share one store, so a change made by one
 * is seen by those after it, such as the conversations that the lists mark as done. Results go to
 * the console as text.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Store } from '@veltrane/desktop-core';
import { putMail } from './filled-store.ts';
import { type MadeUpMail, madeUpMail, OWNER } from './made-up-mail.ts';

/** `node bench/store.ts [messages]`: what the store takes on this machine, with as much mail as ten busy years. */
const MESSAGES = Number(process.argv[2] ?? 100_000);
const CHUNK = 50;
const RUNS = 15;
const skipFolders = ['Trash', 'Junk'];

const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
const path = join(folder, 'mail.db');
const store = new Store(path);
try {
  const accountId = store.addAccount(OWNER);
  await storing(accountId);
  console.log(`\n${'milliseconds'.padEnd(58)}first   median  longest`);
  lists(accountId);
  searches(accountId);
  rareDeeds(accountId);
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}

async function storing(accountId: number): Promise<void> {
  const writes: number[] = [];
  const turns: number[] = [];
  let chunk: MadeUpMail[] = [];
  for (const mail of madeUpMail(MESSAGES)) {
    chunk.push(mail);
    if (chunk.length < CHUNK) continue;
    const held = chunk;
    writes.push(timed(() => putMail(store, accountId, held)));
    chunk = [];
    // What the store does between the writes is part of storing.
    for (let turn = 0; turn < 3; turn += 1) {
      // Waiting for the next turn lets work that the store has queued run, so the time until
      // control returns is the time that work took.
      const started = performance.now();
      await nextTurn();
      turns.push(performance.now() - started);
    }
    // The page reads the list again while mail comes in.
    if (writes.length % 20 === 0) store.threadCounts({ accountId, skipFolders });
  }
  const total = [...writes, ...turns].reduce((sum, time) => sum + time, 0);
  console.log(`${MESSAGES} messages, ${(statSync(path).size / 1e6).toFixed(0)} MB`);
  // Messages written, divided by the seconds spent on writes and turns together: 2000 chunks in
  // 50,000 ms make 2000 a second.
  console.log(`stored and indexed: ${((writes.length * CHUNK * 1000) / total).toFixed(0)} a second`);
  console.log(`a chunk of ${CHUNK}: ${spread(writes)}`);
  // Turns of a millisecond or less had next to nothing to do and would pull the median towards
  // zero.
  console.log(`a turn of upkeep: ${spread(turns.filter((time) => time > 1))}`);
}

/**
 * A share is turned into a position in the sorted times: of 2000 values, 0.5 takes index 999, 0.95
 * takes 1899 and 1 takes the last, 1999.
 */
function spread(times: number[]): string {
  const sorted = times.toSorted((one, other) => one - other);
  const at = (share: number) => sorted[Math.floor((sorted.length - 1) * share)]?.toFixed(0);
  return `median ${at(0.5)} ms, 95 % ${at(0.95)} ms, 99 % ${at(0.99)} ms, longest ${at(1)} ms`;
}

function lists(accountId: number): void {
  const page = { accountId, skipFolders, limit: 201 };
  // Timed as one deed. Only the conversations are returned, so the number printed beside the name
  // counts those and not the folders.
  measure('folders, counts and 200 conversations of a court', () => {
    store.folders({ accountId });
    store.threadCounts(page);
    store.snoozedCount(page);
    return store.threads({ ...page, state: 'yours' });
  });
  measure('200 conversations of every court', () => store.threads(page));
  measure('200 conversations of the inbox', () => store.threads({ accountId, folder: 'INBOX', limit: 201 }));
  for (const sort of ['old', 'waiting', 'sender', 'subject']) {
    measure(`a court sorted by ${sort}`, () => store.threads({ ...page, state: 'yours', sort }));
  }
  // Read once, outside the timing. Each run takes another id from the end, so no conversation is
  // marked twice.
  const threadIds = store.threads(page).map((row) => row.threadId);
  measure('marking a conversation Done, and the list after it', () => {
    store.setDone({ accountId, threadId: threadIds.pop() ?? '', done: true });
    return store.threads(page);
  });
  measure('recently done', () => store.recentlyDone({ accountId }));
}

function searches(accountId: number): void {
  // From very frequent words and single letters to a phrase, filters and names that no made-up
  // sender bears. A search that finds nothing takes its own path through the index, so both kinds
  // are timed.
  const queries = [
    'the',
    't',
    'ka',
    'the to',
    '"the to"',
    'karasol',
    'from:person12',
    'from:nobody',
    'from:иван',
    'subject:kalo',
    'the from:nobody',
    'the is:unread',
    'the in:archive has:attachment',
    'the after:2023-01-01 before:2023-02-01',
  ];
  for (const query of queries) measure(`search ${query}`, () => store.search({ accountId, query, limit: 201 }));
}

/** What happens to a large folder or mailbox once in a while, each in one piece. */
function rareDeeds(accountId: number): void {
  // In IMAP a new UIDVALIDITY makes the uids held for a folder void. The folder is given number 1
  // here, so that number 2 further down counts as a change.
  const inbox = { accountId, folder: 'Archive', uidvalidity: 1 };
  store.applyUidValidity(inbox);
  const held = store.folders({ accountId }).find((row) => row.name === 'Archive')?.total ?? 0;
  const rename = store.db.prepare('UPDATE messages SET folder = ? WHERE account_id = ? AND folder = ?');
  console.log(`\nonce in a while, with ${held} messages in the folder:`);
  // Run a single time, since a deed such as discarding the folder cannot be repeated on the same
  // data.
  const once = (name: string, deed: () => void) => console.log(`  ${name}: ${timed(deed).toFixed(0)} ms`);
  once('rename it', () => rename.run('Old', accountId, 'Archive'));
  once('the first list after that', () => store.threadCounts({ accountId }));
  // Moves the messages back without timing it, because the discard below works on Archive.
  rename.run('Archive', accountId, 'Old');
  once('discard it under new numbers', () => store.applyUidValidity({ ...inbox, uidvalidity: 2 }));
  once('the first list after that', () => store.threadCounts({ accountId }));
  once('scrub', () => store.scrub());
}

/**
 * The first run is shown separately, as it may find caches still cold, but it also stays in the
 * median and the longest. The row count comes from the last run.
 */
function measure(name: string, ask: () => unknown[]): void {
  let rows = 0;
  const times = Array.from({ length: RUNS }, () =>
    timed(() => {
      rows = ask().length;
    }),
  );
  const first = times[0] ?? 0;
  const sorted = times.toSorted((one, other) => one - other);
  const figures = [first, sorted[RUNS >> 1] ?? 0, sorted.at(-1) ?? 0].map((time) => time.toFixed(1).padStart(7));
  console.log(`${`${name} (${rows})`.padEnd(55)}${figures.join('  ')}`);
}

/**
 * Suits synchronous work only: a promise would be timed until it is returned, not until it
 * settles.
 */
function timed(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}
