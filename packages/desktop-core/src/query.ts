import type { Ms } from './records.ts';
import { DAY_MS } from './zones.ts';

export interface Token {
  value: string;
  quoted: boolean;
}

export interface ParsedQuery {
  words: Token[];
  filters: {
    from?: string;
    to?: string;
    subject?: string;
    body?: string;
    folder?: string;
    attachment?: true;
    after?: Ms;
    before?: Ms;
    unread?: boolean;
    starred?: true;
    /** Only on this computer. */
    gone?: true;
  };
}

/** Splits at white space. A run in double quotes is one token; one that is never closed runs to the end. */
export function tokenise(text: string): Token[] {
  const pieces = text.matchAll(/"([^"]*)"?|((?:[^\s"]|"[^"]*"?)+)/g);
  return [...pieces]
    .map(([, phrase, word]) =>
      phrase === undefined
        ? { value: (word ?? '').replaceAll('"', ''), quoted: false }
        : { value: phrase.trim(), quoted: true },
    )
    .filter((token) => token.value !== '');
}

/** "2026-03-01" is that day's midnight here; "7d" is seven days ago. Null for anything else. */
export function parseDate(text: string): Ms | null {
  const ago = /^(\d{1,5})d$/i.exec(text.trim());
  if (ago) return Date.now() - Number(ago[1]) * DAY_MS;
  const day = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text.trim());
  if (!day) return null;
  const [year, month, date] = [Number(day[1]), Number(day[2]), Number(day[3])];
  const midnight = new Date(year, month - 1, date);
  return midnight.getMonth() === month - 1 && midnight.getDate() === date ? midnight.getTime() : null;
}

type Filters = ParsedQuery['filters'];

const STATES: ReadonlyMap<string, Filters> = new Map<string, Filters>([
  ['unread', { unread: true }],
  ['read', { unread: false }],
  ['starred', { starred: true }],
  ['flagged', { starred: true }],
  ['gone', { gone: true }],
]);
const ATTACHMENT_WORDS = new Set(['attachment', 'attachments', 'attached', 'file', 'files']);

const after = (value: string) => dated(value, (date) => ({ after: date }));
const before = (value: string) => dated(value, (date) => ({ before: date }));
function dated(value: string, filter: (date: Ms) => Filters): Filters | undefined {
  const date = parseDate(value);
  return date === null ? undefined : filter(date);
}

/** What each operator asks for; undefined when it does not know its value. */
const OPERATORS: ReadonlyMap<string, (value: string) => Filters | undefined> = new Map([
  ['from', (value: string) => ({ from: value })],
  ['sender', (value: string) => ({ from: value })],
  ['to', (value: string) => ({ to: value })],
  ['recipient', (value: string) => ({ to: value })],
  ['subject', (value: string) => ({ subject: value })],
  ['body', (value: string) => ({ body: value })],
  ['has', (value: string) => (ATTACHMENT_WORDS.has(value.toLowerCase()) ? { attachment: true } : undefined)],
  ['after', after],
  ['since', after],
  ['newer', after],
  ['before', before],
  ['older', before],
  ['in', (value: string) => ({ folder: value })],
  ['folder', (value: string) => ({ folder: value })],
  ['is', (value: string) => STATES.get(value.toLowerCase())],
] satisfies [string, (value: string) => Filters | undefined][]);

/** Reads a typed search. Whatever is no operator is looked for as it stands; of two equal operators the later holds. */
export function parseQuery(text: string | null | undefined): ParsedQuery {
  const query: ParsedQuery = { words: [], filters: {} };
  for (const token of tokenise(text ?? '')) {
    const [, key, value] = (!token.quoted && /^([a-z]+):(.+)$/is.exec(token.value)) || [];
    if (key === undefined || value === undefined) {
      query.words.push(token);
      continue;
    }
    const filters = OPERATORS.get(key.toLowerCase())?.(value.trim());
    if (filters) Object.assign(query.filters, filters);
    else query.words.push({ value: token.value, quoted: true });
  }
  return query;
}

export const QUERY_HELP: readonly { syntax: string; means: string }[] = [
  { syntax: 'from:ann', means: 'Mail from anyone with "ann" in the name or address' },
  { syntax: 'to:ann', means: 'Mail to anyone with "ann" in the name or address' },
  { syntax: 'subject:lunch', means: '"lunch" anywhere in the subject' },
  { syntax: 'body:invoice', means: 'The word "invoice" in the text' },
  { syntax: '"see you soon"', means: 'These words, in this order' },
  { syntax: 'has:attachment', means: 'Mail that came with a file' },
  { syntax: 'after:7d', means: 'From the last seven days' },
  { syntax: 'before:2026-01-31', means: 'From before that day' },
  { syntax: 'in:archive', means: 'Only in that folder' },
  { syntax: 'is:unread', means: 'Not read yet; is:read and is:starred work too' },
  { syntax: 'is:gone', means: 'Gone from the mail server, kept on this computer' },
];
