import libmime from 'libmime';
import addressparser from 'nodemailer/lib/addressparser';
import type { Ms } from '../records.ts';
import { readableHeader, shownHeader, withBareBytes } from './header-text.ts';
import { holdersOf, readLetter, setApart } from './letter.ts';
import { type MimePart, readParts } from './mime-parts.ts';

export interface MailAddress {
  name: string;
  address: string;
}

export interface ParsedAttachment {
  /** Its place among all parts that are not the message's own text, counted from 0. */
  index: number;
  /** As the sender wrote it: not safe to save under. */
  filename: string | null;
  contentType: string;
  size: number;
  /** The content id without its angle brackets. */
  cid: string | null;
  disposition: string | null;
  /** Shown inside the HTML by its content id. */
  related: boolean;
  content: Buffer;
}

export interface ParsedMessage {
  /** The type of the whole message without its parameters, in lower case; empty when none is given. */
  contentType: string;
  /** Every header line as it came, folded lines included, by its name in lower case. */
  headerLines: { key: string; line: string }[];
  /** What stands behind each header's colon. Of a header that occurs twice, the last. */
  headers: Map<string, string>;
  subject: string | null;
  from: MailAddress | null;
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  replyTo: MailAddress[];
  date: Ms | null;
  messageId: string | null;
  inReplyTo: string | null;
  references: string[];
  /** The sender's plain text, or the words of the HTML where there is none. */
  text: string;
  /** The text is the sender's own, not the words of the HTML. */
  ownText: boolean;
  /** The HTML as it came: never to be shown unsanitised. */
  html: string | null;
  attachments: ParsedAttachment[];
}

/**
 * Reads one message as the server sent it. Rejects what is built to have no end, such as 1,000 parts. Without
 * `wordsOfHtml` the text of a message that has only HTML stays empty, for callers that read the HTML themselves.
 */
export async function parseMessage(raw: Buffer, { wordsOfHtml = true } = {}): Promise<ParsedMessage> {
  const parts = await readParts(raw);
  const label = parts.find(({ charset }) => charset !== null)?.charset ?? null;
  const lines = parts[0]?.headerLines ?? [];
  const headerLines = lines.map(({ key, line }) => ({ key, line: withBareBytes(line, label) }));
  const headers = new Map(headerLines.map(({ key, line }) => [key, behindColon(line).trim()]));
  const all = (key: string) =>
    lines.filter((line) => line.key === key).map(({ line }) => readableHeader(behindColon(line), label));
  const addresses = (key: string) => addressesIn(all(key));
  const ids = (key: string) => all(key).join(' ').split(/\s+/).filter(Boolean).map(bracketed);
  const { letter, files } = setApart(parts);
  return {
    contentType: (headers.get('content-type') ?? '').replace(/;.*/s, '').trim().toLowerCase(),
    headerLines,
    headers,
    subject: shownHeader(all('subject')[0] ?? '') || null,
    from: addresses('from')[0] ?? null,
    to: addresses('to'),
    cc: addresses('cc'),
    bcc: addresses('bcc'),
    replyTo: addresses('reply-to'),
    date: dateOf(headers.get('date') ?? ''),
    messageId: ids('message-id')[0] ?? null,
    inReplyTo: ids('in-reply-to')[0] ?? null,
    references: ids('references'),
    ...readLetter(letter, { wordsOfHtml }),
    attachments: files.map((part, index) => attachmentOf(part, index, label)),
  };
}

const behindColon = (line: string): string => line.slice(line.indexOf(':') + 1);

const bracketed = (id: string): string => `<${id.replace(/^<|>$/g, '')}>`;

function addressesIn(values: string[]): MailAddress[] {
  return values
    .flatMap((value) => addressparser(value, { flatten: true }))
    .map(({ name, address }) => ({ name: shownHeader(name), address: plainAddress(address) }));
}

/** Encoded words have no place in an address (RFC 2047, section 5): one may hide another address behind the real one. */
function plainAddress(written: string): string {
  const address = shownHeader(written);
  return address === written || /^[^\s@]+@[^\s@]+$/.test(address) ? address : '';
}

function dateOf(written: string): Ms | null {
  const date = Date.parse(written.replace(/\s+/g, ' '));
  return Number.isNaN(date) ? null : date;
}

const ANY_BYTES = 'application/octet-stream';

function attachmentOf(part: MimePart, index: number, label: string | null): ParsedAttachment {
  const value = (key: string) => {
    const line = part.headerLines.find((each) => each.key === key)?.line ?? '';
    return readableHeader(behindColon(line), label)
      .replace(/\r?\n[ \t]*/g, ' ')
      .trim();
  };
  const filename = parameter(value('content-disposition'), 'filename') ?? parameter(value('content-type'), 'name');
  const { type, disposition, content } = part;
  const cid = value('content-id').replace(/^<|>$/g, '').trim() || null;
  return {
    index,
    filename,
    contentType: type === ANY_BYTES && filename !== null ? libmime.detectMimeType(filename) : type,
    size: content.length,
    cid,
    disposition,
    related: cid !== null && holdersOf(part).some((holder) => holder.type === 'multipart/related'),
    content,
  };
}

/** What was percent-encoded (RFC 2231) is read by then: a second reading could turn a harmless name into another. */
function parameter(header: string, name: string): string | null {
  const { params, decodedParams } = libmime.parseHeaderValue(header, { stripComments: true });
  const written = params[name] ?? '';
  return (decodedParams.includes(name) ? written : shownHeader(written)) || null;
}
