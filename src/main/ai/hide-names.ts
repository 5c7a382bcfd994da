// Before a text goes to the AI account service, every address and every known name in it becomes a numbered mark, which
// the service leaves as it is. The words are put back into the answer on this computer.

/** The service knows marks by this shape. */
export const PLACEHOLDER = /\{\{[A-Z]\d{1,4}\}\}/g;
/** The most marks of one kind: their numbers have four digits. */
export const MOST = 9999;

const LETTER = String.raw`\p{L}\p{M}`;
/** Chinese, Japanese, Korean, Thai, Lao, Khmer and Burmese run on from word to word, or join other words to a name. */
const RUNS_ON = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ーｰ\p{sc=Bopomofo}\p{sc=Hangul}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]`;
/** A name ends where none of these follows. */
const WORD = String.raw`[[${LETTER}\p{N}_]--${RUNS_ON}]`;
const WORDS_IN = new RegExp(`${WORD}+|${RUNS_ON}+`, 'gv');

/** In Arabic and Hebrew "and", "to" or "in" is joined to the name, and up to two of them are. */
const JOINED = String.raw`(?:[وبلكفובלמהשכ]\p{M}*)`;
const BEGINS = `(?:(?<=(?<!${WORD})${JOINED}{0,2})|(?=${RUNS_ON}))`;
/** A vowel sign or an accent belongs to the letter before it. */
const ENDS = String.raw`(?!\p{M})(?:(?!${WORD})|(?<=${RUNS_ON}))`;
/** A name that begins so can stand inside what counts as one word. */
const INSIDE_WORDS = new RegExp(String.raw`^[${RUNS_ON}\p{sc=Arabic}\p{sc=Hebrew}]`, 'v');

const LOCAL = String.raw`[${LETTER}\p{N}._%+'-]`;
const LABEL = String.raw`[${LETTER}\p{N}-]`;

/** Links to newsletters carry the reader's address with its "@" written as in a query. */
const AT = '(?:@|%40)';

/** Anywhere in a text. Looking behind keeps a long run of letters from being read again from each of them. */
export const ADDRESS = new RegExp(
  String.raw`(?<!${LOCAL})${LOCAL}+${AT}${LABEL}+(?:\.${LABEL}+)*\.(?:xn--[a-z\d-]+|[${LETTER}]{2,})`,
  'gu',
);

/** These name a title, a role or a shop, and are hidden only as part of a whole name. */
export const NOT_ALONE: ReadonlySet<string> = new Set(
  `mr mrs ms miss dr prof sir dame the and of for from team support info sales billing accounts account admin office
  service services help desk helpdesk mail email news newsletter weekly daily updates update notifications notification
  alerts customer customers shop store bank dispatch orders order no reply noreply do not ltd limited inc llc plc co
  company group hr it ops finance legal marketing hello contact enquiries inquiries careers jobs security you`.split(
    /\s+/,
  ),
);

export interface People {
  names: string[];
  addresses: string[];
}

const collapsed = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** Who stands in a From, To or Cc. */
export function peopleIn(value: string): People {
  const pieces = value.match(/(?:"[^"]*"?|[^,;"])+/g) ?? [];
  return {
    names: pieces
      .map((piece) => collapsed(piece.replace(ADDRESS, ' ').replace(/[<>"()]/g, ' ')))
      .filter((name) => /\p{L}/u.test(name)),
    addresses: value.match(ADDRESS) ?? [],
  };
}

/** Most scripts write no capitals: there, any letter can begin a name. Those of Georgian count as small ones. */
const BEGINS_NAME = /^(?:\p{Lu}|(?!\p{sc=Latin})\p{Lo}|\p{sc=Georgian})/u;

/** Nobody is called more. A pattern made of much longer ones overflows. */
const LONGEST_NAME = 200;

const standsAlone = (word: string): boolean =>
  word.length >= 2 && word.length <= LONGEST_NAME && BEGINS_NAME.test(word) && !NOT_ALONE.has(word.toLowerCase());

/** A department often stands right beside a name, in brackets or behind a slash. */
const APART = String.raw`[\s,・\/\p{Ps}\p{Pe}]`;
const NAMES_IN = new RegExp(String.raw`${RUNS_ON}+|\p{L}(?:[^[${APART}${RUNS_ON}]]*[[${LETTER}]--${RUNS_ON}])?`, 'gv');

/** A name of several words, and those of them that are hidden on their own. */
export function partsOf(name: string): { whole: string | null; parts: string[] } {
  const whole = collapsed(name);
  const parts = (whole.match(NAMES_IN) ?? []).filter(standsAlone);
  return { whole: whole.includes(' ') && whole.length <= LONGEST_NAME ? whole : null, parts };
}

/** A name may also be written in capitals throughout, in the text or where it is known from. */
function spellingsOf(part: string): string[] {
  const capitals = part.toUpperCase();
  return part === capitals ? [part, part.charAt(0) + part.slice(1).toLowerCase()] : [part, capitals];
}

interface Piece {
  text: string;
  /** What has become a mark is not looked at again: somebody may be called "N1". */
  isMark: boolean;
}

type Kind = 'N' | 'A';

/** For one request: hides every text that goes out with it, and puts the words back into its answer. */
export class Hider {
  readonly #wholes: KnownWords;
  readonly #singles: KnownWords;
  /** Known ones that `ADDRESS` does not find. */
  readonly #oddAddresses: string[];
  readonly #marks = new Map<string, string>();
  readonly #originals = new Map<string, string>();
  readonly #count = { N: 0, A: 0 };

  constructor({ names, addresses }: People) {
    const wholes: string[] = [];
    const singles: string[] = [];
    for (const name of names.map((each) => each.normalize())) {
      const { whole, parts } = partsOf(name);
      if (whole) wholes.push(whole);
      singles.push(...parts.flatMap(spellingsOf));
      if (!whole && parts.length === 0 && standsAlone(name.trim())) singles.push(name.trim());
    }
    this.#wholes = new KnownWords(wholes, true);
    this.#singles = new KnownWords(singles, false);
    // Without an "@" it is no address, and could be a piece of any word.
    const written = addresses
      .map((address) => address.normalize().trim().toLowerCase())
      .filter((each) => each.includes('@'));
    this.#oddAddresses = [...new Set(written)].filter((address) => address.replace(ADDRESS, '') !== '');
  }

  /** How many marks went out. */
  get hidden(): number {
    return this.#originals.size;
  }

  hide(text: string): string {
    // A mark that the sender wrote is not ours to fill in.
    const broken = text.normalize().replace(PLACEHOLDER, (mark) => `{ ${mark.slice(1, -1)} }`);
    let pieces: Piece[] = [{ text: broken, isMark: false }];
    const replace = (pattern: RegExp | null, kind: Kind, keyOf: (words: string) => string): void => {
      if (pattern)
        pieces = pieces.flatMap((piece) => (piece.isMark ? piece : this.#split(piece, pattern, kind, keyOf)));
    };
    const lowerCase = (words: string): string => words.toLowerCase();
    replace(ADDRESS, 'A', lowerCase);
    const rest = pieces
      .filter((piece) => !piece.isMark && piece.text.includes('@'))
      .map((piece) => lowerCase(piece.text));
    for (const address of this.#oddAddresses) {
      if (rest.some((each) => each.includes(address))) replace(new RegExp(literal(address), 'giu'), 'A', () => address);
    }
    replace(this.#wholes.patternFor(broken), 'N', (words) => collapsed(words).toLowerCase());
    replace(this.#singles.patternFor(broken), 'N', (words) => `=${words}`);
    return pieces.map((piece) => piece.text).join('');
  }

  putBack(answer: string): string {
    return answer.replace(PLACEHOLDER, (mark) => this.#originals.get(mark) ?? mark);
  }

  #split({ text }: Piece, pattern: RegExp, kind: Kind, keyOf: (words: string) => string): Piece[] {
    const pieces: Piece[] = [];
    let end = 0;
    for (const { 0: words, index } of text.matchAll(pattern)) {
      const mark = this.#markFor(kind, keyOf(words), words);
      if (!mark) continue;
      pieces.push({ text: text.slice(end, index), isMark: false }, { text: mark, isMark: true });
      end = index + words.length;
    }
    return [...pieces, { text: text.slice(end), isMark: false }];
  }

  #markFor(kind: Kind, key: string, words: string): string | null {
    const known = this.#marks.get(kind + key);
    if (known) return known;
    if (this.#count[kind] === MOST) return null;
    this.#count[kind] += 1;
    const mark = `{{${kind}${this.#count[kind]}}}`;
    this.#marks.set(kind + key, mark);
    this.#originals.set(mark, words);
    return mark;
  }
}

/** Thousands of names, of which any one text holds a few. */
class KnownWords {
  readonly #known: { text: string; words: string[] }[];
  readonly #ignoresCase: boolean;

  constructor(names: string[], ignoresCase: boolean) {
    this.#ignoresCase = ignoresCase;
    // The longest first: one name can be the beginning of another.
    this.#known = [...new Set(names)]
      .sort((one, other) => other.length - one.length)
      .map((text) => ({ text, words: this.#wordsOf(text) }));
  }

  /** Finds those that may stand in this text. Null: none can. */
  patternFor(text: string): RegExp | null {
    const there = new Set(this.#wordsOf(text));
    // Looking through the text for every name takes long, and of most it lacks the first or the last three letters.
    const runs = new Set([1, 2, 3].flatMap((length) => text.split('').map((_, at) => text.slice(at, at + length))));
    const isInside = (word: string): boolean =>
      runs.has(word.slice(0, 3)) && runs.has(word.slice(-3)) && INSIDE_WORDS.test(word) && text.includes(word);
    const names = this.#known
      .filter(({ words }) => words.every((word) => there.has(word) || isInside(word)))
      .map((name) => nameAsWritten(name.text));
    if (names.length === 0) return null;
    return new RegExp(`${BEGINS}(?:${names.join('|')})${ENDS}`, this.#ignoresCase ? 'giv' : 'gv');
  }

  #wordsOf(text: string): string[] {
    return (this.#ignoresCase ? text.toLowerCase() : text).match(WORDS_IN) ?? [];
  }
}

const literal = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);

/** Many programs write a curved apostrophe, and a hyphen that breaks no line. */
const asWritten = (text: string): string =>
  literal(text).replace(/['’]/g, "['’]").replace(/[-‐‑]/g, String.raw`[\-‐‑]`);

const BLANK_WITHIN = new RegExp(`(?<=${RUNS_ON}) (?=${RUNS_ON})`, 'gv');

/** A blank may be any white space, and none between words that run on. */
const nameAsWritten = (name: string): string =>
  asWritten(name).replace(BLANK_WITHIN, String.raw`\s*`).replaceAll(' ', String.raw`\s+`);

/** No address is longer. */
const LONGEST_ADDRESS = 320;
const ENDS_IN_WORD = new RegExp(`(?:${LOCAL}|@)*$`, 'u');
const BEGINS_IN_WORD = new RegExp(`^(?:${LOCAL}|@)`, 'u');

/** The beginning of a text. It never ends inside a word: half an address or half a name would not be known for one. */
export function beginningOf(text: string, most: number): string {
  if (text.length <= most) return text;
  const isHalf = /[\uDC00-\uDFFF]/.test(text.charAt(most));
  const end = isHalf ? most - 1 : most;
  if (!BEGINS_IN_WORD.test(text.slice(end, end + 2))) return text.slice(0, end);
  const word = ENDS_IN_WORD.exec(text.slice(Math.max(0, end - LONGEST_ADDRESS), end))?.[0] ?? '';
  return text.slice(0, word.length < LONGEST_ADDRESS ? end - word.length : end);
}
