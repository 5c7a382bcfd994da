import type { Ms } from '../records.ts';
import type { Store } from './index.ts';
import { CONVERSATION_TABLES } from './schema.ts';

/** A header can list thousands of ids; the root and the nearest ones are what joins a conversation. */
const MOST_REFERENCES = 100;
/** RFC 5322 2.1.1: no line, and so no id, is longer. */
const LONGEST_ID = 998;

/** The message ids of a header value, a list of them, or ids joined by blanks, in their order. */
export function messageIds(value: string | string[] | null | undefined): string[] {
  const texts = typeof value === 'string' ? [value] : (value ?? []);
  const ids = texts.flatMap((text) => text.match(/<[^<>\s]+>/g) ?? text.split(/\s+/));
  return [...new Set(ids)].filter((id) => id !== '' && id.length <= LONGEST_ID);
}

/**
 * The conversation of a message that carries these ids, oldest first; null when it carries none. Every id is then
 * known to belong to it, so a root that arrives after its replies joins them, and a message that names two
 * conversations makes them one.
 */
export function joinConversation(store: Store, accountId: number, ids: string[]): string | null {
  const near = ids.length > MOST_REFERENCES ? [...ids.slice(0, 1), ...ids.slice(1 - MOST_REFERENCES)] : ids;
  const [oldest] = near;
  if (oldest === undefined) return null;
  const known = store.sql('SELECT thread_id FROM thread_map WHERE account_id = ? AND message_id = ?').pluck();
  const unknown: string[] = [];
  const found = new Set<string>();
  for (const id of near) {
    const threadId = known.get(accountId, id) as string | undefined;
    if (threadId === undefined) unknown.push(id);
    else found.add(threadId);
  }
  let threadId = mergeConversations(store, accountId, [...found]) ?? oldest;
  // The conversation was named after a message that turns out to answer an older one. Named after the oldest in any
  // order of arrival, it has the same id in every mailbox it reaches.
  if (unknown.includes(oldest) && near.indexOf(threadId) > 0) {
    renameConversation(store, accountId, threadId, oldest);
    threadId = oldest;
  }
  const map = store.sql('INSERT INTO thread_map (account_id, message_id, thread_id) VALUES (?, ?, ?)');
  for (const id of unknown) map.run(accountId, id, threadId);
  return threadId;
}

/** What a conversation is called now: a page, or a list of ids that was kept, may know it by an earlier name. */
export function presentThread(store: Store, a: { accountId: number; threadId: string }): string {
  // Every name it ever had is the id of one of its messages.
  const now = store
    .sql('SELECT thread_id FROM thread_map WHERE account_id = ? AND message_id = ?')
    .pluck()
    .get(a.accountId, a.threadId) as string | undefined;
  return now ?? a.threadId;
}

/** The one whose oldest message is older keeps its id; the answer is that id. */
function mergeConversations(store: Store, accountId: number, threadIds: string[]): string | undefined {
  if (threadIds.length < 2) return threadIds[0];
  const oldestDate = store.sql('SELECT MIN(date_utc) FROM messages WHERE account_id = ? AND thread_id = ?').pluck();
  const dated = threadIds.map((threadId) => ({
    threadId,
    date: (oldestDate.get(accountId, threadId) as Ms | null) ?? Number.POSITIVE_INFINITY,
  }));
  const [kept, ...given] = dated.sort((one, other) => (one.date < other.date ? -1 : one.date > other.date ? 1 : 0));
  if (kept) for (const { threadId } of given) renameConversation(store, accountId, threadId, kept.threadId);
  return kept?.threadId;
}

function renameConversation(store: Store, accountId: number, from: string, to: string): void {
  for (const table of CONVERSATION_TABLES) {
    // The same may stand there for both, as a deed that is owed: it is kept once.
    store
      .sql(`UPDATE OR REPLACE ${table} SET thread_id = ? WHERE account_id = ? AND thread_id = ?`)
      .run(to, accountId, from);
  }
}
