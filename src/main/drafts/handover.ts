import { DRAFT_HANDED_OFF, Refusal } from '@veltrane/desktop-core';
import type { ComposedMessage, DraftSnapshot } from '../../bridge/operations/drafts.ts';
import type { Mailbox } from '../mailbox/index.ts';
import type { SendQueued } from '../mailbox/send.ts';
import { StoredFiles } from './attachments.ts';
import type { Composer, Drafts } from './index.ts';

/** What Send names of a draft. A reply stays a reply: that is for the draft to know. */
type SentWords = Omit<DraftSnapshot, 'kind'>;

/** The draft that a message is made from, as it was written for this send. */
interface DraftHandover {
  id: number;
  rev: number;
  /** Null when the page that sends does not hold the writer. */
  composer: Composer | null;
}

/**
 * Queues what a composer holds. Its words are on disk as a draft before the message is built; from then on the draft
 * belongs to the outbox entry, which gives it back when the message is taken back.
 */
export async function sendComposed(
  drafts: Drafts,
  mailbox: Pick<Mailbox, 'send'>,
  { accountId, page, message }: { accountId: number; page: number; message: ComposedMessage },
): Promise<SendQueued> {
  const { text, html, sendAt, ...words } = message;
  const snapshot = { ...words, bodyText: text, bodyHtml: html };
  const handover = beforeSend(drafts, { accountId, page, snapshot });
  const draft = handover && { id: handover.id, rev: handover.rev };
  if (handover) drafts.beingSent.add(handover.id);
  try {
    const queued = await mailbox.send(accountId, { ...message, draft });
    afterSend(drafts, handover);
    // The draft keeps copies of its own, and gives those back.
    for (const id of message.attachmentIds) drafts.attachments.drop(id);
    return queued;
  } catch (failure) {
    // The page learns which draft holds its words, even when it never saved one.
    if (draft && failure instanceof Error) Object.assign(failure, { detail: { draftId: draft.id, rev: draft.rev } });
    throw failure;
  } finally {
    if (handover) drafts.beingSent.delete(handover.id);
    if (handover?.composer) handover.composer.sending = false;
  }
}

/** Cancels first. Nothing may run between the two, or the draft would be settled as one that nobody wants. */
export function takeBack(
  drafts: Drafts,
  mailbox: Pick<Mailbox, 'cancelSend'>,
  { accountId, outboxId }: { accountId: number; outboxId: number },
): { cancelled: boolean; reason: string | null; draftId: number | null } {
  const answer = mailbox.cancelSend(accountId, outboxId);
  return { ...answer, draftId: answer.cancelled ? releaseFor(drafts, { accountId, outboxId }) : null };
}

/** Makes the words durable. Null only when the mailbox is gone. */
function beforeSend(
  drafts: Drafts,
  { accountId, page, snapshot }: { accountId: number; page: number; snapshot: SentWords },
): DraftHandover | null {
  const { composer } = drafts;
  const isRenewed = drafts.attachments.renewCopies(snapshot.attachmentIds);
  const isOwn = composer?.page === page && composer.writer.accountId === accountId && !composer.writer.gone;
  if (!isOwn) return withoutWriter(drafts, accountId, page, snapshot);

  const { writer, files } = composer;
  drafts.put(composer, { ...snapshot, kind: composer.pending?.kind || composer.kind });
  if (isRenewed) files.renew();
  writer.flush({ durable: true });
  files.landed(writer.rev);
  if (writer.id === null) {
    // Nothing but a sign-off, perhaps, but it can be taken back like any other message.
    const saved = drafts.store.saveDraftDurable({
      ...drafts.fieldsOf(composer),
      accountId,
      sessionId: drafts.sessionId,
      allowEmpty: true,
    });
    if (saved.id === null) return null;
    writer.id = saved.id;
    writer.rev = saved.rev;
    files.landed(saved.rev);
  }
  composer.sending = true;
  return { id: writer.id, rev: writer.rev, composer };
}

/**
 * Another window's composer is being written, and its draft must not become this message. This page's own draft does,
 * if it is still as the page left it; else a fresh one.
 */
function withoutWriter(drafts: Drafts, accountId: number, page: number, snapshot: SentWords): DraftHandover | null {
  const { store, sessionId, composer, letGo } = drafts;
  const own = letGo.get(page);
  if (own && drafts.sent.has(own.id)) {
    // Asked once. Pressed again, it goes again.
    letGo.delete(page);
    throw new Refusal(
      'SENT_ELSEWHERE',
      'This message was already sent from another window. Press Send again only to send it a second time.',
    );
  }
  const kind = own?.kind ?? (snapshot.inReplyTo ? 'reply' : 'new');
  const files = new StoredFiles([], 0);
  files.note(snapshot.attachmentIds);
  const fields = drafts.fieldsOf({ pending: { ...snapshot, kind }, kind, files });
  const save = { ...fields, accountId, sessionId, allowEmpty: true };

  const isFree = own?.accountId === accountId && own.id !== composer?.writer.id;
  const again = isFree ? store.saveDraftDurable({ ...save, id: own.id, expectRev: own.rev }) : null;
  const { id, rev } = again?.written ? again : store.saveDraftDurable(save);
  if (id === null) return null;
  // An ordinary entry of Drafts, should the message be refused.
  store.closeDraft({ accountId, id });
  letGo.set(page, { accountId, id, rev, kind });
  return { id, rev, composer: null };
}

/** The message is queued: the composer it came from lets go of its draft, if it is still open. */
function afterSend(drafts: Drafts, sent: DraftHandover | null): void {
  if (sent) drafts.sent.add(sent.id);
  if (sent?.composer) drafts.closeActive({ token: sent.composer.token });
}

/** The message was taken back: its draft is open again. */
function releaseFor(
  { store, sessionId, sent }: Drafts,
  { accountId, outboxId }: { accountId: number; outboxId: number },
): number | null {
  const id = store
    .sql(`SELECT id FROM drafts WHERE account_id = ? AND outbox_id = ? AND state = '${DRAFT_HANDED_OFF}'`)
    .pluck()
    .get(accountId, outboxId);
  if (typeof id !== 'number' || !store.releaseDraft({ accountId, id, sessionId })) return null;
  sent.delete(id);
  return id;
}
