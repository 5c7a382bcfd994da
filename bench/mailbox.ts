/*
 * Fills a store in a temporary folder and times the handlers behind the page by calling them
 * directly, without a window. The Mailbox is placed in the shared frame before the first handler
 * is called. Lists come first, then searches, single conversations and messages, and at the end
 * the removal of the account. All of them work on the same store, so the thousand messages that
 * arrive halfway are also there for the questions after them. Each result is printed as median,
 * worst time and size.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type SafeStorage, Store, secureStorageBackend } from '@veltrane/desktop-core';
import { frame } from '../src/main/frame.ts';
import { identityHandlers } from '../src/main/ipc/identities.ts';
import { readingHandlers } from '../src/main/ipc/reading.ts';
import { Mailbox } from '../src/main/mailbox/index.ts';
import type { WebContents } from '../src/shell/index.ts';
import { fillStore, putMail, UIDVALIDITY } from './filled-store.ts';
import { madeUpMail, OWNER } from './made-up-mail.ts';

const MESSAGES = 100_000;
const RUNS = 20;
const UPKEEP_MS = 5_000;
/** What lists and searches may take. A message may be as large as its sender made it. */
const LIST = 'up to 50 ms and 256 KB';

/** No handler measured here looks at who asks. */
const page = {} as WebContents;

/** One message whose HTML is about a megabyte of what newsletters are made of. */
function putLargeHtml(store: Store, accountId: number): number {
  const row = (index: number) =>
    `<tr><td style="padding:0 12px;font-family:Arial,sans-serif;color:#333333;font-size:14px;line-height:20px" width="280">` +
    `<a href="https://news.example.net/r/${index}?u=4f1a" style="color:#0a66c2;text-decoration:none">Story ${index}</a>` +
    `<p style="margin:0">Words about the ${index}th thing that happened.</p></td></tr>`;
  // A row is roughly 300 bytes, so 3200 of them come close to a megabyte.
  const html = `<html><body><table>${Array.from({ length: 3200 }, (_, index) => row(index)).join('')}</table></body></html>`;
  // Far above the uids that the made-up mail reaches, which count up from 1 in each folder, so it
  // replaces none of them.
  const uid = 1_000_000;
  const raw = Buffer.from(`Subject: Large\r\nContent-Type: text/html; charset=utf-8\r\n\r\n${html}`);
  const key = { accountId, folder: 'INBOX', uidvalidity: UIDVALIDITY, uid };
  // The blob is stored as part of building the row, because the row records its hash.
  store.putMessage({ ...key, blobHash: store.putBlob(raw), bodyComplete: true, subject: 'Large', html });
  return uid;
}

/** Times the question, and weighs its answer as it would cross to the page. */
async function measure(
  what: string,
  wanted: string,
  ask: (run: number) => unknown,
  prepare: (run: number) => void = () => {},
): Promise<void> {
  const times: number[] = [];
  let bytes = 0;
  for (let run = 0; run < RUNS; run += 1) {
    // Outside the timed stretch, so that storing new mail is not charged to the list that is read
    // after it.
    prepare(run);
    const started = performance.now();
    // Awaiting lets the same code time handlers that answer at once and those that return a
    // promise.
    const answer = await ask(run);
    times.push(performance.now() - started);
    // Weighed after the clock has stopped. The largest answer of all runs is kept.
    bytes = Math.max(bytes, Buffer.byteLength(JSON.stringify(answer)));
  }
  // Without a comparison function, sort would order the numbers as text and put 10 before 9. With
  // 20 runs the median printed below is the eleventh value, at index 10.
  times.sort((one, other) => one - other);
  const figure = (ms = Number.NaN) => `${ms.toFixed(1).padStart(7)} ms`;
  console.log(
    `${what.padEnd(44)}${figure(times[RUNS >> 1])}, worst ${figure(times.at(-1))}, ${(bytes / 1024).toFixed(0).padStart(4)} KB${wanted && ` (wanted: ${wanted})`}`,
  );
}

