// The words that the buttons write into the search box. They are the same that a person could type.

/** The query with what these operators said taken out, and the new word at its end. */
export function withOperator(query: string, keys: readonly string[], token: string): string {
  const written = new RegExp(`(?<!\\S)(?:${keys.join('|')}):(?:"[^"]*"|\\S*)`, 'gi');
  const rest = query.replace(written, ' ').replace(/\s+/g, ' ').trim();
  return [rest, token].filter(Boolean).join(' ');
}

/** A value with blanks goes in quotation marks. */
export function opValue(value: string): string {
  const bare = value.replaceAll('"', '').trim();
  return /\s/.test(bare) ? `"${bare}"` : bare;
}

export const hasAttachmentAsked = (query: string): boolean =>
  /(?<!\S)has:(?:attachments?|attached|files?)(?!\S)/i.test(query);

/** Nothing of it can be found on the server. */
export const goneAsked = (query: string): boolean => /(?<!\S)is:gone(?!\S)/i.test(query);

export const DATE_KEYS = ['after', 'since', 'newer', 'before', 'older'];

export function dateChoices(year = new Date().getFullYear()): (readonly [label: string, token: string])[] {
  return [
    ['Last 7 days', 'after:7d'],
    ['Last 30 days', 'after:30d'],
    ['This year', `after:${year}-01-01`],
    ['Before this year', `before:${year}-01-01`],
    ['Any time', ''],
  ];
}

interface TypedPerson {
  key: 'from' | 'to';
  fragment: string;
  /** What stands before the word. */
  before: string;
}

/** The person being typed at the end of the query, if it can be one. */
export function typedPerson(query: string): TypedPerson | null {
  const start = query.lastIndexOf(' ') + 1;
  const [, key, value] = /^(?:(from|to):)?([^:]*)$/i.exec(query.slice(start)) ?? [];
  if (value === undefined) return null;
  return { key: key?.toLowerCase() === 'to' ? 'to' : 'from', fragment: value, before: query.slice(0, start) };
}
