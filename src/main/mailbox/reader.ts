import {
  type AttachmentInfo,
  findLinks,
  inspectLink,
  inspectSecured,
  isCryptoPart,
  type MessageRow,
  type ParsedAttachment,
  type ParsedMessage,
  sanitiseHtml,
  splitAddresses,
} from '@veltrane/desktop-core';
import type { MarkedRead, MessageSummary, OpenedMessage, RichBody, WaysOut } from '../../bridge/operations/reading.ts';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import { unsubscribeOf } from '../../sync/list-unsubscribe.ts';
import { messageOf } from '../log.ts';
import { parseMailto } from '../mailto.ts';
import { tellServer } from './connect.ts';
import { imageKind, safeFilename } from './file-kinds.ts';
import { isSeen, parseFlags, SEEN } from './flags.ts';
import type { Mailbox } from './index.ts';
import { inspectAllLinks, withoutAnchored } from './links.ts';
import { integrityOf } from './stored-body.ts';

export type { MarkedRead, MessageRef, MessageSummary, OpenedMessage };

export function rowToSummary(row: MessageRow): MessageSummary {
  const { folder, uidvalidity, uid } = row;
  return {
    threadId: row.thread_id || `${folder}:${uidvalidity}:${uid}`,
    outbound: row.outbound === 1,
    folder,
    uidvalidity,
    uid,
    subject: row.subject || '(no subject)',
    from: row.from_addr || 'unknown sender',
    date: row.date_utc || null,
    unread: !isSeen(parseFlags(row.flags)),
    to: splitAddresses(row.to_addrs),
    cc: splitAddresses(row.cc_addrs),
  };
}

export function conversation(mailbox: Mailbox, accountId: number, threadId: string): MessageSummary[] {
  return mailbox.store.threadMessages({ accountId, threadId }).map(rowToSummary);
}

/** Everything a page shows of one message, from this computer alone. Opening marks nothing read. */
export async function open(mailbox: Mailbox, accountId: number, message: MessageRef): Promise<OpenedMessage | null> {
  const row = storedMessage(mailbox, accountId, message);
  if (!row) return null;
  const integrity = integrityOf(mailbox.store, row.blob_hash);
  const parsed = integrity === 'ok' ? await bodyOf(mailbox, row) : null;
  const text = parsed?.text.trim() ?? '';
  // Kept beside the body, so a message with a damaged one can still be read.
  const rich = row.html ? richBody(row.html, parsed?.attachments ?? []) : null;
  const find: typeof findLinks = (words) =>
    parsed?.ownText === false ? withoutAnchored(findLinks(words), rich?.nodes ?? []) : findLinks(words);
  const attachments = parsed?.attachments.map(attachmentInfo) ?? [];
  return {
    ...rowToSummary(row),
    text,
    rich,
    attachments: attachments.filter((part) => !isCryptoPart(part)),
    secured: inspectSecured({ contentType: parsed?.contentType ?? '', attachments, text }),
    unsubscribe: parsed && waysOut(parsed),
    links: inspectAllLinks(text, rich, find, inspectLink),
    integrity,
    preview: row.preview,
  };
}

export function storedMessage(
  { store }: Mailbox,
  accountId: number,
  { folder, uidvalidity, uid }: MessageRef,
): MessageRow | null {
  return store.getMessage({ accountId, folder, uidvalidity, uid });
}

async function bodyOf(mailbox: Mailbox, row: MessageRow): Promise<ParsedMessage | null> {
  try {
    return row.blob_hash ? await mailbox.bodies.parsed(row.blob_hash) : null;
  } catch (failure) {
    mailbox.log(`could not read message ${row.uid} of ${row.folder}: ${messageOf(failure)}`);
    return null;
  }
}

/** Refused elements that a browser would have shown. Not the furniture of a document, such as its head and styles. */
export const REFUSED_AND_VISIBLE =
  /<\s*(?:iframe|object|embed|applet|svg|math|form|button|input|select|textarea|noscript|img)\b/i;

function richBody(html: string, parts: ParsedAttachment[]): RichBody {
  const { nodes, blocked, images, inline } = sanitiseHtml(html);
  // The page lists no file that the body shows. One that it names as a picture and that is none would be seen nowhere.
  const notShown = new Set(parts.filter(({ content }) => imageKind(content) === null).map(({ cid }) => cid));
  return {
    nodes,
    blocked,
    blockedVisible: REFUSED_AND_VISIBLE.test(html),
    imageCount: images.length,
    inline: inline.filter((cid) => !notShown.has(cid)),
  };
}

function attachmentInfo({ index, filename, contentType, size, cid, disposition }: ParsedAttachment): AttachmentInfo {
  const inline = disposition?.toLowerCase() === 'inline' || cid !== null;
  return { index, filename: safeFilename(filename, index), contentType, size, cid, inline };
}

/** A mail to several addresses is no way off a list that the person could judge. */
function waysOut(parsed: ParsedMessage): WaysOut | null {
  const ways = unsubscribeOf(parsed);
  if (!ways?.mailto) return ways;
  const mail = parseMailto(ways.mailto);
  return { ...ways, mail: mail?.to.length === 1 ? mail : null };
}

/** Here first: the person has read it, whether or not the server can be told. */
export async function markRead(mailbox: Mailbox, accountId: number, message: MessageRef): Promise<MarkedRead> {
  const row = storedMessage(mailbox, accountId, message);
  if (!row) return { changed: false };
  const flags = parseFlags(row.flags);
  if (isSeen(flags)) return { changed: false, alreadyRead: true };
  const { folder, uidvalidity, uid } = row;
  mailbox.store.setFlags({ accountId, folder, uidvalidity, uid, flags: [...flags, SEEN] });
  const server = await tellServer(mailbox, accountId, 'mark read', (client) =>
    client.markSeen(folder, uid, { uidvalidity }),
  );
  return { changed: true, server };
}
