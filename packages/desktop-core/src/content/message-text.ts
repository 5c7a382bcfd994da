import { Readable, Transform, type TransformCallback } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import {
  type AttachmentStream,
  type Headers,
  MailParser,
  type MailParserOptions,
  type MessageText,
  parseAddressHeader,
} from 'mailparser';
import type { Ms } from '../records.ts';
import { decodeText } from './charset.ts';
import { toPlainText } from './plain-text.ts';
import { sanitiseHtml } from './sanitise.ts';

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

/** Reads one message as the server sent it. Rejects only what has no readable structure at all. */
export async function parseMessage(raw: Buffer): Promise<ParsedMessage> {
  const parts = await splitMessage(raw, {});
  if (!isGarbled(parts)) return describe(parts);
  const readable = await splitMessage(relabelled(raw), { Iconv: CharsetFromBytes, defaultTextCharset: UNLABELLED });
  // The bytes of the attachments are never touched, only their names are read again.
  const attachments = readable.attachments.map((part, index) => ({
    ...part,
    content: parts.attachments[index]?.content ?? part.content,
  }));
  return describe({ ...readable, attachments });
}

interface MessageParts {
  headers: Headers;
  headerLines: ParsedMessage['headerLines'];
  body: MessageText;
  attachments: { part: AttachmentStream; content: Buffer }[];
}

class MessageParser extends MailParser {
  /** Plain parts that stand between HTML parts, such as the footer of a mailing list, join the HTML this way. */
  override textToHtml(text: string): string {
    const escaped = text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
    return `<div>${escaped.replaceAll('\n', '<br>')}</div>`;
  }
}

function splitMessage(raw: Buffer, charsets: MailParserOptions): Promise<MessageParts> {
  return new Promise((resolve, reject) => {
    const parser = new MessageParser({
      ...charsets,
      checksumAlgo: false,
      // HTML without a plain twin is then only reported, as an error beside the text: turning it into text is our job.
      maxHtmlLengthToParse: 0,
      // Mailparser never ends on an embedded message without a body. As an attachment it also stays whole.
      ignoreEmbedded: true,
    });
    const attachments: Promise<MessageParts['attachments'][number]>[] = [];
    let body: MessageText = { type: 'text' };
    parser.on('error', reject);
    parser.on('data', (part) => {
      if (part.type === 'text') {
        body = part;
        return;
      }
      const attachment = readAttachment(part);
      attachment.catch(reject);
      attachments.push(attachment);
    });
    parser.on('end', () => {
      const headers = parser.headers || new Map();
      const headerLines = (parser.headerLines || []).map(({ key, line }) => ({
        key,
        line: Buffer.from(line, 'latin1').toString(),
      }));
      Promise.all(attachments).then((read) => resolve({ headers, headerLines, body, attachments: read }), reject);
    });
    Readable.from(piecesOf(raw)).pipe(parser);
  });
}

/** Read whole, 25 MB would hold up everything else for a tenth of a second. */
const PIECE = 65_536;

function* piecesOf(raw: Buffer): Generator<Buffer> {
  for (let start = 0; start < raw.length; start += PIECE) yield raw.subarray(start, start + PIECE);
}

async function readAttachment(part: AttachmentStream): Promise<MessageParts['attachments'][number]> {
  const content = await buffer(part.content);
  part.release?.();
  return { part, content };
}

