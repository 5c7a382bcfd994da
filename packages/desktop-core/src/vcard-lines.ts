import { Buffer } from 'node:buffer';
import { fold } from './folding.ts';

/** One property of a card, brought into the form of version 3.0 whatever version it was written in. */
export interface Property {
  /** "item1" in "item1.EMAIL", which ties a property to its companions. */
  group: string | null;
  /** As written. Compare by `key`. */
  name: string;
  /** The name in capitals. */
  key: string;
  /** Each as it stands between the semicolons: "TYPE=home". */
  parameters: string[];
  /** Still escaped. */
  value: string;
}

export interface CardText {
  raw: string;
  properties: Property[];
}

/** Properties whose base64 is words in disguise, not a picture, a sound or a key. */
const WORDS = new Set(['FN', 'N', 'ORG', 'TITLE', 'NOTE', 'ADR', 'EMAIL', 'TEL', 'URL', 'UID']);

export function readCards(text: string): CardText[] {
  return cardsOf(text.replace(/^\uFEFF/, '').split(/\r\n|\n|\r/)).map((lines) => {
    const keepsBlanks = lines.some((line) => /^VERSION\s*:\s*2/i.test(line));
    return {
      raw: `${lines.join('\r\n')}\r\n`,
      properties: unfold(lines, keepsBlanks)
        .map(readProperty)
        .filter((property) => property !== null),
    };
  });
}

/** A card that was cut off, with no END of its own, still counts. */
function cardsOf(lines: string[]): string[][] {
  const cards: string[][] = [];
  let open: string[] | null = null;
  let nested = 0;
  for (const line of lines) {
    if (/^BEGIN\s*:\s*VCARD\s*$/i.test(line)) {
      // Version 2.1 puts the card of somebody's agent inside theirs.
      if (open && /^(?:[\w-]+\.)?AGENT[^:]*:\s*$/i.test(open.at(-1) ?? '')) nested += 1;
      else {
        open = [];
        cards.push(open);
        nested = 0;
      }
    }
    open?.push(line);
    if (!/^END\s*:\s*VCARD\s*$/i.test(line)) continue;
    if (nested > 0) nested -= 1;
    else open = null;
  }
  return cards;
}

/** Joins what was broken over several lines, in any of the three ways in use. */
function unfold(lines: string[], keepsBlanks: boolean): string[] {
  const logical: string[][] = [];
  let quoted = false;
  let base64 = false;
  for (const line of lines) {
    const open = logical.at(-1);
    const last = open?.at(-1);
    if (open && quoted && last?.endsWith('=')) {
      open[open.length - 1] = last.slice(0, -1);
      open.push(line);
    } else if (open && /^[ \t]/.test(line)) {
      // Version 2.1 breaks a line before a blank of the text, later versions insert one.
      open.push(keepsBlanks && !base64 ? line : line.slice(1));
    } else if (open && base64 && line !== '' && !line.includes(':')) {
      // Old phones do not indent the lines of a picture. An empty line ends it.
      open.push(line);
    } else if (line.trim() === '') {
      base64 = false;
    } else {
      logical.push([line]);
      quoted = /^[^:]*;(?:ENCODING=)?QUOTED-PRINTABLE[;:]/i.test(line);
      base64 = /^[^:]*;(?:ENCODING=)?(?:BASE64|B)[;:]/i.test(line);
    }
  }
  return agentsInline(logical.map((pieces) => pieces.join('')));
}

/** A nested card becomes the value of its AGENT, as version 3.0 has it. The outer BEGIN and END go. */
function agentsInline(lines: string[]): string[] {
  const result: string[] = [];
  let nested: string[] | null = null;
  for (const line of lines.slice(1)) {
    if (nested) {
      nested.push(line);
      if (!/^END\s*:/i.test(line)) continue;
      result.push(`${result.pop() ?? ''}${escapeText(nested.join('\n'))}`);
      nested = null;
    } else if (/^BEGIN\s*:/i.test(line)) nested = [line];
    else if (!/^END\s*:\s*VCARD\s*$/i.test(line)) result.push(line);
  }
  return result;
}

