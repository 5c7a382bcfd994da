import { decodeText } from './charset.ts';
import { fromBase64, fromQuotedPrintable } from './transfer-encoding.ts';

// A header arrives as text in which one character is one byte.

/** A run of encoded words (RFC 2047), or one of them. Some senders leave blanks and bare bytes in them. */
const ENCODED_WORDS = /(?:=\?[^?\s]+\?[BQ]\?[^?]*\?=)+/gi;
const ENCODED_WORD = /=\?([^?*\s]+)[^?\s]*\?([BQ])\?([^?]*)\?=/gi;

/**
 * A header's text with its bare bytes read, and its encoded words all in UTF-8: their labels are no more to be trusted
 * than any other. The words stay encoded, since a comma in one sets nobody apart.
 */
export function readableHeader(header: string, label: string | null): string {
  if (!header.includes('=?')) return withBareBytes(header, label);
  const joined = header.replace(/(?<=\?=)\s+(?==\?[^?\s]+\?[BQ]\?)/gi, '');
  return withBareBytes(joined.replace(ENCODED_WORDS, inUtf8), label);
}

export function withBareBytes(header: string, label: string | null): string {
  return /[\x1b\x80-\xff]/.test(header) ? decodeText(Buffer.from(header, 'latin1'), label) : header;
}

/** Also where a letter's bytes are spread over two words, which is common and forbidden. */
function inUtf8(words: string): string {
  const runs: { charset: string; bytes: Buffer[] }[] = [];
  for (const [, charset = '', encoding = '', text = ''] of words.matchAll(ENCODED_WORD)) {
    const last = runs.at(-1);
    const bytes =
      encoding.toUpperCase() === 'B'
        ? fromBase64(text)
        : fromQuotedPrintable(Buffer.from(text.replaceAll('_', ' '), 'latin1'));
    if (last?.charset.toLowerCase() === charset.toLowerCase()) last.bytes.push(bytes);
    else runs.push({ charset, bytes: [bytes] });
  }
  const text = runs.map(({ charset, bytes }) => decodeText(Buffer.concat(bytes), charset)).join('');
  return `=?utf-8?B?${Buffer.from(text).toString('base64')}?=`;
}

/** The words of a readable header, as a person sees them. */
export function shownHeader(readable: string): string {
  return readable
    .replace(/=\?utf-8\?B\?([^?]*)\?=/g, (_, text: string) => Buffer.from(text, 'base64').toString())
    .replace(/(?:\r?\n|\r)[ \t]*/g, ' ')
    .trim();
}
