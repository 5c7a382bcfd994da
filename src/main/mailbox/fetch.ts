import { explainFileFault, Refusal } from '@veltrane/desktop-core';
import type { SyncOutcome as ToldOutcome } from '../../bridge/operations/fetching.ts';
import { type FolderSyncSummary, SyncEngine, type SyncProgress } from '../../sync/engine.ts';
import type { JudgedFolder } from '../../sync/folder-names.ts';
import type { ImapSession } from '../../sync/imap.ts';
import { ImapError } from '../../sync/refusals.ts';
import { messageOf } from '../log.ts';
import { checkAttachmentsSoon } from './backfill.ts';
import { openImap } from './connect.ts';
import { learnFolders } from './folder-use.ts';
import { setSyncedFolders, syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';
import { applyMutes } from './mutes.ts';
import { accountPref, setAccountPref } from './prefs.ts';
import { ruleNewMail } from './rules.ts';

export interface FetchOptions {
  onProgress?: (progress: SyncProgress) => void;
  /** How many of the newest messages to look at; without one above 0, the mailbox's own depth. */
  limit?: number;
  /** Every chosen folder after the inbox. */
  deep?: boolean;
}

type Skipped = Extract<ToldOutcome, { skipped: true }> & { incoming?: undefined; followed?: undefined };
/** With all that is known of the inbox. */
type Fetched = Exclude<ToldOutcome, Skipped> &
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
  const outcome = await fetchOnce(mailbox, accountId, options);
  mailbox.store.emptySent({ accountId });
  // Before anything counts what waits, so that a reply in a muted conversation raises no alert.
  applyMutes(mailbox, accountId);
  // After the fetch: the mail is on screen by now, and a move that fails is tried again next time.
  const { filed, owed } = await mailbox.drainRuleActions(accountId).catch((failure) => {
    mailbox.log(`rule actions could not be applied: ${messageOf(failure)}`);
    return { filed: 0, owed: 0 as const };
  });
  checkAttachmentsSoon(mailbox);
  return { ...outcome, filed, stillOwed: owed };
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

type AfterFetch = 'filed' | 'stillOwed';
type Outcome = Omit<Skipped, AfterFetch> | Omit<Fetched, AfterFetch>;

async function fetchOnce(
  mailbox: Mailbox,
  accountId: number,
  { limit: asked, ...options }: FetchOptions,
): Promise<Outcome> {
  if (mailbox.syncing.has(accountId)) return { skipped: true, reason: 'This mailbox is already fetching.' };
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

/** The caller has just seen that the mailbox is free. Two connections at once make some providers lock an account. */
export async function withOnlyConnection<Answer>(
  mailbox: Mailbox,
  accountId: number,
  work: (client: ImapSession) => Promise<Answer>,
): Promise<Answer> {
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
  { onProgress, limit, deep }: FetchOptions,
): Promise<Outcome> {
  const { store } = mailbox;
  const onRenamed = (from: string, to: string) => chooseInstead(mailbox, accountId, from, to);
  const onListed = (folders: JudgedFolder[]) => {
    try {
      learnFolders(mailbox, accountId, folders, client.namespaces);
    } catch (failure) {
      mailbox.log(`could not keep which folders are Trash and Junk: ${messageOf(failure)}`);
    }
  };
  const engine = new SyncEngine({ store, client, accountId, onProgress, onListed, onRenamed, log: mailbox.log });
  const before = store.sql('SELECT last_arrival FROM accounts WHERE id = ?').pluck().get(accountId);
  // The inbox first: a first fetch must not be a blank screen while an old archive downloads.
  const inbox = await engine.syncFolder('INBOX', { limit });
  const walked = deep ? await engine.syncAll({ limit, only: syncedFolders(mailbox, accountId) }) : [];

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
    refillLeft: sumOf(refills.map(({ left }) => left)),
    refillGivenUp: sumOf(refills.map(({ givenUp }) => givenUp)),
    // Before the caller hears of the mail, or the page would draw an inbox that the rules are about to change.
    ...(await ruleNewMail(mailbox, accountId)),
  };
}

/** What came late was counted when it came without its body. */
const INCOMING = `
  SELECT COUNT(*) FROM messages
  WHERE account_id = ? AND fetched_at > ? AND NOT outbound AND NOT (late AND body_complete)`;

/** Another program renamed a folder that the person chose to have here. */
function chooseInstead(mailbox: Mailbox, accountId: number, from: string, to: string): void {
  const chosen = syncedFolders(mailbox, accountId) ?? [];
  setSyncedFolders(mailbox, accountId, [...chosen.filter((folder) => folder !== from), to]);
}

const sumOf = (numbers: number[]): number => numbers.reduce((sum, number) => sum + number, 0);
