import type { DraftListRow, Ms } from '../records.ts';
import { Refusal } from '../refusal.ts';
import type { Store } from './index.ts';

export type { DraftListRow };

export const DRAFT_OPEN = 'open';
export const DRAFT_HANDED_OFF = 'handed-off';

const SNIPPET_LENGTH = 200;

export interface DraftAttachment {
  position: number;
  filename: string;
  mime: string;
  /** Null: the file could not be kept. Its name tells the person what is missing. */
  bytes: Uint8Array | null;
}

export interface DraftSaveFields {
  aliasId: number | null;
  kind: string;
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  bodyText: string;
  bodyHtml: string | null;
  inReplyTo: string | null;
  refs: string | null;
  threadId: string | null;
  sendAt: Ms | null;
  attachments: DraftAttachment[] | null;
}

/** A save states the whole draft: a field left out is an empty one, except `attachments`, where it means unchanged. */
export interface DraftSave extends Partial<DraftSaveFields> {
  accountId: number;
  sessionId: string;
  id?: number | null;
  expectRev?: number | null;
  ignoreText?: string | null;
  allowEmpty?: boolean;
}

export interface DraftSaved {
  written: boolean;
  id: number | null;
  rev: number;
  gone: boolean;
}

export interface DraftRow {
  id: number;
  account_id: number;
  rev: number;
  state: string;
  kind: string;
  alias_id: number | null;
  to_addrs: string;
  cc_addrs: string;
  bcc_addrs: string;
  subject: string;
  body_text: string;
  body_html: string | null;
  prev_body_html: string | null;
  in_reply_to: string | null;
  refs: string | null;
  thread_id: string | null;
  send_at: Ms | null;
  forked_from: number | null;
  updated_at: Ms;
  session_id: string;
  closed_cleanly: 0 | 1;
  offer_count: number;
  outbox_id: number | null;
  /** A file that could not be kept has neither size nor bytes. */
  attachments: { filename: string; mime: string; size: number | null; bytes?: Buffer | null }[];
}

const GONE: DraftSaved = { written: false, id: null, rev: 0, gone: true };

/** Nothing is ever overwritten: a save made from an older state becomes a second copy. Opens a transaction of its own. */
export function saveDraftDurable(store: Store, a: DraftSave): DraftSaved {
  return store.transaction(() => {
    if (a.id == null) {
      if (!a.allowEmpty && isEmpty(a)) return { written: false, id: null, rev: 0, gone: false };
      return addDraft(store, a, { rev: 0, forkedFrom: null });
    }
    const held = store.sql('SELECT rev, state FROM drafts WHERE id = ? AND account_id = ?').get(a.id, a.accountId) as
      | { rev: number; state: string }
      | undefined;
    if (!held) return GONE;
    if (held.state !== DRAFT_OPEN) return { written: false, id: a.id, rev: held.rev, gone: false };
    if (a.expectRev == null || a.expectRev === held.rev) return writeDraft(store, a.id, a);
    // The copy counts on from the writer's own rev, so that a changed rev always tells of a landed write.
    return addDraft(store, a, { rev: a.expectRev, forkedFrom: a.id });
  });
}

export const saveDraft = saveDraftDurable;

function addDraft(store: Store, a: DraftSave, from: { rev: number; forkedFrom: number | null }): DraftSaved {
  const { changes, lastInsertRowid } = store
    .sql(
      `INSERT INTO drafts (account_id, rev, forked_from, updated_at, session_id)
       SELECT id, ?, ?, 0, '' FROM accounts WHERE id = ?`,
    )
    .run(from.rev, from.forkedFrom, a.accountId);
  // Its mailbox was removed: the composer must hear that its words are kept nowhere.
  if (changes === 0) return GONE;
  const id = Number(lastInsertRowid);
  if (!a.attachments) {
    store
      .sql(
        `INSERT INTO draft_attachments (draft_id, position, filename, mime, bytes, is_missing)
         SELECT ?, position, filename, mime, bytes, is_missing FROM draft_attachments WHERE draft_id = ?`,
      )
      .run(id, from.forkedFrom);
  }
  return writeDraft(store, id, a);
}

