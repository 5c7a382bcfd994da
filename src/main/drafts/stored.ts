import type { DraftRow } from '@veltrane/desktop-core';
import type { AttachmentChip, ComposerDraft, DraftSnapshot } from '../../bridge/operations/drafts.ts';

/** What a stored draft says, so that the first write after it was opened again writes it back as it was. */
export const snapshotOf = (row: DraftRow, chips: AttachmentChip[]): DraftSnapshot => ({
  ...wordsOf(row),
  references: row.refs,
  attachmentIds: chips.map(({ id }) => id),
});

export const wordsOf = (row: DraftRow): Omit<DraftSnapshot, 'references' | 'attachmentIds'> => ({
  aliasId: row.alias_id,
  kind: row.kind,
  to: row.to_addrs,
  cc: row.cc_addrs,
  bcc: row.bcc_addrs,
  subject: row.subject,
  bodyText: row.body_text,
  bodyHtml: row.body_html,
  inReplyTo: row.in_reply_to,
  threadId: row.thread_id,
});

export function composerDraft(row: DraftRow, snapshot: DraftSnapshot): ComposerDraft {
  const { kind, attachmentIds, ...words } = snapshot;
  return { ...words, id: row.id, rev: row.rev, forkedFrom: row.forked_from, updatedAt: row.updated_at };
}
