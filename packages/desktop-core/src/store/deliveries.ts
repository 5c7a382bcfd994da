import type { MessageKey, Ms } from '../records.ts';
import { putBlob } from './blobs.ts';
import { settle } from './conversations.ts';
import type { Store } from './index.ts';
import { isAtWork } from './long-work.ts';
import type { PutMessage } from './messages.ts';
import { putMessage } from './messages.ts';
import { markComplete, noteRefillTried } from './ranges.ts';
import { indexMessage } from './search-index.ts';

/** What one request brought from a server. Plain data, so that it can be written by another thread. */
export interface Delivery extends Omit<MessageKey, 'uid'> {
  messages: DeliveredMessage[];
  /**
   * Messages that were held when they were asked for. One that is not any more was deleted or moved meanwhile: the answer
   * is older than that, and would bring it back for good.
   */
  heldBefore: number[];
  /** Messages with a lower number are older than what is held here: nobody takes them for new mail. */
  oldBelow: number;
  /** So are those dated no later than this: mail that was held under earlier numbers of the folder is as new. */
  oldUntil?: Ms | null;
  /** Read anew from the stored bytes: it says nothing about the server. */
  reread?: true;
  /** Written in the transaction of the last message. */
  completes: Completed | null;
}

export interface DeliveredMessage
  extends Omit<PutMessage, keyof MessageKey | 'blobHash' | 'bodyComplete' | 'previewText' | 'oldMail'> {
  uid: number;
  /** The raw message, byte for byte; null when the server sent no body. */
  source: Uint8Array | null;
  text: string;
  /** Of the files that somebody sent along. */
  fileNames?: string[];
}

export type Completed =
  /** Everything between these numbers was asked for, whether or not there is a message. */
  | { kind: 'range'; lo: number; hi: number }
  /** Bodies that were asked for again, also those that did not come. */
  | { kind: 'refill'; uids: number[] };

/** Nothing is written for a mailbox that was removed, or into a folder that was renamed or numbered afresh meanwhile. */
export type Delivered = { kind: 'stored'; messages: number } | { kind: 'no-mailbox' } | { kind: 'folder-changed' };

/** For another thread: short messages share their memory with others, and all of it would be sent along. */
export function ownBytes(delivery: Delivery): Delivery {
  const messages = delivery.messages.map((message) => ({
    ...message,
    source: message.source && new Uint8Array(message.source),
  }));
  return { ...delivery, messages };
}

/**
 * The one writer of fetched messages. It opens transactions of its own: when another thread waits for its turn, it keeps
 * what it has written so far and then goes on.
 */
export function writeDelivery(store: Store, delivery: Delivery): Delivered {
  const { messages } = delivery;
  const written = { reached: 0, stored: 0 };
  do {
    const part = store.transaction(() => refusalOf(store, delivery) ?? writeSome(store, delivery, written.reached));
    if ('kind' in part) return part;
    written.reached = part.reached;
    written.stored += part.stored;
  } while (written.reached < messages.length);
  return { kind: 'stored', messages: written.stored };
}

function refusalOf(
  store: Store,
  { accountId, folder, uidvalidity, reread, completes }: Delivery,
): Exclude<Delivered, { kind: 'stored' }> | null {
  // Bytes name no mailbox: those of one that was removed meanwhile would stay for good.
  if (!store.sql('SELECT 1 FROM accounts WHERE id = ?').get(accountId)) return { kind: 'no-mailbox' };
  if (isAtWork(store, { accountId, folder })) return { kind: 'folder-changed' };
  const held = store.sql('SELECT uidvalidity FROM folders WHERE account_id = ? AND name = ?').pluck();
  // What a search finds may lie in a folder that was never fetched.
  const expected = completes?.kind === 'range' ? undefined : uidvalidity;
  return reread || (held.get(accountId, folder) ?? expected) === uidvalidity ? null : { kind: 'folder-changed' };
}

function writeSome(store: Store, delivery: Delivery, from: number): { reached: number; stored: number } {
  const { accountId, folder, uidvalidity, messages, heldBefore, completes } = delivery;
  const here = store.sql('SELECT 1 FROM messages WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?');
  const gone = new Set(heldBefore.filter((uid) => !here.get(accountId, folder, uidvalidity, uid)));
  let reached = from;
  let stored = 0;
  for (const message of messages.slice(from)) {
    if (reached > from && store.isAsked()) break;
    reached += 1;
    if (gone.has(message.uid)) continue;
    write(store, delivery, message);
    stored += 1;
  }
  const numbered = { accountId, folder, uidvalidity };
  if (reached === messages.length) {
    if (completes?.kind === 'range') markComplete(store, { ...numbered, lo: completes.lo, hi: completes.hi });
    if (completes?.kind === 'refill') noteRefillTried(store, { ...numbered, uids: completes.uids });
  }
  // Else the first list after this would have to, while its window waits.
  settle(store);
  return { reached, stored };
}

function write(store: Store, delivery: Delivery, { source, text, fileNames, ...message }: DeliveredMessage): void {
  const { accountId, folder, uidvalidity, oldBelow, oldUntil, reread } = delivery;
  const key = { accountId, folder, uidvalidity, uid: message.uid };
  const bodyComplete = source !== null && source.length > 0;
  putMessage(store, {
    ...message,
    ...key,
    reread,
    previewText: text,
    bodyComplete,
    blobHash: bodyComplete ? putBlob(store, source) : null,
    oldMail: message.uid < oldBelow || (message.dateUtc ?? Number.POSITIVE_INFINITY) <= (oldUntil ?? 0),
  });
  if (!bodyComplete) return;
  const { subject, fromAddr } = message;
  indexMessage(store, { ...key, subject: subject ?? '', sender: fromAddr ?? '', body: text, fileNames });
}
