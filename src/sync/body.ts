import { type ParsedAttachment, type ParsedMessage, parseInvite, parseMessage } from '@veltrane/desktop-core/reading';
import { rawHeader } from './list-unsubscribe.ts';

/** What a message's own bytes tell, beside what the server says of it. */
export interface MessageBody {
  messageId: string | null;
  subject: string | null;
  from: ParsedMessage['from'];
  to: ParsedMessage['to'];
  cc: ParsedMessage['cc'];
  date: ParsedMessage['date'];
  inReplyTo: string | null;
  references: string[];
  listUnsubscribe: string | null;
  hasAttachment: boolean;
  calendarUid: string | null;
  /** In capitals. */
  calendarMethod: string | null;
  text: string;
  html: string | null;
}

export async function readBody(source: Buffer): Promise<MessageBody> {
  const message = await parseMessage(source);
  const { messageId, subject, from, to, cc, date, inReplyTo, references, text, html } = message;
  return {
    ...{ messageId, subject, from, to, cc, date, inReplyTo, references, text, html },
    listUnsubscribe: rawHeader(message, 'List-Unsubscribe'),
    hasAttachment: hasAttachedFile(message),
    ...meetingOf(calendarText(message)),
  };
}

/** The meeting a message is about. Its method is read with it: invitation, answer and cancellation share one UID. */
function meetingOf(calendar: string | null): Pick<MessageBody, 'calendarUid' | 'calendarMethod'> {
  try {
    const invite = calendar ? parseInvite(calendar) : null;
    if (invite?.uid) return { calendarUid: invite.uid, calendarMethod: invite.method.toUpperCase() || null };
  } catch {
    // Stored as an ordinary message.
  }
  return { calendarUid: null, calendarMethod: null };
}

/** Some senders label the part as plain bytes and let the file name carry the meaning. */
export function calendarText({ attachments }: Pick<ParsedMessage, 'attachments'>): string | null {
  const calendar = attachments.find((part) => /text\/calendar/i.test(part.contentType) || isCalendarFile(part));
  return calendar?.content.toString() ?? null;
}

/** Whether a file came with the message: the one answer, at fetch time and for mail stored long before. */
export function hasAttachedFile(message: Pick<ParsedMessage, 'attachments'> | null | undefined): boolean {
  return message?.attachments.some(isSentFile) ?? false;
}

const SEAL = /^application\/(?:x-)?(?:pkcs7-signature|pkcs7-mime; smime-type=signed-data|pgp-signature|pgp-keys)/i;

function isSentFile(part: ParsedAttachment): boolean {
  if (/^text\/calendar/i.test(part.contentType) || isCalendarFile(part)) return false;
  if (SEAL.test(part.contentType) || part.related) return false;
  // A logo or the picture of a signature.
  return !(part.disposition === 'inline' && /^image\//i.test(part.contentType));
}

const isCalendarFile = (part: ParsedAttachment): boolean => /\.ics$/i.test(part.filename ?? '');
