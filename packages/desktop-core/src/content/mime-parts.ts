import { once } from 'node:events';
import mailsplit, { type MimeNode } from '@zone-eu/mailsplit';
import { signedContent } from './signed-content.ts';
import { transferDecoded } from './transfer-encoding.ts';

/** One part of a message, or the whole of it, with what its transfer encoding carried. */
export interface MimePart {
  /** The part that this one stands in. */
  parent: MimePart | null;
  /** In lower case, without parameters; but see `SIGNED_LETTER`. */
  type: string;
  /** As they came: one character is one byte. */
  headerLines: { key: string; line: string }[];
  charset: string | null;
  disposition: string | null;
  /** It has a file name. */
  named: boolean;
  flowed: boolean;
  delSp: boolean;
  /** Empty for a part that only holds others. */
  content: Buffer;
}

/** A signature with the letter inside: its parts follow it as if it were a multipart. */
const SIGNED_LETTER = 'application/pkcs7-mime; smime-type=signed-data';

/** A message signed in a message signed in a message has no honest use. */
const MOST_ENVELOPES = 3;

/** All parts of a message in their order, each after the one that holds it. Rejects what is built to have no end. */
export async function readParts(raw: Buffer, within: MimePart | null = null, envelopes = 0): Promise<MimePart[]> {
  const read = await splitMessage(raw);
  const known = new Map<MimeNode, MimePart>();
  const parts: MimePart[] = [];
  for (const { node, pieces } of read) {
    const parent = node.parentNode ? (known.get(node.parentNode) ?? within) : within;
    const part: MimePart = {
      parent,
      type: node.contentType || 'text/plain',
      headerLines: node.headers ? node.headers.getList() : [],
      charset: node.charset || null,
      disposition: node.disposition || null,
      named: Boolean(node.filename),
      flowed: node.flowed,
      delSp: node.delSp,
      content: transferDecoded(Buffer.concat(pieces), node.encoding || null),
    };
    known.set(node, part);
    parts.push(part);
    const letter = envelopes < MOST_ENVELOPES && isEnvelope(node) ? signedContent(part.content) : null;
    if (!letter) continue;
    part.type = SIGNED_LETTER;
    parts.push(...(await readParts(letter, part, envelopes + 1)));
  }
  return parts;
}

/** A file that was signed as a file has a name of its own, such as "invoice.xml.p7m". */
function isEnvelope({ contentType, filename }: MimeNode): boolean {
  return /^application\/(?:x-)?pkcs7-mime$/.test(contentType || '') && /^(?:smime\.p7m)?$/i.test(filename || '');
}

interface SplitPart {
  node: MimeNode;
  pieces: Buffer[];
}

async function splitMessage(raw: Buffer): Promise<SplitPart[]> {
  const parts = new Map<MimeNode, SplitPart>();
  // An embedded message stays whole, as a file.
  const splitter = new mailsplit.Splitter({ ignoreEmbedded: true });
  splitter.on('data', (chunk) => {
    if (chunk.type === 'node') parts.set(chunk, { node: chunk, pieces: [] });
    else if (chunk.type === 'body') parts.get(chunk.node)?.pieces.push(chunk.value);
  });
  splitter.end(raw);
  await once(splitter, 'end');
  return [...parts.values()];
}
