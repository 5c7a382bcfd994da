/*
 * Builds the replies to FETCH from stored messages and turns the keys of SEARCH into one yes-or-no
 * test per message. Both work from the raw bytes: headers are looked up afresh at each call and
 * nothing is cached or changed. An envelope is made from those headers unless the message brings
 * its own. Items and keys that are not known here throw a plain Error, so a test fails loudly
 * instead of getting a wrong answer.
 */
import type { FakeMessage } from '../fake-imap.ts';
import { quoted, textOf, type Word } from './words.ts';

const MONTHS = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');
const DAY = 86_400_000;

export function headerOf(message: FakeMessage, name: string): string | null {
  const end = message.raw.indexOf('\r\n\r\n');
  const headers = message.raw.subarray(0, end < 0 ? undefined : end).toString('latin1');
  // Matches the first such header in any case, together with its folded lines, which begin with a
  // space or tab. The name goes into the pattern unescaped.
  const found = new RegExp(`^${name}:(.*(?:\r\n[ \t].*)*)`, 'im').exec(headers);
  return found?.[1]?.replace(/\r\n/g, '').trim() ?? null;
}

/** One message's answer to FETCH. */
export function fetched(message: FakeMessage, items: string[]): Buffer {
  const parts: (string | Buffer)[] = [];
  for (const item of items) {
    parts.push(parts.length > 0 ? ' ' : '');
    const name = item.toUpperCase();
    if (name === 'UID') parts.push(`UID ${message.uid}`);
    else if (name === 'FLAGS') parts.push(`FLAGS (${[...message.flags].join(' ')})`);
    else if (name === 'INTERNALDATE') parts.push(`INTERNALDATE "${internalDate(message.date)}"`);
    else if (name === 'RFC822.SIZE') parts.push(`RFC822.SIZE ${message.raw.length}`);
    else if (name === 'ENVELOPE') parts.push(`ENVELOPE ${message.envelope ?? envelopeOf(message)}`);
    else if (!/^BODY(?:\.PEEK)?\[\]$/.test(name)) throw new Error(`The fake server cannot fetch ${item}.`);
    else if (message.bodyLost) parts.push('BODY[] NIL');
    else parts.push(`BODY[] {${message.raw.length}}\r\n`, message.raw);
  }
  // Text becomes UTF-8 while the raw message goes in byte for byte, so the count in braces is
  // exactly what follows it.
  return Buffer.concat(parts.map((part) => Buffer.from(part)));
}

function internalDate(date: Date): string {
  // "Fri, 02 Jan 1970 03:04:05 GMT" becomes "02-Jan-1970 03:04:05 +0000".
  const [, day, month, year, time] = /, (\d+) (\w+) (\d+) ([\d:]+)/.exec(date.toUTCString()) ?? [];
  return `${day}-${month}-${year} ${time} +0000`;
}

const OUTER_COMMA = /,(?=(?:[^"]*"[^"]*")*[^"]*$)/;
const PERSON = /^\s*(?:(?:"((?:[^"\\]|\\.)*)"|([^"<]*?))\s*<)?([^<>\s@]+)@([^<>\s@]+)>?\s*$/;

/** RFC 3501, section 7.4.2. */
function envelopeOf(message: FakeMessage): string {
  const text = (name: string) => {
    const value = headerOf(message, name);
    return value === null ? 'NIL' : quoted(value);
  };
  const people = (name: string) => {
    const entries = (headerOf(message, name) ?? '').split(OUTER_COMMA).flatMap((entry) => {
      const [, inQuotes, plain, user, host] = PERSON.exec(entry) ?? [];
      // Entries without user@host vanish, also the empty one that a missing header leaves, and
      // then the whole list is NIL.
      if (!user || !host) return [];
      const label = inQuotes?.replace(/\\(.)/g, '$1') || plain;
      return [`(${label ? quoted(label) : 'NIL'} NIL ${quoted(user)} ${quoted(host)})`];
    });
    return entries.length > 0 ? `(${entries.join('')})` : 'NIL';
  };
  // Stands three times below, for the from, sender and reply-to fields of the envelope.
  const from = people('From');
  return `(${text('Date')} ${text('Subject')} ${from} ${from} ${from} ${people('To')} ${people('Cc')} ${people('Bcc')} ${text('In-Reply-To')} ${text('Message-ID')})`;
}

type Test = (message: FakeMessage) => boolean;

const FLAGS: Record<string, string> = {
  SEEN: '\\Seen',
  FLAGGED: '\\Flagged',
  DELETED: '\\Deleted',
  ANSWERED: '\\Answered',
  DRAFT: '\\Draft',
};

/** All search keys must hold. */
export function searched(keys: Word[], byNumber: (set: string) => Test): Test {
  const tests: Test[] = [];
  // The keys are eaten from a copy, so the caller's array stays whole.
  const rest = keys.slice();
  const next = () => textOf(rest.shift());
  const contains = (part: string | null) => {
    // Taken while the keys are parsed, not when the test runs, because the keys after it depend on
    // the position. For HEADER the name has been taken before it.
    const wanted = next().toLowerCase();
    tests.push((message) =>
      (part === null ? message.raw.toString() : (headerOf(message, part) ?? '')).toLowerCase().includes(wanted),
    );
  };
  while (rest.length > 0) {
    const key = next().toUpperCase();
    const flag = FLAGS[key.replace(/^UN/, '')];
    // For UNSEEN the flag is \Seen: a message that has it gives true !== true, so it fails.
    if (flag) tests.push((message) => message.flags.has(flag) !== key.startsWith('UN'));
    else if (key === 'CHARSET') next();
    else if (key === 'UID') tests.push(byNumber(next()));
    else if (key === 'HEADER') contains(next());
    else if (['FROM', 'TO', 'CC', 'SUBJECT'].includes(key)) contains(key);
    else if (['BODY', 'TEXT'].includes(key)) contains(null);
    else if (key === 'SINCE' || key === 'BEFORE') {
      const [day, month, year] = next().split('-');
      const limit = Date.UTC(Number(year), MONTHS.indexOf(month ?? ''), Number(day)) / DAY;
      // Both sides are whole UTC days since 1970. BEFORE 2-Jan-1970 has the limit 1; a message of
      // 1 January, 23:00, is day 0, and 0 >= 1 is false, as is key === 'SINCE', so it matches.
      tests.push(({ date }) => Math.floor(date.getTime() / DAY) >= limit === (key === 'SINCE'));
    } else if (key !== 'ALL') throw new Error(`The fake server cannot search for ${key}.`);
  }
  return (message) => tests.every((test) => test(message));
}