function readProperty(line: string): Property | null {
  const [head, value] = cut(line);
  if (value === null) return null;
  const [fullName = '', ...written] = splitOutsideQuotes(head, ';');
  const dot = fullName.indexOf('.');
  const name = fullName.slice(dot + 1).trim();
  const key = name.toUpperCase();
  const parameters: string[] = [];
  let encoding = '';
  let charset: string | null = null;
  for (const parameter of written.map((text) => text.trim())) {
    const equals = parameter.indexOf('=');
    const parameterKey = parameter.slice(0, Math.max(equals, 0)).toUpperCase();
    const content = parameter.slice(equals + 1).replace(/^"|"$/g, '');
    if (parameterKey === 'ENCODING' || (equals < 0 && /^(?:QUOTED-PRINTABLE|BASE64|[78]BIT)$/i.test(parameter))) {
      encoding = content.toUpperCase();
    } else if (parameterKey === 'CHARSET') charset = content;
    else if (parameterKey === 'TYPE') parameters.push(parameter.replace(/"([^";:]*)"/g, '$1'));
    else if (equals >= 0) parameters.push(parameter);
    else if (parameter !== '') parameters.push(`TYPE=${parameter}`);
  }
  const property = { group: dot < 0 ? null : fullName.slice(0, dot), name, key, parameters, value };
  if (encoding === 'QUOTED-PRINTABLE') return { ...property, value: readQuotedPrintable(value, charset) };
  if (encoding !== 'B' && encoding !== 'BASE64') return property;
  const data = value.replace(/\s+/g, '');
  if (WORDS.has(key)) return { ...property, value: reescape(decodeText(Buffer.from(data, 'base64'), charset)) };
  return { ...property, parameters: ['ENCODING=b', ...parameters], value: data };
}

/** At the colon that ends the parameters, not one inside a quoted parameter unless the quote never closes. */
function cut(line: string): [string, string | null] {
  let quoted = false;
  for (let at = 0; at < line.length; at += 1) {
    if (line[at] === '"') quoted = !quoted;
    else if (line[at] === ':' && !quoted) return [line.slice(0, at), line.slice(at + 1)];
  }
  const colon = line.indexOf(':');
  return colon < 0 ? [line, null] : [line.slice(0, colon), line.slice(colon + 1)];
}

function splitOutsideQuotes(text: string, separator: string): string[] {
  const pieces = [''];
  let quoted = false;
  for (const character of text) {
    if (character === '"') quoted = !quoted;
    if (character === separator && !quoted) pieces.push('');
    else pieces[pieces.length - 1] += character;
  }
  return pieces;
}

/** Parted before decoding: a semicolon that was encoded belongs to the text and parts nothing. */
function readQuotedPrintable(value: string, charset: string | null): string {
  const pieces = value.split(';').map((piece) => {
    // Shift_JIS leaves second bytes that look like letters unencoded, so the whole piece is decoded as one.
    const encoded = /^[\x00-\x7F]*$/.test(piece) ? /^.+$/s : /(?:=[0-9A-F]{2})+/gi;
    return piece.replace(encoded, (run) => decodeText(quotedBytes(run), charset)).replace(/(?<!\\);/g, '\\;');
  });
  return reescape(pieces.join(';'));
}

function quotedBytes(text: string): Buffer {
  const characters = text.replace(/=([0-9A-F]{2})/gi, (_, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  );
  return Buffer.from(characters, 'latin1');
}

/** Encoded text escapes its separators only: its other backslashes and its line breaks stand for themselves. */
function reescape(text: string): string {
  return text.replace(/\\(?![;,])/g, '\\\\').replace(/\r\n|\r|\n/g, '\\n');
}

/** Reads in the charset that is named, else UTF-8, and in the old Western one where that cannot be right. */
function decodeText(bytes: Uint8Array, charset: string | null): string {
  try {
    return new TextDecoder(charset ?? 'utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

/** The text of a contacts file. Old mail programs write theirs in the charset of their country. */
export function vcardText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decodeText(bytes, 'utf-16le');
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decodeText(bytes, 'utf-16be');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const named = /CHARSET="?([\w-]+)/i.exec(Buffer.from(bytes).toString('latin1'))?.[1];
    return decodeText(bytes, named ?? null);
  }
}

/** The parts of a structured value, still escaped. */
export function components(value: string): string[] {
  return value.split(/(?<=(?<!\\)(?:\\\\)*);/);
}

export function unescapeText(value: string): string {
  return value.replace(/\\([nN\\;,:])/g, (_, escaped: string) => (/n/i.test(escaped) ? '\n' : escaped)).trim();
}

export function escapeText(text: string): string {
  return text.replace(/[\\;,]/g, '\\$&').replace(/\r\n|\r|\n/g, '\\n');
}

export function writeProperty({ group, name, parameters, value }: Property): string {
  const head = [group === null ? name : `${group}.${name}`, ...parameters].join(';');
  return fold(`${head}:${value}`);
}
