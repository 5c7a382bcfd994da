/** The calendar text inside a whole mail message that was read as text (RFC 2045, RFC 2046). */
import { Buffer } from 'node:buffer';
import { decodeText } from '../content/charset.ts';
import { transferDecoded } from '../content/transfer-encoding.ts';

/** Deeper nesting has no honest use. */
const MOST_LEVELS = 10;

export function calendarTextOf(message: string, level = 0): string | null {
  const blank = /\r?\n\r?\n/.exec(message);
  if (!blank) return null;
  const headers = message.slice(0, blank.index).replace(/\r?\n[ \t]+/g, ' ');
  const body = message.slice(blank.index + blank[0].length);
  const type = headerOf(headers, 'Content-Type');
  const boundary = /;\s*boundary\s*=\s*(?:"([^"]+)"|([^\s;]+))/i.exec(type);
  if (/^multipart\//i.test(type) && boundary) {
    if (level >= MOST_LEVELS) return null;
    for (const part of partsOf(body, boundary[1] ?? boundary[2] ?? '')) {
      const found = calendarTextOf(part, level + 1);
      if (found !== null) return found;
    }
    return null;
  }
  if (/^message\/rfc822/i.test(type)) return level < MOST_LEVELS ? calendarTextOf(body, level + 1) : null;
  const named = [type, headerOf(headers, 'Content-Disposition')]
    .flatMap((value) => value.split(';'))
    .some((parameter) => /^\s*(?:file)?name\*?=.*\.ics/i.test(parameter));
  if (!named && !/^(?:text\/calendar|application\/ics)/i.test(type)) return null;
  const charset = /;\s*charset\s*=\s*"?([\w-]+)/i.exec(type)?.[1];
  return decoded(body, headerOf(headers, 'Content-Transfer-Encoding').toLowerCase(), charset);
}

function headerOf(headers: string, name: string): string {
  return new RegExp(`^${name}[ \\t]*:[ \\t]*(.*)$`, 'im').exec(headers)?.[1]?.trim() ?? '';
}

/** Each part begins right behind its boundary line, since its headers may be empty. */
function partsOf(body: string, boundary: string): string[] {
  const parts: string[] = [];
  let begins = -1;
  let at = 0;
  for (const line of body.split('\n')) {
    const delimiter = line.startsWith(`--${boundary}`) ? line.slice(boundary.length + 2).trimEnd() : null;
    if (delimiter === '' || delimiter === '--') {
      if (begins >= 0) parts.push(body.slice(begins, at));
      begins = delimiter === '' ? at + line.length + 1 : -1;
    }
    at += line.length + 1;
  }
  if (begins >= 0) parts.push(body.slice(begins));
  return parts;
}

function decoded(body: string, encoding: string, charset = 'utf-8'): string {
  if (encoding !== 'base64' && encoding !== 'quoted-printable') return body;
  // What stands there unencoded was read as UTF-8 already, so it goes back to those bytes.
  return decodeText(transferDecoded(Buffer.from(body), encoding), charset);
}
