/*
 * Measures fetching from a server into the store, for many small messages and for a few of 8 MB:
 * the rate, the share of what the bare IMAP library reaches, the longest pause of the event loop
 * and the peak of memory. Run plainly, the file forks itself with `serve`, waits for the address
 * and measures each folder, first through `SyncEngine` and then with `discard`. Both folders go
 * into the same store, one after the other.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Store } from '@veltrane/desktop-core';
import { ImapFlow } from 'imapflow';
import { DEFAULT_CHUNK, SyncEngine, splitIntoChunks } from '../src/sync/engine.ts';
import { ImapClient } from '../src/sync/imap.ts';
import { trustTestServers } from '../test/support/certificate.ts';
import { FakeImap } from '../test/support/fake-imap.ts';
import { madeUpMail } from './made-up-mail.ts';

const MESSAGES = 5_000;
const FOLDERS = ['INBOX', 'Heavy'] as const;
/** As with photos attached. */
const HEAVY = { messages: 100, bytes: 8 * 1024 * 1024 };

interface Address {
  host: string;
  port: number;
  secure: boolean;
}

/** The server works in a process of its own, so that it neither slows nor counts. */
async function serve(): Promise<void> {
  const imap = await FakeImap.start({ protection: 'tls' });
  for (const { raw } of madeUpMail(MESSAGES)) imap.deliver('INBOX', raw);
  imap.addFolder('Heavy');
  // Lines of 76 characters and a line end, 78 bytes each, as base64 in mail is usually wrapped.
  // 107,546 of them come to 20 bytes less than 8 MiB.
  const photo = `${'QUJD'.repeat(19)}\r\n`.repeat(HEAVY.bytes / 78);
  const headers = 'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: image/jpeg; name=a.jpg';
  const heavy = Buffer.from(
    `Subject: photo\r\n${headers}\r\nContent-Transfer-Encoding: base64\r\n\r\n${photo}--b--\r\n`,
  );
  for (let count = 0; count < HEAVY.messages; count += 1) imap.deliver('Heavy', heavy);
  // Sent after the last delivery, so whoever has the address finds both folders full.
  process.send?.(imap.address);
}

/** What the IMAP library manages when every byte is thrown away. */
async function discard(address: Address, folder: string): Promise<number> {
  const library = new ImapFlow({ ...address, auth: { user: 'me', pass: 'secret' }, logger: false });
  await library.connect();
  // `uidNext` is the UID that the next message would get, so one less is the highest that can
  // exist; the folder's size need not be known.
  const { uidNext } = await library.mailboxOpen(folder, { readOnly: true });
  const query = { uid: true, envelope: true, flags: true, internalDate: true, source: true };
  const started = performance.now();
  for (const { lo, hi } of splitIntoChunks([{ lo: 1, hi: uidNext - 1 }], DEFAULT_CHUNK)) {
    for await (const _ of library.fetch(`${lo}:${hi}`, query, { uid: true })) {
      // thrown away
    }
  }
  const seconds = (performance.now() - started) / 1000;
  await library.logout();
  return seconds;
}

/** The same messages, stored and indexed. */
async function fetchInto(
  store: Store,
  address: Address,
  folder: string,
): Promise<{ seconds: number; blockedMs: number; megabytes: number }> {
  const client = new ImapClient({ ...address, user: 'me', pass: 'secret' });
  await client.connect();
  // Samples every millisecond and counts in nanoseconds: a `max` of 48,000,000 becomes 48 ms
  // below. It is enabled only after connecting, so the handshake does not count.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  let megabytes = 0;
  // Looks every 20 ms, so a short peak between two looks, or while the loop is blocked, can be
  // missed. The figure is that of the whole process: the second folder's includes whatever the
  // first left in memory.
  const watch = setInterval(() => {
    megabytes = Math.max(megabytes, process.memoryUsage.rss() / 1024 ** 2);
  }, 20);
  delay.enable();
  const started = performance.now();
  await new SyncEngine({ store, client, accountId: 1 }).syncFolder(folder);
  const seconds = (performance.now() - started) / 1000;
  delay.disable();
  clearInterval(watch);
  await client.close();
  return { seconds, blockedMs: delay.max / 1e6, megabytes };
}

async function measure(address: Address): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
  const store = new Store(join(folder, 'mail.db'));
  // The first account of a new store, which `fetchInto` addresses as number 1.
  store.addAccount('me@example.org');
  try {
    for (const name of FOLDERS) {
      const count = name === 'INBOX' ? MESSAGES : HEAVY.messages;
      const stored = await fetchInto(store, address, name);
      const thrownAway = await discard(address, name);
      // Both times are for the same messages, so their ratio is that of the rates: 4 s thrown away
      // against 5 s stored makes 80 %.
      const share = (thrownAway / stored.seconds) * 100;
      console.log(`${name}: ${count} messages`);
      console.log(
        `  stored and indexed    ${(count / stored.seconds).toFixed(0)} a second (wanted for small mail: over 700)`,
      );
      console.log(`  of the bare library   ${share.toFixed(0)} % (wanted: over 70)`);
      console.log(`  longest pause         ${stored.blockedMs.toFixed(0)} ms (wanted: under 50)`);
      console.log(`  memory                ${stored.megabytes.toFixed(0)} MB (wanted: under 300)`);
    }
  } finally {
    // The database is closed before its folder is removed, also when a measurement fails.
    store.close();
    rmSync(folder, { recursive: true });
  }
}

if (process.argv[2] === 'serve') {
  await serve();
} else {
  trustTestServers();
  const server: ChildProcess = fork(import.meta.filename, ['serve']);
  const [address] = (await once(server, 'message')) as [Address];
  try {
    await measure(address);
  } finally {
    // A forked child keeps its parent running for as long as the channel between them is open, so
    // without this the benchmark would not end.
    server.kill();
  }
}
