import { bareAddress, splitAddresses } from '../addresses.ts';
import type { InviteUndo, Ms, OutboxRow } from '../records.ts';
import { Refusal } from '../refusal.ts';
import { DRAFT_HANDED_OFF, DRAFT_OPEN } from './drafts.ts';
import type { Store } from './index.ts';
import { lookInSent } from './sent-copies.ts';

export type { OutboxRow };

/** How long a message waits before it may leave, so that it can be taken back. */
const UNDO_WINDOW_MS = 12_000;

const MINUTE_MS = 60_000;
/** The wait after a failure doubles from one minute up to this: it spares a server that is refusing. */
const LONGEST_RETRY_MS = 30 * MINUTE_MS;

/** The calendar's record of an invitation, kept and given back as it is. */
export interface OutboxInvite {
  eventId: number;
  sequence: number;
  when: string | null;
  rescheduled: boolean;
  undo: InviteUndo & { sent?: number };
}

/** `id` and `outboxId` are the same entry. */
export interface Queued {
  id: number;
  sendAfter: Ms;
  outboxId: number;
}

/** What a list may show. Blind recipients stand in the envelope only, which is not among these. */
const LISTED = 'id, account_id, message_id, subject, to_addrs, thread_id, state, send_after, handed_at, last_error';

export interface QueueSend {
  accountId: number;
  messageId: string;
  raw: Uint8Array | string;
  to: string | string[];
  subject?: string;
  threadId?: string | null;
  envelopeTo?: string[];
  invite?: OutboxInvite | null;
  undoMs?: number;
  /** When to send it, instead of after an undo window. */
  sendAt?: Ms | null;
}

