import { Buffer } from 'node:buffer';
import { bareAddress } from './addresses.ts';
import type { Ms } from './records.ts';

// In every text here one character is one byte, so that mail in any charset survives both ways.

export interface MboxMessage {
  raw: Uint8Array | string;
  from: string;
  date: Ms;
}

/**
 * The line before each message, in the spellings of other programs too: no sender, a zone before or after the year,
 * no seconds.
 */
const SEPARATOR =
  /^From (.*?)(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun),? +[A-Z][a-z]{2} +\d{1,2} +\d\d?:\d\d(?::\d\d)?(?: +[A-Z]{1,5}| +[+-]\d{4})? +\d{4}(?: +[A-Z]{1,5}| +[+-]\d{4})?[ \t]*\r?$/;

/** Of a header. */
const LONGEST_NAME = 100;

/** One message as it stands in the file, its separator line before it and an empty line after it. */
export function mboxEntry(m: MboxMessage): Buffer {
  const raw = typeof m.raw === 'string' ? m.raw : Buffer.from(m.raw).toString('latin1');
  const body = raw.replaceAll('\r\n', '\n').replace(/(^|\n)(>*From )/g, '$1>$2');
  const separator = `From ${senderWord(m.from)} ${separatorDate(m.date)}\n`;
  return Buffer.concat([
    Buffer.from(separator, 'utf8'),
    Buffer.from(body, 'latin1'),
    Buffer.from(body.endsWith('\n') ? '\n' : '\n\n'),
  ]);
}

export function buildMbox(messages: MboxMessage[]): string {
  return messages.map((message) => mboxEntry(message).toString('latin1')).join('');
}

/** A sender stored without an address may hold blanks, which would read as part of the date. */
function senderWord(from: string): string {
  return bareAddress(from).replace(/\s+/g, '-') || 'unknown@localhost';
}

/** "Thu Jan  1 00:00:00 1970", in UTC. */
function separatorDate(date: Ms): string {
  const at = new Date(date);
  const [weekday, day = '', month, year, time] = (Number.isNaN(at.getTime()) ? new Date(0) : at)
    .toUTCString()
    .replace(',', '')
    .split(' ');
  return `${weekday} ${month} ${String(Number(day)).padStart(2)} ${time} ${year}`;
}

/** Behind a separator. */
const HEADER = /^[\w-]+:/;
/** Some programs put no date behind the sender, or one in a spelling of their own: a header has to follow at once. */
const UNDATED = /^From (\S*)(?!\S)/;

/**
 * Answers [] for a text that does not begin as such a file: a single message may quote one. The first line tells
 * whether dates are to be expected.
 */
export function parseMbox(text: string): { raw: string; envelopeFrom: string }[] {
  if (!/^(?:\r?\n)*From /.test(text)) return [];
  const found: { start: number; body: number; envelopeFrom: string }[] = [];
  let dated = true;
  for (const { index: start } of text.matchAll(/(?<![^\n])From /g)) {
    const end = text.indexOf('\n', start);
    const body = end < 0 ? text.length : end + 1;
    const line = text.slice(start, body).replace(/\n$/, '');
    const hasHeader = HEADER.test(text.slice(body, body + LONGEST_NAME));
    // Some programs leave no empty line between two messages. Only a header then tells a separator from a text.
    const isApart = found.length === 0 || /\n\r?\n$/.test(text.slice(start - 3, start));
    const sender = isApart || hasHeader ? SEPARATOR.exec(line)?.[1] : undefined;
    if (found.length === 0) dated = sender !== undefined;
    const envelopeFrom = sender ?? (isApart && hasHeader && !dated ? UNDATED.exec(line)?.[1] : undefined);
    if (envelopeFrom !== undefined) found.push({ start, body, envelopeFrom: envelopeFrom.trimEnd() });
    else if (found.length === 0) return [];
  }
  return found.map(({ body, envelopeFrom }, index) => ({
    raw: readBody(text.slice(body, found[index + 1]?.start)),
    envelopeFrom: Buffer.from(envelopeFrom, 'latin1').toString('utf8'),
  }));
}

function readBody(text: string): string {
  const message = text.replace(/\n\r?\n$/, '\n').replace(/(^|\n)>(>*From )/g, '$1$2');
  // Some programs leave CRLF in their files. Ours never does: there a CR before a line's end belongs to the message.
  const ownLineEnds = /\n(\r?)\n/.exec(message)?.[1] === '';
  return message.replace(ownLineEnds ? /\n/g : /\r?\n/g, '\r\n');
}
