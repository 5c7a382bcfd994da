import {
  bareAddress,
  fromHeader,
  looksLikeAddress,
  type OutboxInvite,
  prepareOutgoing,
  splitAddresses,
} from '@veltrane/desktop-core';
import type { SendQueued } from '../../bridge/operations/sending.ts';
import { build, type CalendarPart } from '../../send/compose.ts';
import { refused } from '../../sync/refusals.ts';
import * as attach from '../files/attach.ts';
import { requireAccount } from './config.ts';
import { identityFor } from './identities.ts';
import type { Mailbox } from './index.ts';

export type { SendQueued };

/** Recipients may carry display names; each text may hold several, separated by commas. */
export interface SendRequest {
  to: string | string[];
  cc?: string | string[];
  /** They stand in the envelope only. */
  bcc?: string | string[];
  subject?: string;
  text: string;
  /** Null: a plain message. */
  html?: string | null;
  inReplyTo?: string | null;
  references?: string | null;
  threadId?: string | null;
  /** How long to hold the message; absent: the usual undo window. */
  undoMs?: number;
  /** When to send it, instead of after an undo window. */
  sendAt?: number | null;
  headers?: Record<string, string> | null;
  attachmentIds?: string[] | null;
  calendar?: CalendarPart | null;
  /** The composer's draft, which becomes this message. */
  draft?: { id: number; rev: number } | null;
  /** Null: the mailbox's own address. */
  aliasId?: number | null;
  /** What the calendar must put back when this message never leaves. */
  invite?: OutboxInvite | null;
  /** Writes what must be true exactly when the message is queued. Not for a composer's draft. */
  alongside?: () => void;
}

/**
 * The one way out for every message. Its bytes are built here, once: they are what is sent on every attempt and filed in
 * Sent. Whatever is refused, nothing was queued.
 */
export async function send(mailbox: Mailbox, accountId: number, request: SendRequest): Promise<SendQueued> {
  requireAccount(mailbox, accountId);
  const { address, name } = identityFor(mailbox, accountId, request.aliasId ?? null);
  const to = splitAddresses(request.to);
  const cc = splitAddresses(request.cc);
  const bcc = splitAddresses(request.bcc);
  if (to.length === 0) throw refused('NO_RECIPIENT', 'Please say who this is going to.');
  refuseBadAddresses([...to, ...cc, ...bcc]);

  const { inReplyTo, references, headers, calendar, draft, threadId, invite, sendAt } = request;
  const { messageId, raw, subject } = await build({
    ...prepareOutgoing(request.html ?? null, request.text),
    from: fromHeader(address, name),
    to,
    cc,
    subject: request.subject,
    inReplyTo,
    references,
    // Lists put mail in the order of these dates: dated when it was written, it would lie under what came since.
    date: new Date(Math.max(sendAt ?? 0, Date.now())),
    headers,
    calendar,
    attachments: attach.resolve(request.attachmentIds ?? null),
  });

  const built = { accountId, messageId, raw, undoMs: request.undoMs, sendAt };
  const queued = draft
    ? mailbox.store.promoteDraft({ ...built, id: draft.id, expectRev: draft.rev })
    : mailbox.store.atomic(() => {
        request.alongside?.();
        return mailbox.store.queueSend({
          ...built,
          to,
          envelopeTo: [...to, ...cc, ...bcc].map(bareAddress),
          subject,
          threadId,
          invite,
        });
      });
  return { ...queued, messageId, to, subject, scheduled: Boolean(sendAt) };
}

function refuseBadAddresses(addresses: string[]): void {
  const bad = addresses.filter((address) => !looksLikeAddress(address)).map((address) => `"${address}"`);
  if (bad.length === 0) return;
  throw refused(
    'BAD_RECIPIENT',
    bad.length === 1
      ? `${bad[0]} is not an email address. Check it before sending.`
      : `These are not email addresses: ${bad.join(', ')}.`,
  );
}
