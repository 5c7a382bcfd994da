import type { DraftRow } from '@veltrane/desktop-core';
import type { DiscardedDraft, RecoveredDraft } from '../../bridge/operations/drafts.ts';
import type { Drafts } from './index.ts';
import { wordsOf } from './stored.ts';

/** How long a draft that was thrown away can be put back. */
export const UNDO_DISCARD_MS = 30_000;
/** A draft that was ignored twice is not offered a third time. It stays in Drafts. */
export const RECOVERY_OFFERS = 2;
const SNIPPET_LENGTH = 200;

/** The draft that each page threw away last, for as long as it can be put back. It is written nowhere. */
export class ThrownAway {
  readonly #held = new Map<number | undefined, DraftRow>();

  hold(row: DraftRow, page?: number): void {
    this.#held.set(page, row);
    setTimeout(() => this.forget((each) => each === row), UNDO_DISCARD_MS).unref();
  }

  from(accountId: number, page?: number): DraftRow | null {
    const row = this.#held.get(page);
    return row?.account_id === accountId ? row : null;
  }

  forget(which: (row: DraftRow) => boolean): void {
    for (const [page, row] of this.#held) if (which(row)) this.#held.delete(page);
  }
}

/** Drafts that a run or a page was still holding when it died. Every answer that names one counts as an offer of it. */
export function recovered(drafts: Drafts, accountId: number): RecoveredDraft[] {
  const { store, sessionId, composer } = drafts;
  const offered = store
    .recoveredDrafts({ accountId, sessionId })
    // Another window may be writing one that it opened before a page died.
    .filter(({ id, offer_count }) => offer_count < RECOVERY_OFFERS && id !== composer?.writer.id);
  if (offered.length > 0) store.markDraftsOffered(offered.map(({ id }) => id));
  return offered.map((row) => ({
    id: row.id,
    subject: row.subject,
    to: row.to_addrs,
    snippet: row.body_text.slice(0, SNIPPET_LENGTH),
    attachments: row.attachments.length,
    updatedAt: row.updated_at,
  }));
}

export function keep({ store }: Drafts, accountId: number, ids: number[]): { kept: number } {
  return { kept: ids.filter((id) => store.closeDraft({ accountId, id })).length };
}

export interface Discarding {
  /** To another mailbox. It is not held: what was thrown away before can still be put back. */
  isMoved?: boolean;
  /** Whose page asks. What another one is writing is not its to throw away. */
  page?: number;
}

export function discard(
  drafts: Drafts,
  accountId: number,
  id: number,
  { isMoved = false, page }: Discarding,
): DiscardedDraft {
  const { composer } = drafts;
  if (composer?.writer.accountId === accountId && composer.writer.id === id) {
    if (page !== undefined && page !== composer.page) return { discarded: false };
    drafts.abandon(composer);
  }
  const row = drafts.store.discardDraft({ accountId, id });
  if (!row) return { discarded: false };
  if (!isMoved) drafts.thrownAway.hold(row, page);
  return { discarded: true, subject: row.subject, id: row.id };
}

/** Writes the draft anew. It is let go of only once it is on disk again. */
export function restore(drafts: Drafts, accountId: number, page?: number): { restored: boolean; id?: number | null } {
  const row = drafts.thrownAway.from(accountId, page);
  if (!row) return { restored: false };
  const { written, id } = drafts.store.saveDraftDurable({
    accountId,
    sessionId: drafts.sessionId,
    allowEmpty: true,
    ...wordsOf(row),
    refs: row.refs,
    attachments: row.attachments.map(({ filename, mime, bytes }, position) => ({
      position,
      filename,
      mime,
      bytes: bytes ?? null,
    })),
  });
  drafts.thrownAway.forget((each) => each === row);
  if (id !== null) drafts.store.closeDraft({ accountId, id });
  return { restored: written, id };
}

export function forgetAccount(drafts: Drafts, accountId: number): { discarded: number } {
  const { composer, thrownAway } = drafts;
  if (composer?.writer.accountId === accountId) drafts.abandon(composer);
  thrownAway.forget((row) => row.account_id === accountId);
  return drafts.store.discardDraftsForAccount({ accountId });
}
