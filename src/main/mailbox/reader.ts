import { cut, type MessageBrief, type MessageRow, oneOfEach, splitAddresses } from '@veltrane/desktop-core';
import type { MessageSummary, OpenedMessage } from '../../bridge/operations/reading.ts';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import { isSeen, parseFlags } from './flags.ts';
import { isGone } from './gone.ts';
import type { Mailbox } from './index.ts';
import { integrityOf } from './stored-body.ts';

export type { MessageRef, MessageSummary, OpenedMessage };

export function rowToSummary(row: MessageBrief): MessageSummary {
  const { folder, uidvalidity, uid } = row;
  return {
    threadId: row.thread_id || `${folder}:${uidvalidity}:${uid}`,
    outbound: row.outbound === 1,
    folder,
    uidvalidity,
    uid,
    subject: cut(row.subject || '(no subject)'),
    from: cut(row.from_addr || 'unknown sender'),
    date: row.date_utc || null,
    unread: !isSeen(parseFlags(row.flags)),
    to: splitAddresses(row.to_addrs),
    cc: splitAddresses(row.cc_addrs),
    ...(isGone(row) && { gone: true as const }),
  };
}

export function conversation(mailbox: Mailbox, accountId: number, threadId: string): MessageSummary[] {
  return oneOfEach(mailbox.store.threadMessages({ accountId, threadId })).map(rowToSummary);
}

/** Everything a page shows of one message, from this computer alone. Opening marks nothing read. */
export async function open(mailbox: Mailbox, accountId: number, message: MessageRef): Promise<OpenedMessage | null> {
  const row = storedMessage(mailbox, accountId, message);
  if (!row) return null;
  const { thread_id: threadId, message_id: messageId, date_utc: date } = row;
  if (threadId && messageId) mailbox.readPlaces.note(accountId, row, { threadId, messageId, date });
  const stored = integrityOf(mailbox.store, row.blob_hash);
  const { parsed, body } = await mailbox.bodies.opened(stored === 'ok' ? row.blob_hash : null, row.html);
  const integrity = stored === 'ok' && !parsed ? 'unreadable' : stored;
  return { ...rowToSummary(row), ...body, integrity, preview: row.preview };
}

export function storedMessage(
  { store, readPlaces }: Mailbox,
  accountId: number,
  message: MessageRef,
): MessageRow | null {
  const { folder, uidvalidity, uid } = readPlaces.now(accountId, message);
  return store.getMessage({ accountId, folder, uidvalidity, uid });
}
