/*
 * Measures how many messages a second the sync engine fetches and stores, and sets that beside the
 * bare IMAP library, the store alone, and a store whose `expectMuch` does nothing. One server
 * process feeds all of these, while each run that stores gets a new database in a temporary folder
 * that is removed afterwards. `inTurns` runs the six ways one after the other for three rounds and
 * answers the medians, from which the last lines print rates and ratios.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Store } from '@veltrane/desktop-core';
import { ImapFlow } from 'imapflow';
import { DEFAULT_CHUNK, delivered, SyncEngine } from '../../src/sync/engine.ts';
import type { FetchedMessage } from '../../src/sync/normalise.ts';
import { inTurns, report, secondsOf, share } from './report.ts';
import { type Address, connected, type Served, withServer } from './served-mail.ts';

const SMALL: Served = { folder: 'INBOX', messages: 10_000 };
const ROUNDS = 3;
const HEAVY: Served = { folder: 'Photos', messages: 100, bytes: 8 * 1024 * 1024 };

/** What the IMAP library manages when every byte is thrown away. */
async function thrownAway(address: Address, { folder, messages }: Served): Promise<number> {
  const library = new ImapFlow({ ...address, auth: { user: 'me', pass: 'secret' }, logger: false });
  await library.connect();
  await library.mailboxOpen(folder, { readOnly: true });
  const query = { uid: true, envelope: true, flags: true, internalDate: true, source: true };
  const seconds = await secondsOf(async () => {
    for (let lo = 1; lo <= messages; lo += DEFAULT_CHUNK) {
      // The last argument makes these numbers UIDs and not positions, so the loop counts on the
      // folder's UIDs running from 1 to `messages`. A last chunk that reaches beyond them does no
      // harm, as IMAP passes over UIDs that do not exist.
      for await (const _ of library.fetch(`${lo}:${lo + DEFAULT_CHUNK - 1}`, query, { uid: true })) {
        // thrown away
      }
    }
  });
  await library.logout();
  return messages / seconds;
}

async function withStore(work: (store: Store) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
  const store = new Store(join(folder, 'mail.db'));
  store.addAccount('me@example.org');
  try {
    // Without this `await` the `finally` would close the store and remove its folder while the
    // work still ran.
    return await work(store);
  } finally {
    store.close();
    rmSync(folder, { recursive: true });
  }
}

const fetched = (address: Address, { folder, messages }: Served, { thread = true } = {}): Promise<number> =>
  withStore(async (store) => {
    // Replaces the method on this one store, before the engine gets it; the stores of the other
    // ways keep theirs.
    if (!thread) store.expectMuch = () => {};
    return connected(address, async (client) => {
      const engine = new SyncEngine({ store, client, accountId: 1 });
      return messages / (await secondsOf(() => engine.syncFolder(folder)));
    });
  });

/** The same messages, read already, given to the store as fast as it takes them. */
async function stored(address: Address, { folder, messages }: Served): Promise<number> {
  const chunks: FetchedMessage[][] = [];
  // All reading is finished before the clock starts, so the network has no part in the figure.
  await connected(address, async (client) => {
    for (let lo = 1; lo <= messages; lo += DEFAULT_CHUNK) {
      chunks.push(await client.fetchRange(folder, lo, lo + DEFAULT_CHUNK - 1));
    }
  });
  const place = { accountId: 1, folder, uidvalidity: 1 };
  return withStore(async (store) => {
    store.applyUidValidity(place);
    store.expectMuch();
    const work = async () => {
      // Both workers take from the same array. `pop` runs without a break, so no chunk is taken
      // twice, and as each worker awaits its delivery, at most two are under way. Chunks go in
      // from the last to the first.
      for (let chunk = chunks.pop(); chunk; chunk = chunks.pop()) {
        // As between two answers of a server: without a turn nobody hears that the store's own thread is ready.
        await nextTurn();
        // The range is read off the first and last message, so a chunk has to be in ascending
        // order of UID. The zeros only stand in for an empty chunk.
        const range = { kind: 'range', lo: chunk[0]?.uid ?? 0, hi: chunk.at(-1)?.uid ?? 0 } as const;
        await store.deliver({
          ...place,
          ...{ messages: chunk.map(delivered), heldBefore: [], oldBelow: 0, completes: range },
        });
      }
    };
    return messages / (await secondsOf(() => Promise.all([work(), work()])));
  });
}

await withServer([SMALL, HEAVY], async (address) => {
  const { ours, bare, store, oneThread, heavy, heavyBare } = await inTurns(ROUNDS, {
    ours: () => fetched(address, SMALL),
    bare: () => thrownAway(address, SMALL),
    store: () => stored(address, SMALL),
    oneThread: () => fetched(address, SMALL, { thread: false }),
    heavy: () => fetched(address, HEAVY),
    heavyBare: () => thrownAway(address, HEAVY),
  });
  const rate = (figure: number) => `${figure.toFixed(0)} a second`;
  report('fetching and storing', rate(ours), '2,200 where it was 1,200 on one thread');
  report('  the bare library, which throws all away', rate(bare));
  report('  of what the store alone takes', share(ours, store), 'over 85 %');
  report('  beside writing on the main thread', `${(ours / oneThread).toFixed(1)} times`);
  report('fetching mail of 8 MB, beside the bare library', share(heavy, heavyBare));
});