export function queueSend(store: Store, a: QueueSend): Queued {
  requireMailbox(store, a.accountId);
  const to = splitAddresses(a.to);
  const now = Date.now();
  const sendAfter = a.sendAt ? Math.max(a.sendAt, now) : now + (a.undoMs ?? UNDO_WINDOW_MS);
  const { lastInsertRowid } = store
    .sql(
      `INSERT INTO outbox
         (account_id, message_id, subject, to_addrs, thread_id, envelope, invite, send_after, waits_since, written_at, raw)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      a.accountId,
      a.messageId,
      a.subject ?? '',
      to.join(', '),
      a.threadId || null,
      JSON.stringify(a.envelopeTo ?? to.map(bareAddress)),
      a.invite ? JSON.stringify(a.invite) : null,
      sendAfter,
      a.sendAt ? null : now,
      now,
      typeof a.raw === 'string' ? Buffer.from(a.raw) : a.raw,
    );
  const id = Number(lastInsertRowid);
  return { id, sendAfter, outboxId: id };
}

/** Queues a draft's message and hands the draft to that entry, both or neither. Opens a transaction of its own. */
export function promoteDraft(
  store: Store,
  a: { accountId: number; id: number; expectRev: number; messageId: string; raw: Uint8Array } & Pick<
    QueueSend,
    'undoMs' | 'sendAt'
  >,
): Queued {
  return store.transaction(() => {
    requireMailbox(store, a.accountId);
    const draft = store
      .sql(
        `SELECT rev, to_addrs, cc_addrs, bcc_addrs, subject, thread_id FROM drafts
         WHERE id = ? AND account_id = ? AND state = ?`,
      )
      .get(a.id, a.accountId, DRAFT_OPEN) as
      | {
          rev: number;
          to_addrs: string;
          cc_addrs: string;
          bcc_addrs: string;
          subject: string;
          thread_id: string | null;
        }
      | undefined;
    if (!draft) throw new Refusal('DRAFT_GONE', 'That draft is no longer there.');
    if (draft.rev !== a.expectRev) {
      throw new Refusal('DRAFT_CHANGED', 'This message changed while it was being sent. Press Send again.');
    }
    const queued = queueSend(store, {
      accountId: a.accountId,
      messageId: a.messageId,
      raw: a.raw,
      to: draft.to_addrs,
      envelopeTo: splitAddresses([draft.to_addrs, draft.cc_addrs, draft.bcc_addrs]).map(bareAddress),
      subject: draft.subject,
      threadId: draft.thread_id,
      undoMs: a.undoMs,
      sendAt: a.sendAt,
    });
    store.sql('UPDATE drafts SET state = ?, outbox_id = ? WHERE id = ?').run(DRAFT_HANDED_OFF, queued.id, a.id);
    return queued;
  });
}

function requireMailbox(store: Store, accountId: number): void {
  if (!store.sql('SELECT 1 FROM accounts WHERE id = ?').get(accountId)) {
    throw new Refusal('NO_ACCOUNT', 'That mailbox is not set up.');
  }
}

export function outbox(store: Store, a: { accountId: number }): OutboxRow[] {
  return store.sql(`SELECT ${LISTED} FROM outbox WHERE account_id = ? ORDER BY id`).all(a.accountId) as OutboxRow[];
}

export function envelopeFor(store: Store, id: number): string[] {
  const row = store.sql('SELECT envelope FROM outbox WHERE id = ?').get(id) as { envelope: string } | undefined;
  return row ? JSON.parse(row.envelope) : [];
}

/** Null for an entry that is gone, and one whose message is held among the mail by now. */
export function rawOf(store: Store, id: number): Buffer | null {
  const raw = store.sql('SELECT raw FROM outbox WHERE id = ?').pluck().get(id) as Buffer | undefined;
  return raw?.length ? raw : null;
}

export function inviteFor(store: Store, id: number): OutboxInvite | null {
  const row = store.sql('SELECT invite FROM outbox WHERE id = ?').get(id) as { invite: string | null } | undefined;
  return row?.invite ? JSON.parse(row.invite) : null;
}

/**
 * Earliest due first, so that a message that keeps failing never holds back those behind it. A wait that began in what is
 * the future now is over: the clock was ahead then.
 */
export function claimNextSend(
  store: Store,
  a: { accountId: number; now?: Ms | null },
): (OutboxRow & { raw: Buffer }) | null {
  // all(), not get(): get() drops a failure to commit, and an entry that is not "sending" on disk may go twice.
  const [claimed] = store
    .sql(
      `UPDATE outbox SET state = 'sending', handed_at = NULL
       WHERE id = (SELECT id FROM outbox
                   WHERE account_id = @accountId AND state = 'queued' AND (send_after <= @now OR waits_since > @clock)
                   ORDER BY send_after, id LIMIT 1)
       RETURNING ${LISTED}, raw`,
    )
    .all({ accountId: a.accountId, now: a.now ?? Date.now(), clock: Date.now() }) as (OutboxRow & { raw: Buffer })[];
  return claimed ?? null;
}

/** Written just before the last bytes go to the server: from then on the message may have arrived. */
export function noteHandedOver(store: Store, a: { id: number }): void {
  store.atomic(() => {
    store.sql("UPDATE outbox SET handed_at = ? WHERE id = ? AND state = 'sending'").run(Date.now(), a.id);
    lookInSent(store, a.id);
  });
}

export function markSent(store: Store, a: { id: number; note?: string | null }): void {
  store.atomic(() => {
    store.sql("UPDATE outbox SET state = 'sent', last_error = ? WHERE id = ?").run(a.note ?? null, a.id);
    lookInSent(store, a.id);
  });
}

export function markSendFailed(
  store: Store,
  a: { id: number; error: string; retry: boolean; byServer?: boolean; now?: Ms | null; backoffMs?: number },
): void {
  if (!a.retry) {
    store.sql("UPDATE outbox SET state = 'failed', last_error = ? WHERE id = ? AND state <> 'sent'").run(a.error, a.id);
    return;
  }
  store
    .sql(
      `UPDATE outbox SET state = 'queued', last_error = @error, attempts = attempts + 1, waits_since = @now,
         put_off = @putOff,
         send_after = @now + COALESCE(@backoff, MIN(${MINUTE_MS} << MIN(attempts, 10), ${LONGEST_RETRY_MS}))
       WHERE id = @id AND state <> 'sent'`,
    )
    .run({
      id: a.id,
      error: a.error,
      now: a.now ?? Date.now(),
      backoff: a.backoffMs ?? null,
      putOff: a.byServer ? 1 : 0,
    });
}

/**
 * What was tried and is still queued waits no longer. What the server itself put off does, unless `evenPutOff`. Answers how
 * many that are.
 */
export function sendWaitingNow(store: Store, a: { accountId: number; evenPutOff: boolean }): number {
  const { changes } = store
    .sql(
      `UPDATE outbox SET send_after = @now, waits_since = @now
       WHERE account_id = @accountId AND state = 'queued' AND send_after > @now AND attempts > 0 AND put_off <= @putOff`,
    )
    .run({ accountId: a.accountId, now: Date.now(), putOff: a.evenPutOff ? 1 : 0 });
  return changes;
}

export function markSendUnknown(store: Store, a: { id: number }): void {
  store.sql("UPDATE outbox SET state = 'unknown' WHERE id = ? AND state = 'sending'").run(a.id);
}

/** What an interruption left behind before its last bytes went out has not arrived: it is due again at once. */
export function requeueInterrupted(store: Store, a: { accountId: number }): number {
  const { changes } = store
    .sql("UPDATE outbox SET state = 'queued' WHERE account_id = ? AND state = 'sending' AND handed_at IS NULL")
    .run(a.accountId);
  return changes;
}

/** An entry as a person names it, and the one state in which the answer counts. */
interface Answered {
  accountId: number;
  id: number;
  state: OutboxRow['state'];
}

export function cancelSend(store: Store, a: { accountId: number; id: number }): boolean {
  return remove(store, { ...a, state: 'queued' });
}

export function retrySend(store: Store, a: { accountId: number; id: number }): boolean {
  return queueAgain(store, { ...a, state: 'failed' });
}

export function discardSend(store: Store, a: { accountId: number; id: number }): boolean {
  return remove(store, { ...a, state: 'failed' });
}

/** On a sent entry the note is a list of those who did not get the message. */
export function clearSendNote(store: Store, a: { accountId: number; id: number }): boolean {
  const { changes } = store
    .sql("UPDATE outbox SET last_error = NULL WHERE id = ? AND account_id = ? AND state = 'sent'")
    .run(a.id, a.accountId);
  return changes > 0;
}

export function resolveUnknownSend(
  store: Store,
  a: { accountId: number; id: number; outcome: 'sent' | 'resend' | 'discard' },
): { settled: boolean } {
  const settle = { sent: settleAsSent, resend: queueAgain, discard: remove }[a.outcome];
  return { settled: settle(store, { accountId: a.accountId, id: a.id, state: 'unknown' }) };
}

function remove(store: Store, a: Answered): boolean {
  if (!isIn(store, a)) return false;
  store.atomic(() => {
    store.sql('DELETE FROM outbox WHERE id = ?').run(a.id);
    store.sql('DELETE FROM sent_copies WHERE outbox_id = ?').run(a.id);
  });
  return true;
}

function queueAgain(store: Store, a: Answered): boolean {
  if (!isIn(store, a)) return false;
  store
    .sql(
      `UPDATE outbox SET state = 'queued', send_after = @now, waits_since = @now, attempts = 0, last_error = NULL
       WHERE id = @id`,
    )
    .run({ id: a.id, now: Date.now() });
  return true;
}

function settleAsSent(store: Store, a: Answered): boolean {
  if (!isIn(store, a)) return false;
  markSent(store, a);
  return true;
}

const isIn = (store: Store, { id, accountId, state }: Answered): boolean =>
  store.sql('SELECT 1 FROM outbox WHERE id = ? AND account_id = ? AND state = ?').get(id, accountId, state) !==
  undefined;
