// Addresses as people write them in header fields. This file imports nothing: the page runs a copy of it.

interface Marks {
  /** Commas that part one address from the next. */
  separators: number[];
  /** Angle brackets that open an address, not those inside a quoted name or a comment. */
  brackets: number[];
}

/** "Surname, Firstname" is one person: a comma parts addresses only outside quotes, brackets and comments. */
function scan(text: string): Marks {
  const marks: Marks = { separators: [], brackets: [] };
  let quoted = false;
  let bracketed = false;
  let comments = 0;
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (character === '\\' && (quoted || comments > 0)) at += 1;
    else if (character === '"' && comments === 0) quoted = !quoted;
    else if (quoted) continue;
    else if (character === '(') comments += 1;
    else if (character === ')') comments = Math.max(0, comments - 1);
    else if (comments > 0) continue;
    else if (character === '<') {
      bracketed = true;
      marks.brackets.push(at);
    } else if (character === '>') bracketed = false;
    else if (character === ',' && !bracketed) marks.separators.push(at);
  }
  return marks;
}

export function splitAddresses(value: string | string[] | null | undefined): string[] {
  if (value === null || value === undefined) return [];
  if (Array.isArray(value)) return value.flatMap((entry) => splitAddresses(entry));
  const text = String(value);
  const pieces: string[] = [];
  let start = 0;
  for (const end of [...scan(text).separators, text.length]) {
    const piece = text.slice(start, end).trim();
    if (piece !== '') pieces.push(piece);
    start = end + 1;
  }
  return pieces;
}

/** Where the address being typed begins: just after the last separating comma. */
export function lastAddressStart(text: string | null | undefined): number {
  return (scan(text ?? '').separators.at(-1) ?? -1) + 1;
}

/** A From value. Line breaks leave the name here, so that the name previewed is the name sent. */
export function fromHeader(address: string, name: string | null | undefined): string {
  const bare = (address ?? '').trim();
  const shown = (name ?? '').replace(/[\r\n]+/g, ' ').trim();
  if (shown === '' || bare === '') return bare;
  if (!/[()<>[\]:;@\\,."]/.test(shown)) return `${shown} <${bare}>`;
  return `"${shown.replace(/["\\]/g, '\\$&')}" <${bare}>`;
}

/** The brackets around the address. One inside a quoted name is passed over when a real one follows. */
function bracketsOf(text: string): { open: number; close: number } | null {
  const named = text.includes('"') || text.includes('(');
  let open = text.indexOf('<', named ? scan(text).brackets[0] : 0);
  while (text[open + 1] === '>' && open !== -1) open = text.indexOf('<', open + 1);
  const close = open === -1 ? -1 : text.indexOf('>', open);
  return close === -1 ? null : { open, close };
}

/** The address alone, its letters as written. */
export function justTheAddress(value: string | null | undefined): string {
  const text = value ?? '';
  const brackets = bracketsOf(text);
  return (brackets ? text.slice(brackets.open + 1, brackets.close) : text).trim();
}

/** The address alone, in lower case: what addresses are compared by. */
export function bareAddress(value: string | null | undefined): string {
  return justTheAddress(value).toLowerCase();
}

/**
 * What somebody is called on the screen: the name, else the address. Anybody can write any name, so one that holds an
 * address of its own is not believed: the true address is shown in its place.
 */
export function displayName(value: string | null | undefined): string {
  const text = (value ?? '').trim();
  const brackets = bracketsOf(text);
  if (brackets?.close !== text.length - 1) return text.replace(/[<>]/g, '');
  const name = text
    .slice(0, brackets.open)
    .trim()
    .replace(/^"|"$/g, '')
    .replace(/\\(["\\])/g, '$1')
    .trim();
  // Some letters only look like an "@".
  return name === '' || name.normalize('NFKC').includes('@') ? justTheAddress(text) : name;
}

/**
 * Blanks and the marks that set addresses apart stand in one only between quotes, and no part of its domain is empty:
 * "Bob bob@b.example" would go to nobody, and the others would see Bob on it.
 */
const ADDRESS = /^(?:"(?:[^"\\\x00-\x1f]|\\.)*"|[^\s"<>(),;:@])+@[^\s"<>(),;:@.]+(?:\.[^\s"<>(),;:@.]+)*$/;

/** Whether a mail server can be handed this as an address. Only the server knows whether it exists. */
export function looksLikeAddress(value: string | null | undefined): boolean {
  return ADDRESS.test(bareAddress(value));
}

/** What a sender is filed under when mail is sorted by sender. */
export function senderSortKey(from: string | null | undefined): string {
  return displayName(from).toLowerCase();
}

/** The bare address, or null when the text holds none. */
export function addressOf(text: string | null | undefined): string | null {
  const address = bareAddress(text);
  return address.includes('@') ? address : null;
}

/** The bare addresses of a header line or a list, in order. */
export function addressList(value: string | string[] | null | undefined): string[] {
  return splitAddresses(value).map(bareAddress);
}
