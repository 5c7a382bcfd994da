import {
  attachedFiles,
  fileNames,
  isAutomatic,
  isCalendar,
  type ParsedMessage,
  parseInvite,
  parseMessage,
} from '@veltrane/desktop-core/reading';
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
  /** A program sent it by itself. */
  automatic: boolean;
  hasAttachment: boolean;
  fileNames: string[];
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
    automatic: isAutomatic({ headers: Object.fromEntries(message.headers) }),
    hasAttachment: hasAttachedFile(message),
    fileNames: fileNames(message),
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

export function calendarText({ attachments }: Pick<ParsedMessage, 'attachments'>): string | null {
  return attachments.find(isCalendar)?.content.toString() ?? null;
}

/** Whether a file came with the message: the one answer, at fetch time and for mail stored long before. */
export function hasAttachedFile(message: Pick<ParsedMessage, 'attachments'> | null | undefined): boolean {
  return message ? attachedFiles(message).length > 0 : false;
}
