import type { MessageKey, Ms } from '../records.ts';
import { HERE, judgeMissing } from './absent.ts';
import { settle } from './conversations.ts';
import type { Store } from './index.ts';
import { withServerFlags } from './marks.ts';

/** What the server said of a part of a folder. Plain data, so that it can be compared by another thread. */
export interface ServerAnswer extends Omit<MessageKey, 'uid'> {
  /** The messages in this part have higher numbers than this, */
  after: number;
  /** and none higher than this. */
  to: number;
  /** In their order. */
  messages: { uid: number; flags: string }[];
  /** Every message there is in this part was named. Else nothing is known of the others. */
  whole: boolean;
  /** When the server was asked. What it accepted from here since, it may have told as it was before. */
  askedAt: Ms;
}

export interface Reconciled {
  /** All up to here has been compared: the rest is for the next call. */
  reached: number;
  /** On the server, and not held here. */
  unheld: number[];
  /** Messages that are not here as they were. */
  changed: number;
}

/** Messages compared in one go: it takes some milliseconds, and about 30 when every one of them has gone. */
const PORTION = 200;

interface Held {
  rowid: number;
  uid: number;
  flags: string;
  server_flags: string | null;
  told_at: Ms | null;
  starred: 0 | 1;
}

/** Does here what another program did on the server. Its caller owns the transaction. */
export function reconcile(store: Store, answer: ServerAnswer): Reconciled {
  const { after, to, messages, whole, askedAt } = answer;
  const told = new Map(messages.map(({ uid, flags }) => [uid, flags]));
  const held = heldOf(store, answer);
  const reached = whole && held.length === PORTION ? (held.at(-1)?.uid ?? to) : to;
  let changed = 0;
  for (const row of held) {
    const flags = told.get(row.uid);
    if (flags !== undefined && followFlags(store, row, flags, askedAt)) changed += 1;
  }
  const missing = whole ? held.filter(({ uid }) => !told.has(uid)) : [];
  for (const { rowid } of missing) judgeMissing(store, rowid);
  // Left for the next list that is read, it would hold that up.
  settle(store);
  const known = new Set(held.map(({ uid }) => uid));
  const unheld = messages.map(({ uid }) => uid).filter((uid) => uid > after && uid <= reached && !known.has(uid));
  return { reached, unheld, changed: changed + missing.length };
}

function heldOf(store: Store, { messages, ...asked }: ServerAnswer): Held[] {
  const which = asked.whole
    ? `uid > @after AND uid <= @to ORDER BY uid LIMIT ${PORTION}`
    : 'uid IN (SELECT value FROM json_each(@uids))';
  const uids = JSON.stringify(messages.map(({ uid }) => uid));
  return store
    .sql(`
      SELECT rowid, uid, flags, server_flags, told_at, starred FROM messages
      WHERE account_id = @accountId AND folder = @folder AND uidvalidity = @uidvalidity AND absent = ${HERE} AND ${which}`)
    .all({ ...asked, whole: null, uids }) as Held[];
}

function followFlags(store: Store, row: Held, now: string, askedAt: Ms): boolean {
  const followed = withServerFlags(row, now);
  if (followed === row || (row.told_at !== null && row.told_at >= askedAt)) return false;
  store
    .sql('UPDATE messages SET flags = ?, server_flags = ?, starred = ? WHERE rowid = ?')
    .run(followed.flags, followed.server_flags, followed.starred, row.rowid);
  return true;
}
