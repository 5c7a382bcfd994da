import { parseDate, THREAD_KEY, tokenise } from '@veltrane/desktop-core';
import type { ServerSearchResult } from '../../bridge/operations/fetching.ts';
import { SyncEngine } from '../../sync/engine.ts';
import { leafOf } from '../../sync/folder-names.ts';
import type { ImapSession, SearchCriteria, ServerSearchHits } from '../../sync/imap.ts';
import { ImapError, refused } from '../../sync/refusals.ts';
import { fetchDepth, withOnlyConnection } from './fetch.ts';
import { syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';

export type { ServerSearchResult };

const MOST_FETCHED = 200;
const FOLDER_REFUSALS = new Set(['SEARCH_REFUSED', 'SEARCH_FAILED', 'FOLDER_OPEN_FAILED']);

/** What a server can be asked of a typed query. */
export function serverCriteria(query: string): { criteria: SearchCriteria; folder: string | null } {
  const criteria: SearchCriteria = {};
  let folder: string | null = null;
  const words: string[] = [];
  for (const { value, quoted } of tokenise(query)) {
    const [, key = '', argument = ''] = (!quoted && /^([^:]+):(.*)$/s.exec(value)) || [];
    const asked = argument.trim();
    if (asked === '') words.push(value.trim());
    else if (/^(?:in|folder)$/i.test(key)) folder = asked;
    else Object.assign(criteria, criterion(key.toLowerCase(), asked));
  }
  // One word only, the one that narrows most. The local search afterwards holds every word to account.
  const [longest] = words.toSorted((one, other) => other.length - one.length);
  if (longest) criteria.text = longest;
  return { criteria, folder };
}

function criterion(key: string, asked: string): SearchCriteria {
  switch (key) {
    case 'from':
    case 'sender':
      return { from: asked };
    case 'to':
    case 'recipient':
      return { to: asked };
    case 'subject':
      return { subject: asked };
    case 'body':
      return { body: asked };
    case 'after':
    case 'since':
    case 'newer':
      return dated('since', asked);
    case 'before':
    case 'older':
      return dated('before', asked);
    case 'is':
      return STATES.get(asked.toLowerCase()) ?? {};
    default:
      return {};
  }
}

const STATES: ReadonlyMap<string, SearchCriteria> = new Map([
  ['unread', { seen: false }],
  ['read', { seen: true }],
  ['starred', { flagged: true }],
  ['flagged', { flagged: true }],
]);

function dated(side: 'since' | 'before', asked: string): SearchCriteria {
  const at = parseDate(asked);
  return at === null ? {} : { [side]: new Date(at) };
}

export async function searchServer(
  mailbox: Mailbox,
  accountId: number,
  query: string,
  { limit = MOST_FETCHED }: { limit?: number },
): Promise<ServerSearchResult> {
  const { criteria, folder } = serverCriteria(query);
  const anywhere = Object.keys(criteria).length === 0;
  if (anywhere && folder === null) {
    throw refused('NO_QUERY', 'Add a word, a name or a date for your server to search.');
  }
  if (mailbox.syncing.has(accountId)) {
    throw refused('BUSY', 'This mailbox is fetching mail. Try again in a moment.');
  }
  return withOnlyConnection(mailbox, accountId, async (client) => {
    const folders = foldersToSearch(mailbox, accountId, folder);
    const engine = new SyncEngine({ store: mailbox.store, client, accountId, log: mailbox.log });
    const result = { fetched: 0, matched: 0, capped: false, limit };
    let refusals = 0;
    for (const name of folders) {
      if (result.fetched >= limit) {
        result.capped = true;
        break;
      }
      const hits = await searchFolder(client, name, anywhere ? { all: true } : criteria);
      if (!hits) {
        refusals += 1;
        continue;
      }
      const missing = missingUids(mailbox, accountId, name, hits);
      const wanted = missing.slice(0, limit - result.fetched);
      result.matched += missing.length;
      result.capped ||= wanted.length < missing.length;
      if (wanted.length > 0) {
        result.fetched += await bring(mailbox, accountId, engine, name, { ...hits, uids: wanted });
      }
    }
    if (refusals === folders.length) throw refused('SEARCH_REFUSED', 'Your mail server would not search just now.');
    return result;
  });
}

/** The inbox, then what is fetched anyway: a folder that nobody wanted here is not searched either. */
function foldersToSearch(mailbox: Mailbox, accountId: number, asked: string | null): string[] {
  const held = () => mailbox.store.folders({ accountId }).map(({ name }) => name);
  const all = [...new Set(['INBOX', ...(syncedFolders(mailbox, accountId) ?? held())])];
  if (asked === null) return all;
  const wanted = asked.toLowerCase();
  const named = all.filter((name) => name.toLowerCase() === wanted || leafOf(name).toLowerCase() === wanted);
  if (named.length === 0) throw refused('NO_FOLDER', `There is no folder called ${asked} here.`);
  return named;
}

/** Null when the server refuses this folder: the others may still answer. */
async function searchFolder(
  client: ImapSession,
  folder: string,
  criteria: SearchCriteria,
): Promise<ServerSearchHits | null> {
  try {
    return await client.searchServer(folder, criteria);
  } catch (failure) {
    if (failure instanceof ImapError && FOLDER_REFUSALS.has(failure.code)) return null;
    throw failure;
  }
}

/** Newest first. */
function missingUids(mailbox: Mailbox, accountId: number, folder: string, hits: ServerSearchHits): number[] {
  const held = mailbox.store
    .sql('SELECT uid FROM messages WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND absent = 0')
    .pluck()
    .all(accountId, folder, hits.uidvalidity);
  const known = new Set(held);
  return hits.uids.filter((uid) => !known.has(uid)).sort((one, other) => other - one);
}

/** Fetches what was found, as old mail that nobody has to deal with. Answers how many messages came. */
async function bring(
  mailbox: Mailbox,
  accountId: number,
  engine: SyncEngine,
  folder: string,
  hits: ServerSearchHits,
): Promise<number> {
  let uids = hits.uids;
  if (Math.max(...uids) > fetchedUpTo(mailbox, accountId, folder, hits.uidvalidity)) {
    // It landed since the last fetch, or the folder was numbered afresh: as old mail nobody would ever be told of it, and
    // what was done with it here would be forgotten.
    await engine.syncFolder(folder, { limit: fetchDepth(mailbox, accountId) });
    uids = missingUids(mailbox, accountId, folder, hits);
  }
  try {
    const stored = await engine.fetchAndStore(folder, uids, hits.uidvalidity);
    return stored + hits.uids.length - uids.length;
  } finally {
    // Also what came before a failure: it would wait for an answer.
    fileFoundDone(mailbox, accountId, folder, { ...hits, uids });
  }
}

/** No end for a folder that was never fetched: all of it is old mail. 0 for one that was numbered afresh since. */
function fetchedUpTo(mailbox: Mailbox, accountId: number, folder: string, uidvalidity: number): number {
  const highest = mailbox.store
    .sql(
      'SELECT MAX(CASE uidvalidity WHEN ? THEN hi ELSE 0 END) FROM synced_ranges WHERE account_id = ? AND folder = ?',
    )
    .pluck()
    .get(uidvalidity, accountId, folder);
  return typeof highest === 'number' ? highest : Number.POSITIVE_INFINITY;
}

/** Conversations of which nothing ever arrived here as new. They are dated so that they do not top "Recently done". */
function fileFoundDone(mailbox: Mailbox, accountId: number, folder: string, hits: ServerSearchHits): void {
  const { store } = mailbox;
  const found = store
    .sql(`
      SELECT DISTINCT ${THREAD_KEY} FROM messages
      WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid IN (SELECT value FROM json_each(?))`)
    .pluck()
    .all(accountId, folder, hits.uidvalidity, JSON.stringify(hits.uids)) as string[];
  const about = store.sql(`
    SELECT MAX(date_utc) AS last, MAX(fetched_at IS NULL OR fetched_at > 0) AS arrived FROM messages
    WHERE account_id = ? AND ${THREAD_KEY} = ?`);
  store.transaction(() => {
    for (const threadId of found) {
      const { last, arrived } = about.get(accountId, threadId) as { last: number | null; arrived: 0 | 1 };
      if (!arrived) store.setDone({ accountId, threadId, done: true, at: Math.max(last ?? 0, 1) });
    }
  });
}