function writeDraft(store: Store, id: number, a: DraftSave): DraftSaved {
  const { rev } = store
    .sql(
      `UPDATE drafts SET rev = rev + 1, kind = @kind, alias_id = @aliasId, to_addrs = @to, cc_addrs = @cc,
         bcc_addrs = @bcc, subject = @subject, in_reply_to = @inReplyTo, refs = @refs, thread_id = @threadId,
         send_at = @sendAt, updated_at = @now, session_id = @sessionId, closed_cleanly = 0, offer_count = 0,
         body_text = @bodyText, body_html = @bodyHtml,
         prev_body_html = CASE WHEN body_html IS @bodyHtml THEN prev_body_html ELSE body_html END
       WHERE id = @id RETURNING rev`,
    )
    .get({
      id,
      now: Date.now(),
      sessionId: a.sessionId,
      kind: a.kind ?? 'new',
      aliasId: a.aliasId ?? null,
      to: a.to ?? '',
      cc: a.cc ?? '',
      bcc: a.bcc ?? '',
      subject: a.subject ?? '',
      bodyText: a.bodyText ?? '',
      bodyHtml: a.bodyHtml ?? null,
      inReplyTo: a.inReplyTo ?? null,
      refs: a.refs ?? null,
      threadId: a.threadId || null,
      sendAt: a.sendAt ?? null,
    }) as { rev: number };
  if (a.attachments) replaceAttachments(store, id, a.attachments);
  return { written: true, id, rev, gone: false };
}

function replaceAttachments(store: Store, draftId: number, attachments: DraftAttachment[]): void {
  store.sql('DELETE FROM draft_attachments WHERE draft_id = ?').run(draftId);
  const insert = store.sql(
    `INSERT INTO draft_attachments (draft_id, position, filename, mime, bytes, is_missing)
     VALUES (?, ?, ?, ?, COALESCE(?, x''), ?)`,
  );
  for (const { position, filename, mime, bytes } of attachments) {
    insert.run(draftId, position, filename, mime, bytes, bytes === null ? 1 : 0);
  }
}

/** Nothing was written but what `ignoreText` names. */
export function isEmpty(a: Omit<DraftSave, 'accountId' | 'sessionId'>): boolean {
  if (a.attachments?.length) return false;
  if ([a.to, a.cc, a.bcc, a.subject].some((line) => line?.trim())) return false;
  const body = withoutSpace(a.bodyText);
  return body === '' || body === withoutSpace(a.ignoreText);
}

function withoutSpace(text: string | null | undefined): string {
  return (text ?? '').replace(/\s+/g, '');
}

export function getDraft(
  store: Store,
  a: { accountId: number; id: number; withAttachmentBytes?: boolean },
): DraftRow | null {
  const row = store.sql('SELECT * FROM drafts WHERE id = ? AND account_id = ?').get(a.id, a.accountId);
  return row ? withAttachments(store, row as DraftColumns, a.withAttachmentBytes) : null;
}

type DraftColumns = Omit<DraftRow, 'attachments'>;

function withAttachments(store: Store, row: DraftColumns, bytes = false): DraftRow {
  const attachments = store
    .sql(
      `SELECT filename, mime, iif(is_missing, NULL, length(bytes)) AS size
         ${bytes ? ', iif(is_missing, NULL, bytes) AS bytes' : ''}
       FROM draft_attachments WHERE draft_id = ? ORDER BY position`,
    )
    .all(row.id) as DraftRow['attachments'];
  return { ...row, attachments };
}

/** Takes an open draft over for this session, under the same id. */
export function adoptDraft(store: Store, a: { accountId: number; id: number; sessionId: string }): { rev: number } {
  // all(), not get(): get() drops a failure to commit.
  const [adopted] = store
    .sql(
      `UPDATE drafts SET session_id = ?, closed_cleanly = 0
       WHERE id = ? AND account_id = ? AND state = '${DRAFT_OPEN}' RETURNING rev`,
    )
    .all(a.sessionId, a.id, a.accountId) as { rev: number }[];
  if (!adopted) throw new Refusal('DRAFT_GONE', 'That draft is no longer there.');
  return adopted;
}

export function closeDraft(store: Store, a: { accountId: number; id: number }): boolean {
  const { changes } = store
    .sql(`UPDATE drafts SET closed_cleanly = 1 WHERE id = ? AND account_id = ? AND state = '${DRAFT_OPEN}'`)
    .run(a.id, a.accountId);
  return changes > 0;
}

/** Opens a handed-off draft again; until a composer closes it, a crash leaves it to be offered back. */
export function releaseDraft(store: Store, a: { accountId: number; id: number; sessionId: string }): boolean {
  const { changes } = store
    .sql(
      `UPDATE drafts SET state = '${DRAFT_OPEN}', outbox_id = NULL, session_id = ?, closed_cleanly = 0
       WHERE id = ? AND account_id = ? AND state = '${DRAFT_HANDED_OFF}'`,
    )
    .run(a.sessionId, a.id, a.accountId);
  return changes > 0;
}

