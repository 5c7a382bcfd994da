import { type Ms, type ParsedAttachment, type ParsedMessage, parseInvite, parseMessage } from '@veltrane/desktop-core';
import type { FetchMessageObject, MessageAddressObject } from 'imapflow';
import { rawHeader } from './list-unsubscribe.ts';

/** One message as it came from the server, flat, ready for the store. */
export interface FetchedMessage {
  uid: number;
  messageId: string | null;
  subject: string | null;
  /** The sender's address, or the display name where there is no address. */
  from: string | null;
  /** Addresses only: whose move a conversation is depends on comparing them. */
  to: string[];
  cc: string[];
  inReplyTo: string | null;
  /** Message ids joined by one space. */
  references: string | null;
  listUnsubscribe: string | null;
  /** Null: not judged, because no body was read. */
  hasAttachment: boolean | null;
  calendarUid: string | null;
  /** In capitals. */
  calendarMethod: string | null;
  date: Ms | null;
  flags: string[];
  /** The raw message, byte for byte; null when the server sent no body. */
  source: Buffer | null;
  text: string;
  /** As the sender wrote it: never to be shown unsanitised. */
  html: string | null;
}

type Fetched = Pick<FetchMessageObject, 'uid'> & Partial<FetchMessageObject>;

/** Never fails: one odd message must not stop a fetch of thousands. What cannot be read is null, the bytes stay whole. */
export async function normalise(fetched: Fetched): Promise<FetchedMessage> {
  const { envelope = {} } = fetched;
  const source = fetched.source ?? null;
  const parsed = source ? await parseMessage(source).catch(() => null) : null;
  return {
    uid: fetched.uid,
    messageId: envelope.messageId || parsed?.messageId || null,
    subject: legible(envelope.subject) ?? parsed?.subject ?? (envelope.subject || null),
    from: senderOf(envelope.from) ?? senderOf(parsed?.from ? [parsed.from] : []),
    to: addressesOf(envelope.to ?? parsed?.to),
    cc: addressesOf(envelope.cc ?? parsed?.cc),
    inReplyTo: envelope.inReplyTo || parsed?.inReplyTo || null,
    references: parsed?.references.join(' ') || null,
    listUnsubscribe: parsed && rawHeader(parsed, 'List-Unsubscribe'),
    hasAttachment: parsed && hasAttachedFile(parsed),
    ...meetingOf(parsed),
    date: timeOf(envelope.date ?? parsed?.date ?? fetched.internalDate),
    flags: [...(fetched.flags ?? [])],
    source,
    text: parsed?.text ?? '',
    html: parsed?.html ?? null,
  };
}

/** Whether a file came with the message: the one answer, at fetch time and for mail stored long before. */
export function hasAttachedFile(message: Pick<ParsedMessage, 'attachments'> | null | undefined): boolean {
  return message?.attachments.some(isSentFile) ?? false;
}

const SEAL = /^application\/(?:x-)?(?:pkcs7-signature|pgp-signature|pgp-keys)/i;

function isSentFile(part: ParsedAttachment): boolean {
  if (/^text\/calendar/i.test(part.contentType) || isCalendarFile(part)) return false;
  if (SEAL.test(part.contentType) || part.related) return false;
  // A logo or the picture of a signature.
  return !(part.disposition === 'inline' && /^image\//i.test(part.contentType));
}

const isCalendarFile = (part: ParsedAttachment): boolean => /\.ics$/i.test(part.filename ?? '');

/** The meeting a message is about. Its method is read with it: invitation, answer and cancellation share one UID. */
function meetingOf(message: ParsedMessage | null): Pick<FetchedMessage, 'calendarUid' | 'calendarMethod'> {
  const none = { calendarUid: null, calendarMethod: null };
  // Some senders label the part as plain bytes and let the file name carry the meaning.
  const part = message?.attachments.find((each) => /text\/calendar/i.test(each.contentType) || isCalendarFile(each));
  if (!part) return none;
  try {
    const invite = parseInvite(part.content.toString());
    return invite?.uid ? { calendarUid: invite.uid, calendarMethod: invite.method?.toUpperCase() || null } : none;
  } catch {
    return none;
  }
}

/** A subject in bare eight-bit text arrives ruined in the envelope; the message itself still holds its bytes. */
function legible(text: string | undefined): string | null {
  return text && !text.includes('\ufffd') ? text : null;
}

function senderOf(from: MessageAddressObject[] | undefined): string | null {
  return from?.[0]?.address || from?.[0]?.name || null;
}

function addressesOf(entries: MessageAddressObject[] | undefined): string[] {
  return (entries ?? []).map((entry) => entry.address ?? '').filter((address) => address !== '');
}

function timeOf(date: Date | string | Ms | undefined): Ms | null {
  const time = date === undefined ? Number.NaN : new Date(date).getTime();
  return Number.isNaN(time) ? null : time;
}
