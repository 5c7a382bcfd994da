import {
  findLinks,
  inspectLink,
  inspectSecured,
  isCryptoPart,
  type ParsedAttachment,
  type ParsedMessage,
  parseMessage,
  type SanitisedHtml,
  sanitiseHtml,
  wordsOf,
} from '@veltrane/desktop-core/reading';
import type { AttachmentInfo } from '@veltrane/desktop-core/records';
import type { OpenedMessage, RichBody, WaysOut } from '../../bridge/operations/reading.ts';
import { unsubscribeOf } from '../../sync/list-unsubscribe.ts';
import { imageKind, safeFilename } from './file-kinds.ts';
import { inspectAllLinks, withoutAnchors } from './links.ts';
import { parseMailto } from './mailto.ts';

/** What of a stored message there is to read. The HTML is kept beside the bytes, and shown also when they are damaged. */
export interface Opening {
  raw: Uint8Array | null;
  html: string | null;
}

export type OpenedBody = Pick<OpenedMessage, 'text' | 'rich' | 'attachments' | 'secured' | 'unsubscribe' | 'links'>;

export interface Opened {
  /** Null when there are no bytes, or none that can be taken apart. */
  parsed: ParsedMessage | null;
  body: OpenedBody;
  /** Where the remote pictures are, by their index in the body. They never go to a page. */
  pictures: string[];
}

export async function readOpened({ raw, html }: { raw: Buffer | null; html: string | null }): Promise<Opened> {
  const parsed = raw && (await parseStored(raw).catch(() => null));
  return opened(parsed, html);
}

/** Its HTML is read by `opened`, which shows it. */
export const parseStored = (raw: Buffer): Promise<ParsedMessage> => parseMessage(raw, { wordsOfHtml: false });

export function opened(parsed: ParsedMessage | null, html: string | null): Opened {
  const clean = html ? sanitiseHtml(html) : null;
  const rich = html && clean ? richBody(html, clean, parsed?.attachments ?? []) : null;
  const written =
    parsed?.ownText === false ? wordsOf(rich?.nodes ?? sanitiseHtml(parsed.html ?? '').nodes) : parsed?.text;
  const text = written?.trim() ?? '';
  const looseText = parsed?.ownText === false && rich ? wordsOf(withoutAnchors(rich.nodes)) : text;
  const attachments = parsed?.attachments.map(attachmentInfo) ?? [];
  const body = {
    text,
    rich,
    attachments: attachments.filter((part) => !isCryptoPart(part)),
    secured: inspectSecured({ contentType: parsed?.contentType ?? '', attachments, text }),
    unsubscribe: parsed && waysOut(parsed),
    links: inspectAllLinks(looseText, rich, findLinks, inspectLink),
  };
  return { parsed, body, pictures: clean?.images.map(({ src }) => src) ?? [] };
}

/** Refused elements that a browser would have shown. Not the furniture of a document, such as its head and styles. */
export const REFUSED_AND_VISIBLE =
  /<\s*(?:iframe|object|embed|applet|svg|math|form|button|input|select|textarea|noscript|img)\b/i;

function richBody(html: string, clean: SanitisedHtml, parts: ParsedAttachment[]): RichBody {
  const { nodes, blocked, images, inline } = clean;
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
  return { index, filename: safeFilename(filename, index, contentType), contentType, size, cid, inline };
}

/** A mail to several addresses is no way off a list that the person could judge. */
function waysOut(parsed: ParsedMessage): WaysOut | null {
  const ways = unsubscribeOf(parsed);
  if (!ways?.mailto) return ways;
  const mail = parseMailto(ways.mailto);
  return { ...ways, mail: mail?.to.length === 1 ? mail : null };
}
