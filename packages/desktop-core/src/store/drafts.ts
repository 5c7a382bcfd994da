import type { Ms } from '../records.ts';
import type { Store } from './index.ts';

export const DRAFT_OPEN = 'open';
export const DRAFT_HANDED_OFF = 'handed-off';

export interface DraftAttachment {
  position: number;
  filename: string;
  mime: string;
  bytes: Uint8Array;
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
  attachments: { filename: string; mime: string; size: number; bytes?: Buffer }[];
}

export interface DraftListRow {
  id: number;
  to_addrs: string;
  subject: string;
  snippet: string;
  updated_at: Ms;
  kind: string;
  attachments: number;
  forked_from: number | null;
  closed_cleanly: 0 | 1;
} // never Bcc

export function saveDraftDurable(store: Store, a: DraftSave): DraftSaved {
  throw new Error('saveDraftDurable: not built yet');
}

export function saveDraft(store: Store, a: DraftSave): DraftSaved {
  throw new Error('saveDraft: not built yet');
}

export function getDraft(
  store: Store,
  a: { accountId: number; id: number; withAttachmentBytes?: boolean },
): DraftRow | null {
  throw new Error('getDraft: not built yet');
}

export function adoptDraft(store: Store, a: { accountId: number; id: number; sessionId: string }): { rev: number } {
  throw new Error('adoptDraft: not built yet');
}

export function closeDraft(store: Store, a: { accountId: number; id: number }): boolean {
  throw new Error('closeDraft: not built yet');
}

export function releaseDraft(store: Store, a: { accountId: number; id: number; sessionId: string }): boolean {
  throw new Error('releaseDraft: not built yet');
}

export function drafts(store: Store, a: { accountId: number; limit?: number }): DraftListRow[] {
  throw new Error('drafts: not built yet');
}

export function draftCounts(store: Store, a: { accountId: number }): { open: number } {
  throw new Error('draftCounts: not built yet');
}

export function recoveredDrafts(store: Store, a: { accountId: number; sessionId: string }): DraftRow[] {
  throw new Error('recoveredDrafts: not built yet');
}

export function markDraftsOffered(store: Store, ids: number[]): void {
  throw new Error('markDraftsOffered: not built yet');
}

export function discardDraft(store: Store, a: { accountId: number; id: number }): DraftRow | null {
  throw new Error('discardDraft: not built yet');
}

export function discardDraftsForAccount(store: Store, a: { accountId: number }): { discarded: number } {
  throw new Error('discardDraftsForAccount: not built yet');
}

export function reapHandedOffDrafts(
  store: Store,
  a?: { accountId?: number | null },
): { deleted: number; released: number } {
  throw new Error('reapHandedOffDrafts: not built yet');
}