const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
const store = new Store(join(folder, 'mail.db'));
try {
  const accountId = store.addAccount(OWNER);
  // Says that encryption is unavailable, without asking the keyring of the operating system.
  const noKeyring: SafeStorage = {
    isEncryptionAvailable: () => false,
    encryptString: () => Buffer.alloc(0),
    decryptString: () => '',
  };
  frame.mailbox = new Mailbox({ store, secrets: store.secrets(secureStorageBackend(noKeyring)) });
  const started = performance.now();
  fillStore(store, accountId, MESSAGES);
  const large = putLargeHtml(store, accountId);
  console.log(`${MESSAGES} messages stored in ${((performance.now() - started) / 1000).toFixed(0)} s`);

  const { inbox, searchMail, openMessage, conversation, folders, space } = readingHandlers;
  const everything = { folder: null, sort: 'new' };
  // One call whose time is not taken, so that what only the first list costs does not fall on the
  // first measurement.
  inbox(accountId, 'yours', everything, page);

  for (const list of ['yours', 'theirs', 'none', 'later', 'starred', null]) {
    await measure(`inbox: ${list ?? 'every court'}`, LIST, () => inbox(accountId, list, everything, page));
  }
  for (const sort of ['old', 'waiting', 'sender', 'subject']) {
    await measure(`inbox: every court by "${sort}"`, LIST, () => inbox(accountId, null, { folder: null, sort }, page));
  }
  await measure('inbox: one folder', LIST, () => inbox(accountId, 'yours', { folder: 'INBOX', sort: 'new' }, page));
  // Made in full beforehand, then handed out in batches: run 3 stores items 150 to 199. Seed 2
  // gives other message ids than the stored mail, and the added 2,000,000 keeps the uids clear of
  // both that mail and the large message.
  const arriving = [...madeUpMail(RUNS * 50, 2)].map((mail) => ({ ...mail, uid: mail.uid + 2_000_000 }));
  await measure(
    'inbox: after 50 messages arrived',
    LIST,
    () => inbox(accountId, 'yours', everything, page),
    (run) => putMail(store, accountId, arriving.slice(run * 50, run * 50 + 50)),
  );
  await measure('folders', '', () => folders(accountId, page));
  for (const query of [
    'meeting',
    'the',
    'th',
    'to and you',
    '"please thanks"',
    'from:person1',
    'has:attachment',
    'is:unread the',
  ]) {
    await measure(`search: ${query}`, LIST, () => searchMail(accountId, query, page));
  }
  // Questions from here on wait for other turns, and would be charged with the upkeep after a hundred thousand messages.
  await pause(UPKEEP_MS);
  // One conversation for each run, so that no run profits from having opened the same one before.
  // Where there are fewer, the calls below fall back to an empty id and uid 0.
  const newest = store.threads({ accountId, limit: RUNS });
  await measure('a conversation', 'up to 30 ms', (run) => conversation(accountId, newest[run]?.threadId ?? '', page));
  await measure('a message of ordinary size', 'up to 30 ms', (run) => {
    const { folder: held = '', uid = 0 } = newest[run] ?? {};
    return openMessage(accountId, { folder: held, uidvalidity: UIDVALIDITY, uid }, page);
  });
  await measure('a message with 1 MB of HTML', 'up to 300 ms', () =>
    openMessage(accountId, { folder: 'INBOX', uidvalidity: UIDVALIDITY, uid: large }, page),
  );
  await measure('people to write to', '', () => identityHandlers.contacts(accountId, 'person1', page));
  await measure('room taken by mail', '', () => space(page));
  // Last of all, because everything measured above needs the mail of this account.
  const removing = performance.now();
  frame.mailbox.forget(accountId);
  console.log(`removing the mailbox: ${((performance.now() - removing) / 1000).toFixed(1)} s`);
} finally {
  // Closed before the folder is deleted, since Windows does not remove a file that is still open.
  store.close();
  rmSync(folder, { recursive: true });
}