function describe({ headers, headerLines, body, attachments }: MessageParts): ParsedMessage {
  const values = new Map(headerLines.map(({ key, line }) => [key, line.slice(line.indexOf(':') + 1).trim()]));
  const addresses = (key: string) => addressesIn(headerLines, key);
  const html = body.html ?? null;
  const ownText = html === null || (body.textConversionError === undefined && (body.text ?? '').trim() !== '');
  return {
    contentType: (values.get('content-type') ?? '').replace(/;.*/s, '').trim().toLowerCase(),
    headerLines,
    headers: values,
    subject: textHeader(headers, 'subject'),
    from: addresses('from')[0] ?? null,
    to: addresses('to'),
    cc: addresses('cc'),
    bcc: addresses('bcc'),
    replyTo: addresses('reply-to'),
    date: dateOf(values.get('date') ?? ''),
    messageId: textHeader(headers, 'message-id'),
    inReplyTo: textHeader(headers, 'in-reply-to'),
    references: [headers.get('references') ?? []].flat().filter((id) => typeof id === 'string'),
    text: ownText ? (body.text ?? '') : toPlainText(sanitiseHtml(html).nodes).replace(/\n{3,}/g, '\n\n'),
    ownText,
    html,
    attachments: attachments.map(({ part, content }, index) => ({
      index,
      filename: part.filename || null,
      contentType: part.contentType || 'application/octet-stream',
      size: content.length,
      cid: part.cid || null,
      disposition: part.contentDisposition || null,
      related: part.related === true,
      content,
    })),
  };
}

function textHeader(headers: Headers, key: string): string | null {
  const value = headers.get(key);
  return typeof value === 'string' && value !== '' ? value : null;
}

function addressesIn(lines: ParsedMessage['headerLines'], key: string): MailAddress[] {
  const values = lines.filter((line) => line.key === key).map(({ line }) => line.slice(line.indexOf(':') + 1));
  return parseAddressHeader(values, { flatten: true, decodePunycode: false }).value.map(({ name, address }) => ({
    name,
    address: address ?? '',
  }));
}

function dateOf(written: string): Ms | null {
  const date = Date.parse(written.replace(/\s+/g, ' '));
  return Number.isNaN(date) ? null : date;
}

/** Signs of text read in a wrong charset. Where they are the writer's own, a second reading changes nothing. */
const GARBLED = /\ufffd|\x1b\$|[\xa1-\xff]{4}|[ÂÃ][\x80-\xbf]|â€/;

function isGarbled({ headerLines, body, attachments }: MessageParts): boolean {
  const names = [...attachments.map(({ part }) => part.filename ?? ''), ...headerLines.map(({ line }) => line)];
  const shown = [body.text ?? '', body.html ?? '', ...names];
  return shown.some((text) => GARBLED.test(text));
}

/** A charset name that no decoder knows, so that the bytes decide. */
const UNLABELLED = 'unlabelled';

/**
 * The message with its headers in UTF-8 and without the labels that claim UTF-8 or ASCII: text under those is never
 * handed to a decoder of ours.
 */
function relabelled(raw: Buffer): Buffer {
  const text = raw.toString('latin1');
  const label = /charset\s*=\s*["']?([\w.:-]+)/i.exec(text)?.[1] ?? null;
  const inUtf8 = (header: string) =>
    /[\x80-\xff]/.test(header)
      ? Buffer.from(decodeText(Buffer.from(header, 'latin1'), label)).toString('latin1')
      : header;

  const headEnd = Math.max(text.search(/\r?\n\r?\n/), 0);
  const withoutLabels = (headers: string) =>
    headers.replace(/^content-(?:type|disposition):.*(?:\r?\n[ \t].*)*/gim, (header) =>
      inUtf8(header).replace(/(charset\s*=\s*["']?)(?:utf-?8|(?:us-)?ascii)\b/i, `$1${UNLABELLED}`),
    );
  // A part's headers stand right behind its boundary; elsewhere the same words are the writer's.
  const parts = text.slice(headEnd).replace(/^--.*(?:\r?\n.+)*/gm, withoutLabels);
  return Buffer.from(withoutLabels(inUtf8(text.slice(0, headEnd))) + parts, 'latin1');
}

/** Stands where the parser expects a converter from a named charset, and lets the bytes have their say. */
class CharsetFromBytes extends Transform {
  private readonly chunks: Buffer[] = [];
  private readonly charset: string;

  constructor(charset: string) {
    super();
    this.charset = charset;
  }

  override _transform(chunk: Buffer, _encoding: BufferEncoding, done: TransformCallback): void {
    this.chunks.push(chunk);
    done();
  }

  override _flush(done: TransformCallback): void {
    done(null, Buffer.from(decodeText(Buffer.concat(this.chunks), this.charset)));
  }
}
