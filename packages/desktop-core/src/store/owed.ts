import { bareAddress } from '../addresses.ts';
import type { Ms } from '../records.ts';
import { EVERYWHERE, settle } from './conversations.ts';
import type { Store } from './index.ts';
import { presentThread } from './threading.ts';

/** A move that failed this often is given up: its folder or its conversation has gone for good. */
const MOST_FAILURES = 5;

/** Not queued when the conversation owes the same move already. */
export function queueRuleAction(
  store: Store,
  a: { accountId: number; threadId: string; action: string; target: string; byRule: string; now: Ms },
): { queued: boolean } {
  const { changes } = store
    .sql(
      `INSERT OR IGNORE INTO rule_actions (account_id, thread_id, action, target, by_rule, queued_at)
       SELECT id, ?, ?, ?, ?, ? FROM accounts WHERE id = ?`,
    )
    .run(a.threadId, a.action, a.target, a.byRule, a.now, a.accountId);
  return { queued: changes > 0 };
}

/** Least failed first, so that a deleted folder never starves the rest. */
export function owedRuleActions(
  store: Store,
  a: { accountId: number; limit?: number },
): { id: number; action: string; thread_id: string; target: string }[] {
  return store
    .sql(
      `SELECT id, action, thread_id, target FROM rule_actions WHERE account_id = ? AND state = 'owed'
       ORDER BY fails, queued_at, id LIMIT ?`,
    )
    .all(a.accountId, a.limit ?? -1) as { id: number; action: string; thread_id: string; target: string }[];
}

/** Of the conversations that wait on the person, those that a rule is about to move into one of these folders. */
export function waitingToGo(store: Store, a: { accountId: number; targets: string[] }): string[] {
  if (a.targets.length === 0) return [];
  settle(store);
  return store
    .sql(`
      SELECT thread_id FROM conversations INDEXED BY conversations_thread
      WHERE account_id = @accountId AND place = @place AND done = 0 AND court = 'yours'
        AND (snoozed_until IS NULL OR snoozed_until <= @now) AND thread_id IN (
          SELECT thread_id FROM rule_actions
          WHERE account_id = @accountId AND state = 'owed' AND target IN (SELECT value FROM json_each(@targets))
        )`)
    .pluck()
    .all({ ...a, place: EVERYWHERE, now: Date.now(), targets: JSON.stringify(a.targets) }) as string[];
}

/** The folder has another name now. */
export function redirectRuleAction(store: Store, a: { id: number; target: string }): void {
  store.sql('UPDATE OR REPLACE rule_actions SET target = @target WHERE id = @id').run(a);
}

export function ruleActionDone(store: Store, id: number): void {
  store.sql('DELETE FROM rule_actions WHERE id = ?').run(id);
}

/** A person has put the conversation where it belongs: no rule takes it away again. */
export function forgetRuleActions(store: Store, a: { accountId: number; threadId: string }): void {
  store
    .sql("DELETE FROM rule_actions WHERE account_id = ? AND thread_id = ? AND state = 'owed'")
    .run(a.accountId, presentThread(store, a));
}

export function ruleActionFailed(store: Store, id: number, message: string): { givenUp: boolean } {
  const [failed] = store
    .sql(
      `UPDATE rule_actions SET fails = fails + 1, last_error = ?,
         state = CASE WHEN fails + 1 >= ${MOST_FAILURES} THEN 'given-up' ELSE state END
       WHERE id = ? AND state = 'owed' RETURNING state`,
    )
    .all(message, id) as { state: string }[];
  return { givenUp: failed?.state === 'given-up' };
}

/** What is sent by itself, and about which message. */
interface Answered {
  accountId: number;
  kind: 'ooo' | 'forward';
  messageId?: string | null;
  messageDate?: Ms | null;
}

export function recordAutoSend(store: Store, a: Answered & { to: string; at: Ms }): void {
  store
    .sql(
      `INSERT INTO auto_sent (account_id, kind, to_addr, at, message_id, message_date)
       SELECT id, ?, ?, ?, ?, ? FROM accounts WHERE id = ?`,
    )
    .run(a.kind, bareAddress(a.to), a.at, a.messageId ?? null, a.messageDate ?? null, a.accountId);
}

export function lastAutoSend(
  store: Store,
  a: { accountId: number; kind: 'ooo' | 'forward'; to: string },
): { kind: string; to: string; at: Ms } | null {
  const row = store
    .sql(
      `SELECT kind, to_addr AS "to", at FROM auto_sent WHERE account_id = ? AND kind = ? AND to_addr = ?
       ORDER BY at DESC LIMIT 1`,
    )
    .get(a.accountId, a.kind, bareAddress(a.to)) as { kind: string; to: string; at: Ms } | undefined;
  return row ?? null;
}

export function autoSendCount(store: Store, a: { accountId: number; kind: 'ooo' | 'forward'; since: Ms }): number {
  return store
    .sql('SELECT COUNT(*) FROM auto_sent WHERE account_id = ? AND kind = ? AND at >= ?')
    .pluck()
    .get(a.accountId, a.kind, a.since) as number;
}

/**
 * Whether this message was answered or forwarded: a copy of it in another folder sends nothing. Some programs give
 * several messages one Message-ID, so the date counts too, where it is known.
 */
export function autoSentFor(store: Store, a: Answered & { messageId: string }): boolean {
  return (
    store
      .sql(`
        SELECT 1 FROM auto_sent WHERE account_id = ? AND kind = ? AND message_id = ?
        AND COALESCE(message_date = ?, TRUE) LIMIT 1`)
      .get(a.accountId, a.kind, a.messageId, a.messageDate ?? null) !== undefined
  );
}
