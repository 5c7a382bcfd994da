import { randomUUID } from 'node:crypto';
import { detectMimeType } from 'nodemailer/lib/mime-funcs';
import MimeNode from 'nodemailer/lib/mime-node';

export * from './answering.ts';

/** The same for everybody: a message's id tells nothing about the person or their servers. */
const MESSAGE_ID_DOMAIN = 'veltrane.example';

export interface CalendarPart {
  method?: string;
  content: string;
}

export interface MailAttachment {
  filename: string;
  content: Uint8Array;
}

export interface ComposeInput {
  /** A whole From value, made safe for a header by `fromHeader`. */
  from: string;
  to: string | string[];
  cc?: string[];
  /** Never written: blind recipients stand in the envelope alone. */
  bcc?: string[];
  subject?: string;
  text?: string;
  /** Already made harmless. */
  html?: string | null;
  calendar?: CalendarPart | null;
  messageId?: string | null;
  inReplyTo?: string | null;
  references?: string | null;
  date?: Date | null;
  headers?: Record<string, string> | null;
  attachments?: MailAttachment[] | null;
}

export interface BuiltMessage {
  messageId: string;
  raw: Buffer;
  to: string[];
  subject: string;
}

/**
 * Minted before the first attempt and never left to a server: after a crash, "is this id in Sent?" tells whether the
 * message went.
 */
export function mintMessageId(): string {
  return `<${randomUUID()}@${MESSAGE_ID_DOMAIN}>`;
}

/** Builds a message once. These bytes are stored, sent on every attempt, and filed in Sent. */
export async function build(input: ComposeInput): Promise<BuiltMessage> {
  const messageId = input.messageId ?? mintMessageId();
  const to = [input.to].flat().filter((address) => address !== '');
  const subject = input.subject ?? '';
  const message = joined('multipart/mixed', [bodyOf(input), ...(input.attachments ?? []).map(attachmentPart)]);
  for (const [name, value] of Object.entries(input.headers ?? {})) message.addHeader(name, value);
  const fields = {
    From: input.from,
    To: to.join(', '),
    Cc: input.cc?.join(', '),
    Subject: subject,
    'Message-ID': messageId,
    'In-Reply-To': input.inReplyTo,
    References: input.references,
    Date: input.date,
  };
  for (const [name, value] of Object.entries(fields)) if (value) message.setHeader(name, value);
  return { messageId, raw: await message.build(), to, subject };
}

function bodyOf({ text = '', html, calendar }: ComposeInput): MimeNode {
  const forms = [new MimeNode('text/plain; charset=utf-8').setContent(withLineEnds(text))];
  if (html) forms.push(new MimeNode('text/html; charset=utf-8').setContent(withLineEnds(html)));
  if (calendar) {
    const type = `text/calendar; charset=utf-8; method=${calendar.method ?? 'REQUEST'}`;
    forms.push(new ReadablePart(type).setContent(withLineEnds(calendar.content)));
  }
  return joined('multipart/alternative', forms);
}

function attachmentPart({ filename, content }: MailAttachment): MimeNode {
  const type = detectMimeType(filename);
  // These types say that the content is mail itself, which may not be encoded and would not arrive byte for byte.
  const safe = /^(?:message|multipart)\//.test(type) ? 'application/octet-stream' : type;
  return new MimeNode(safe, { filename })
    .setHeader('Content-Disposition', 'attachment')
    .setHeader('Content-Transfer-Encoding', 'base64')
    .setContent(Buffer.from(content));
}

function joined(type: string, parts: MimeNode[]): MimeNode {
  const [only] = parts;
  if (only && parts.length === 1) return only;
  const whole = new Multipart(type);
  for (const part of parts) whole.appendChild(part);
  return whole;
}

/** A bare CR or LF would be changed on its way out, and what is sent must be what is stored. */
const withLineEnds = (text: string): string => text.replace(/\r\n?|\n/g, '\r\n');

/** Left as it is, where the library would hide accents and long lines behind an encoding. */
class ReadablePart extends MimeNode {
  override getTransferEncoding(): string {
    return /^[\0-\x7f]*$/.test(String(this.content)) ? '7bit' : '8bit';
  }
}

/** RFC 2045 section 6.4: what holds an 8bit part is 8bit itself. */
class Multipart extends MimeNode {
  override getTransferEncoding(): string | false {
    return this.childNodes.some((part) => part.getTransferEncoding() === '8bit') && '8bit';
  }
}
