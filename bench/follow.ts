/*
 * Measures how long the sync engine takes to follow what another program did to a folder of a
 * hundred thousand messages already held, and how long it blocks the thread meanwhile. The file
 * forks itself as the server, which fills an INBOX, while the parent writes the same letters
 * straight to its store. For each deed the parent sends its name, waits until the server has done
 * it, and then syncs over a new connection. Store and server live through all deeds, so each
 * starts from what the last one left.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Store } from '@veltrane/desktop-core';
import { SyncEngine } from '../src/sync/engine.ts';
import { ImapClient } from '../src/sync/imap.ts';
import { trustTestServers } from '../test/support/certificate.ts';
import { FakeImap } from '../test/support/fake-imap.ts';
import { busy } from './beside/report.ts';

const HELD = 100_000;
/**
 * Used on both sides, so that the stored letters and the served ones agree byte for byte.
 */
const letter = (uid: number): string =>
  `Subject: letter ${uid}\r\nMessage-ID: <${uid}@example.org>\r\n\r\nwords of ${uid}`;

/** What another program does between two looks at the folder. */
const DEEDS = {
  nothing: () => {},
  'reads 100 messages, deletes 50': (imap: FakeImap) => {
    const { messages } = imap.folder('INBOX');
    for (const message of messages.slice(0, 100)) message.flags.add('\\Seen');
    // Takes out fifty from the middle, UIDs 5,001 to 5,050, so the gap lies among messages that
    // stay.
    messages.splice(5_000, 50);
  },
  'reads them all': (imap: FakeImap) => {
    for (const message of imap.folder('INBOX').messages) message.flags.add('\\Seen');
  },
  'deletes them all': (imap: FakeImap) => {
    imap.folder('INBOX').messages.length = 0;
  },
};

async function serve(): Promise<void> {
  const imap = await FakeImap.start({ protection: 'tls' });
  for (let uid = 1; uid <= HELD; uid += 1) imap.deliver('INBOX', letter(uid));
  // The answer goes out after the deed is done, so the sync that follows cannot see the folder
  // half changed.
  process.on('message', (deed: keyof typeof DEEDS) => {
    DEEDS[deed](imap);
    process.send?.('done');
  });
  process.send?.(imap.address);
}

function fill(store: Store): void {
  // The UIDVALIDITY has to be the one the server announces: in IMAP, UIDs mean the same messages
  // only as long as it stays the same.
  const place = { accountId: store.addAccount('me@example.org'), folder: 'INBOX', uidvalidity: 1000 };
  store.applyUidValidity(place);
  // One transaction for each thousand. `HELD` has to be a multiple of that, or the last batch
  // would write letters the server does not have.
  for (let first = 1; first <= HELD; first += 1_000) {
    store.transaction(() => {
      for (let uid = first; uid < first + 1_000; uid += 1) {
        const raw = letter(uid);
        store.putMessage({
          ...place,
          uid,
          messageId: `<${uid}@example.org>`,
          subject: `letter ${uid}`,
          fromAddr: 'bob@example.org',
          dateUtc: uid * 60_000,
          blobHash: store.putBlob(Buffer.from(raw)),
          bodyComplete: true,
          hasAttachment: false,
        });
        store.indexMessage({ ...place, uid, subject: `letter ${uid}`, sender: 'bob', body: `words of ${uid}` });
      }
    });
  }
  // Marks the whole range as held; writing the messages one by one does not say that none is
  // lacking between them.
  store.markComplete({ ...place, lo: 1, hi: HELD });
}

/** The longest time that this thread worked without a pause, whatever else the computer was doing. */
function watchPauses(): () => number {
  let [last, longest] = [busy(), 0];
  // Without a delay the timer runs about every millisecond. `busy` counts processor time, so
  // waiting for the server adds nothing, and a large step between two turns is work done without a
  // break.
  const watch = setInterval(() => {
    const now = busy();
    longest = Math.max(longest, now - last);
    last = now;
  });
  // Stops the timer as well as answering, so it has to be called for each watch, or the timer
  // would keep the process alive.
  return () => {
    clearInterval(watch);
    return longest;
  };
}

if (process.argv[2] === 'serve') {
  await serve();
} else {
  trustTestServers();
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
  const server = fork(import.meta.filename, ['serve']);
  const [address] = await once(server, 'message');
  const store = new Store(join(folder, 'mail.db'));
  try {
    fill(store);
    console.log(`${HELD} messages held, and another program`);
    // The keys come in the order they are written, which matters: the deed that empties the folder
    // has to be last.
    for (const deed of Object.keys(DEEDS)) {
      server.send(deed);
      await once(server, 'message');
      const client = new ImapClient({ ...address, user: 'me', pass: 'secret' });
      await client.connect();
      const engine = new SyncEngine({ store, client, accountId: 1, log: () => {} });
      // The watch and the clock start once the client is connected, so signing in is left out of
      // both.
      const [longest, started] = [watchPauses(), performance.now()];
      await engine.syncAll();
      const seconds = ((performance.now() - started) / 1000).toFixed(1);
      console.log(
        `  ${deed}: ${engine.followed} followed in ${seconds} s, longest pause ${longest().toFixed(0)} ms (wanted: under 50)`,
      );
      await client.close();
    }
  } finally {
    store.close();
    server.kill();
    rmSync(folder, { recursive: true });
  }
}