export function drafts(store: Store, a: { accountId: number; limit?: number }): DraftListRow[] {
  const rows = store
    .sql(
      `SELECT id, to_addrs, subject, substr(body_text, 1, ${SNIPPET_LENGTH}) AS snippet, updated_at, kind,
         (SELECT COUNT(*) FROM draft_attachments WHERE draft_id = drafts.id) AS attachments, forked_from, closed_cleanly
       FROM drafts WHERE account_id = ? AND state = '${DRAFT_OPEN}' ORDER BY updated_at DESC, id DESC LIMIT ?`,
    )
    .all(a.accountId, a.limit ?? 200) as DraftListRow[];
  // SQLite counts characters, the snippet UTF-16 units.
  return rows.map((row) => ({ ...row, snippet: row.snippet.slice(0, SNIPPET_LENGTH) }));
}

export function draftCounts(store: Store, a: { accountId: number }): { open: number } {
  return store
    .sql(`SELECT COUNT(*) AS open FROM drafts WHERE account_id = ? AND state = '${DRAFT_OPEN}'`)
    .get(a.accountId) as { open: number };
}

/** What a run or a page that died left behind. */
export function recoveredDrafts(store: Store, a: { accountId: number; sessionId: string }): DraftRow[] {
  const rows = store
    .sql(
      `SELECT * FROM drafts
       WHERE account_id = ? AND state = '${DRAFT_OPEN}' AND closed_cleanly = 0 AND session_id <> ?
       ORDER BY updated_at DESC, id DESC`,
    )
    .all(a.accountId, a.sessionId) as DraftColumns[];
  return rows.map((row) => withAttachments(store, row));
}

export function markDraftsOffered(store: Store, ids: number[]): void {
  store
    .sql('UPDATE drafts SET offer_count = offer_count + 1 WHERE id IN (SELECT value FROM json_each(?))')
    .run(JSON.stringify(ids));
}

/**
 * Answers the row as it was, or null. Opens a transaction of its own.
 * A draft handed to the outbox is not discarded: its words are what "Take it back" gives back.
 */
export function discardDraft(store: Store, a: { accountId: number; id: number }): DraftRow | null {
  const draft = getDraft(store, { ...a, withAttachmentBytes: true });
  if (draft?.state !== DRAFT_OPEN) return null;
  store.transaction(() => deleteDrafts(store, [draft.id]));
  truncateLog(store);
  return draft;
}

/** Opens a transaction of its own. */
export function discardDraftsForAccount(store: Store, a: { accountId: number }): { discarded: number } {
  const ids = store.sql('SELECT id FROM drafts WHERE account_id = ?').pluck().all(a.accountId) as number[];
  if (ids.length === 0) return { discarded: 0 };
  store.transaction(() => deleteDrafts(store, ids));
  truncateLog(store);
  return { discarded: ids.length };
}

/**
 * Settles the drafts behind messages that were sent or whose entry has gone. It runs all day long, so it opens a
 * transaction, its own, only when there is something to settle.
 */
export function reapHandedOffDrafts(
  store: Store,
  a: { accountId?: number | null } = {},
): { deleted: number; released: number } {
  const settled = store
    .sql(
      `SELECT drafts.id, outbox.id IS NOT NULL AS sent FROM drafts LEFT JOIN outbox ON outbox.id = drafts.outbox_id
       WHERE drafts.state = '${DRAFT_HANDED_OFF}' AND drafts.account_id = COALESCE(?, drafts.account_id)
         AND (outbox.id IS NULL OR outbox.state = 'sent')`,
    )
    .all(a.accountId ?? null) as { id: number; sent: 0 | 1 }[];
  if (settled.length === 0) return { deleted: 0, released: 0 };
  const sent = settled.filter((draft) => draft.sent).map((draft) => draft.id);
  const taken = settled.filter((draft) => !draft.sent).map((draft) => draft.id);
  store.transaction(() => {
    deleteDrafts(store, sent);
    store
      .sql(
        `UPDATE drafts SET state = '${DRAFT_OPEN}', outbox_id = NULL, closed_cleanly = 1
         WHERE id IN (SELECT value FROM json_each(?))`,
      )
      .run(JSON.stringify(taken));
  });
  if (sent.length > 0) truncateLog(store);
  return { deleted: sent.length, released: taken.length };
}

function deleteDrafts(store: Store, ids: number[]): void {
  const list = JSON.stringify(ids);
  store.sql('DELETE FROM draft_attachments WHERE draft_id IN (SELECT value FROM json_each(?))').run(list);
  store.sql('DELETE FROM drafts WHERE id IN (SELECT value FROM json_each(?))').run(list);
}

/** Deleted rows are overwritten in the file, but older pages in the log still hold their words. */
function truncateLog(store: Store): void {
  try {
    store.truncateLog();
  } catch (failure) {
    // The deletion itself stands, and the next one truncates the log again.
    console.error('[store] could not clear a deleted draft from the log:', failure);
  }
}
