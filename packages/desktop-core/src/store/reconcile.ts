import type { MessageKey, Ms } from '../records.ts';
import { HERE, judgeMissing } from './absent.ts';
import { settle } from './conversations.ts';
import type { Store } from './index.ts';
import { withServerFlags } from './marks.ts';
import type { MessageRow } from './messages.ts';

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

/** Messages compared in one go. Comparing is quick; changing a message and its conversation is not. */
const COMPARED = 200;
const CHANGED = 25;

type Held = Pick<MessageRow, 'uid' | 'flags' | 'server_flags' | 'told_at' | 'starred'> & { rowid: number };

/** Does here what another program did on the server. Its caller owns the transaction. */
export function reconcile(store: Store, answer: ServerAnswer): Reconciled {
  const { after, to, messages, askedAt } = answer;
  const told = new Map(messages.map(({ uid, flags }) => [uid, flags]));
  const held = heldOf(store, answer);
  let reached = after;
  let changed = 0;
  for (const row of held) {
    if (changed === CHANGED) break;
    const flags = told.get(row.uid);
    if (flags === undefined) judgeMissing(store, row.rowid);
    if (flags === undefined || followFlags(store, row, flags, askedAt)) changed += 1;
    reached = row.uid;
  }
  if (held.length < COMPARED && reached === (held.at(-1)?.uid ?? after)) reached = to;
  // Left for the next list that is read, it would hold that up.
  settle(store);
  const known = new Set(held.map(({ uid }) => uid));
  const unheld = messages.map(({ uid }) => uid).filter((uid) => uid > after && uid <= reached && !known.has(uid));
  return { reached, unheld, changed };
}

function heldOf(store: Store, { messages, ...asked }: ServerAnswer): Held[] {
  const which = asked.whole ? '' : 'AND uid IN (SELECT value FROM json_each(@uids))';
  const uids = JSON.stringify(messages.map(({ uid }) => uid));
  return store
    .sql(`
      SELECT rowid, uid, flags, server_flags, told_at, starred FROM messages
      WHERE account_id = @accountId AND folder = @folder AND uidvalidity = @uidvalidity AND uid > @after AND uid <= @to
        AND absent = ${HERE} ${which} ORDER BY uid LIMIT ${COMPARED}`)
    .all({ ...asked, whole: null, uids }) as Held[];
}

function followFlags(store: Store, row: Held, now: string, askedAt: Ms): boolean {
  // Told in what is the future now, it was told under a clock that was ahead, and before.
  const toldSince = row.told_at !== null && row.told_at >= askedAt && row.told_at <= Date.now();
  if (toldSince || withServerFlags(row, now) === row) return false;
  // It may just have taken over the marks of a copy that went.
  const held = store.sql('SELECT flags, server_flags, starred FROM messages WHERE rowid = ?').get(row.rowid) as Held;
  const { flags, server_flags, starred } = withServerFlags(held, now);
  store
    .sql('UPDATE messages SET flags = ?, server_flags = ?, starred = ? WHERE rowid = ?')
    .run(flags, server_flags, starred, row.rowid);
  return true;
}
