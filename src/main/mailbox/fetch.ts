import { explainFileFault, type FileFault, Refusal } from '@veltrane/desktop-core';
import type { FetchOutcome, SkippedFetch } from '../../bridge/operations/fetching.ts';
import { type FolderSyncSummary, SyncEngine, type SyncProgress } from '../../sync/engine.ts';
import type { FolderListing, ImapSession } from '../../sync/imap.ts';
import { ImapError } from '../../sync/refusals.ts';
import { messageOf } from '../log.ts';
import { checkAttachmentsSoon } from './backfill.ts';
import { openImap } from './connect.ts';
import { learnFolders } from './folder-use.ts';
import { followRename, syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';
import { keepKnownFolders, knownFolders } from './known-folders.ts';
import { serverReached } from './mended.ts';
import { forgetMovedInto, movedIntoSince, noteMovedInto } from './moved-into.ts';
import { applyMutes } from './mutes.ts';
import { accountPref, setAccountPref } from './prefs.ts';
import { drainRuleActions, type Ruled, ruleNewMail } from './rules.ts';

export interface FetchOptions {
  onProgress?: (progress: SyncProgress) => void;
  /** How many of the newest messages to look at; without one above 0, the mailbox's own depth. */
  limit?: number;
  /** Every chosen folder after the inbox. */
  deep?: boolean;
  /** Called once, before rules move anything. Must not throw. */
  onFetched?: (fetched: Arrived) => void;
}

type Skipped = SkippedFetch & { incoming?: undefined; followed?: undefined };
/** With all that is known of the inbox. */
export type Fetched = FetchOutcome &
  FolderSyncSummary & {
    /** Walked after the inbox, in a deep fetch. */
    folders?: number;
    /** New messages that others wrote. */
    incoming: number;
    /** Messages that another program changed, moved or deleted. */
    followed: number;
  };
export type SyncOutcome = Skipped | Fetched;

/** Messages that a first fetch looks at, and that each "Get older mail" adds. */
const FIRST_WINDOW = 200;

export async function sync(mailbox: Mailbox, accountId: number, options: FetchOptions): Promise<SyncOutcome> {
  if (mailbox.syncing.has(accountId)) {
    const soFar = mailbox.fetchedSoFar.get(accountId) ?? 0;
    return { skipped: true, reason: 'This mailbox is already fetching.', filed: 0, stillOwed: 0, soFar };
  }
  return syncWhenFree(mailbox, accountId, options);
}

async function syncWhenFree(mailbox: Mailbox, accountId: number, options: FetchOptions): Promise<Fetched> {
  const { damage, ...fetched } = await fetchOnce(mailbox, accountId, options);
  const { complete, window, older, refillLeft, refillGivenUp } = fetched;
  const inWindow = { fetched: fetched.fetched, complete, window, older, refillLeft, refillGivenUp };
  if (!damage) mailbox.lastFetches.set(accountId, { at: Date.now(), ...inWindow });
  const soFar = (mailbox.fetchedSoFar.get(accountId) ?? 0) + fetched.fetched;
  mailbox.fetchedSoFar.set(accountId, soFar);
  serverReached(mailbox, accountId);
  // New mail is not kept waiting for the moves.
  mailbox.onMail?.();
  options.onFetched?.(fetched);
  // A move that fails is tried again next time.
  const { filed, owed } = await drainRuleActions(mailbox, accountId, {}).catch((failure) => {
    mailbox.log(`rule actions could not be applied: ${messageOf(failure)}`);
    return { filed: 0, owed: 0 as const };
  });
  await fetchMoved(mailbox, accountId).catch((failure) => {
    mailbox.log(`what was moved could not be fetched: ${messageOf(failure)}`);
  });
  checkAttachmentsSoon(mailbox);
  // Last: whatever it did not meet has been fetched, told and filed.
  if (damage) throw damage;
  return { ...fetched, filed, stillOwed: owed, soFar };
}

/**
 * The inbox, and where a person has moved mail. Waits for a fetch that is running, which may have passed by there already.
 * Several that wait are one.
 */
export async function syncAfterMove(mailbox: Mailbox, accountId: number): Promise<Fetched> {
  const { begun } = await mailbox.syncsAfterMove.run(accountId, async () => {
    while (mailbox.syncing.has(accountId)) await mailbox.syncing.get(accountId);
    return { begun: syncWhenFree(mailbox, accountId, {}) };
  });
  return begun;
}

/** Fetches what was moved since its new folder was last fetched, and nothing else. */
function fetchMoved(mailbox: Mailbox, accountId: number): Promise<void> {
  const { store, log } = mailbox;
  return mailbox.fetchesOfMoved.run(accountId, async () => {
    const failed: string[] = [];
    const next = () => movedIntoSince(mailbox, accountId).filter((folder) => !failed.includes(folder));
    for (let folders = next(); folders.length > 0; folders = next()) {
      await withOnlyConnection(mailbox, accountId, async (client) => {
        const engine = new SyncEngine({ store, client, accountId, log });
        failed.push(...(await fetchEach(mailbox, accountId, engine, folders, fetchDepth(mailbox, accountId))));
      });
    }
  });
}

/** One that fails costs the others nothing, and is left to the next fetch. Answers which those are. */
async function fetchEach(
  mailbox: Mailbox,
  accountId: number,
  engine: SyncEngine,
  folders: string[],
  limit: number,
): Promise<string[]> {
  const failed: string[] = [];
  for (const folder of folders) {
    forgetMovedInto(mailbox, accountId, folder);
    try {
      await engine.syncFolder(folder, { limit });
    } catch (failure) {
      mailbox.log(`${folder}: skipped — ${messageOf(failure)}`);
      noteMovedInto(mailbox, accountId, folder);
      failed.push(folder);
    }
  }
  return failed;
}

export function fetchDepth(mailbox: Mailbox, accountId: number): number {
  return windowOf(accountPref(mailbox, accountId, 'depth')) ?? FIRST_WINDOW;
}

export async function fetchOlder(
  mailbox: Mailbox,
  accountId: number,
  { onProgress }: Pick<FetchOptions, 'onProgress'>,
): Promise<SyncOutcome> {
  // The engine finds the gap and resumes a half-finished one; a second way to page back would be a second way to be wrong.
  const limit = fetchDepth(mailbox, accountId) + FIRST_WINDOW;
  setAccountPref(mailbox, accountId, 'depth', String(limit));
  return sync(mailbox, accountId, { onProgress, limit });
}

function windowOf(value: unknown): number | null {
  const window = Math.floor(Number(value));
  return window > 0 ? window : null;
}

type Arrived = Omit<Fetched, 'filed' | 'stillOwed' | 'soFar'>;
/** `damage`: the fetch came upon it in the store and went on. */
type Brought = Arrived & { damage: FileFault | null };

async function fetchOnce(
  mailbox: Mailbox,
  accountId: number,
  { limit: asked, ...options }: FetchOptions,
): Promise<Brought> {
  const limit = windowOf(asked) ?? fetchDepth(mailbox, accountId);
  try {
    return await withOnlyConnection(mailbox, accountId, (client) =>
      fetchOver(mailbox, accountId, client, { ...options, limit }),
    );
  } catch (failure) {
    // What was worded for a person goes to the person.
    if (failure instanceof Refusal) throw failure;
    mailbox.log(`fetching stopped: ${messageOf(failure)}`);
    const fault = explainFileFault(failure, mailbox.store.db.name);
    if (fault) throw fault;
    const message = 'Something went wrong while fetching your mail. Nothing was lost — try again.';
    throw new ImapError({ code: 'SYNC_FAILED', message }, failure);
  }
}

/** Waits until the mailbox is free: two connections at once make some providers lock an account. */
export async function withOnlyConnection<Answer>(
  mailbox: Mailbox,
  accountId: number,
  work: (client: ImapSession) => Promise<Answer>,
): Promise<Answer> {
  // Looked at again after each wait: several may have waited for the same fetch.
  while (mailbox.syncing.has(accountId)) await mailbox.syncing.get(accountId);
  const { promise: free, resolve: release } = Promise.withResolvers<void>();
  mailbox.syncing.set(accountId, free);
  let client: ImapSession | undefined;
  try {
    client = await openImap(mailbox, accountId);
    return await work(client);
  } finally {
    mailbox.syncing.delete(accountId);
    release();
    await client?.close().catch(() => {});
  }
}

async function fetchOver(
  mailbox: Mailbox,
  accountId: number,
  client: ImapSession,
  { onProgress, limit, deep }: FetchOptions & { limit: number },
): Promise<Brought> {
  const { store } = mailbox;
  const onRenamed = (from: string, to: string) =>
    followRename(mailbox, accountId, (path) => (path === from ? to : path));
  const onListed = ({ folders, whole }: FolderListing) => {
    try {
      if (whole) keepKnownFolders(mailbox, accountId, folders);
      learnFolders(mailbox, accountId, folders, client.namespaces);
    } catch (failure) {
      mailbox.log(`could not keep which folders there are: ${messageOf(failure)}`);
    }
  };
  const onLost = (folder: string) => mailbox.onFolderLost?.(folder);
  const told = { onProgress, onListed, onRenamed, onLost, log: mailbox.log };
  const engine = new SyncEngine({ store, client, accountId, ...told });
  const before = store.sql('SELECT last_arrival FROM accounts WHERE id = ?').pluck().get(accountId);
  // The inbox first: a first fetch must not be a blank screen while an old archive downloads.
  const inbox = await engine.syncFolder('INBOX', { limit });
  const moved = movedIntoSince(mailbox, accountId);
  let ruled = await settleNewMail(mailbox, accountId);
  let walked: Awaited<ReturnType<typeof engine.syncAll>> = [];
  if (deep) {
    mailbox.onMail?.();
    for (const folder of moved) forgetMovedInto(mailbox, accountId, folder);
    const known = knownFolders(mailbox, accountId);
    walked = await engine.syncAll({
      limit,
      only: syncedFolders(mailbox, accountId),
      known: known && new Set(known.map(({ name }) => name)),
    });
    ruled = together(ruled, await settleNewMail(mailbox, accountId));
  } else await fetchEach(mailbox, accountId, engine, moved, limit);

  // The walk comes by the inbox again, and what it still lacks there is the same.
  const last = new Map([inbox, ...walked].map((summary) => [summary.folder, summary]));
  const refills = [...last.values()].flatMap((summary) => ('refilled' in summary ? (summary.refilled ?? []) : []));
  return {
    ok: true,
    ...inbox,
    fetched: sumOf([inbox, ...walked].map(({ fetched }) => fetched)),
    ...(deep && { folders: walked.length }),
    incoming: Number(store.sql(INCOMING).pluck().get(accountId, before)),
    followed: engine.followed,
    damage: explainFileFault(engine.damage, store.db.name),
    refillLeft: sumOf(refills.map(({ left }) => left)),
    refillGivenUp: sumOf(refills.map(({ givenUp }) => givenUp)),
    ...ruled,
  };
}

/** What is done with new mail here, before anybody sees or counts it. */
async function settleNewMail(mailbox: Mailbox, accountId: number): Promise<Ruled> {
  const ruled = await ruleNewMail(mailbox, accountId);
  mailbox.store.emptySent({ accountId });
  applyMutes(mailbox, accountId);
  return ruled;
}

function together(one: Ruled, other: Ruled): Ruled {
  const rulesByRule = { ...one.rulesByRule };
  for (const [rule, count] of Object.entries(other.rulesByRule)) rulesByRule[rule] = (rulesByRule[rule] ?? 0) + count;
  return { rulesApplied: one.rulesApplied + other.rulesApplied, rulesByRule };
}

/** What came late was counted when it came without its body. */
const INCOMING = `
  SELECT COUNT(*) FROM messages
  WHERE account_id = ? AND fetched_at > ? AND NOT outbound AND NOT (late AND body_complete)`;

const sumOf = (numbers: number[]): number => numbers.reduce((sum, number) => sum + number, 0);
