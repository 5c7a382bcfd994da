import { SHORT } from './short-lines.ts';

// Whatever may run long is shown as one line of a few words, and the whole message, word for word, opens behind "Why?".

/** The most words on a line. */
const MOST = 12;
const WORD = /[A-Za-z0-9'’-]+/g;

/** What a network, a mail server or an operating system says, in plain words. The first that is found counts. */
const PLAIN: readonly (readonly [pattern: RegExp, line: string])[] = [
  [/\b(?:ENOTFOUND|EAI_AGAIN)\b/, 'Can’t find your mail server — check the address or connection.'],
  [/\b(?:ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EADDRNOTAVAIL)\b/, 'Can’t reach your mail server.'],
  [/timed? ?out/i, 'Your mail server didn’t answer in time.'],
  [
    /\b(?:ECONNRESET|EPIPE)\b|socket hang up|connection (?:was )?closed/i,
    'The connection to your mail server dropped.',
  ],
  [/cert|self[- ]signed/i, 'Your mail server’s certificate couldn’t be checked, so we stopped.'],
  [
    /AUTHENTICATIONFAILED|invalid credentials|authentication failed|\b535\b/i,
    'Your mail server didn’t accept the password.',
  ],
  [/\bENOSPC\b/, 'This computer is out of disk space.'],
];

const CUTS = [' — ', ' – ', '; ', ': ', ', so ', ', and ', ', but ', ', because '];
const FEWEST_IN_CLAUSE = 3;

const collapsed = (message: unknown): string =>
  String(message ?? '')
    .replace(/\s+/g, ' ')
    .trim();

const countWords = (text: string): number => text.match(WORD)?.length ?? 0;

/** The shortest beginning of the sentence that can stand alone. */
function firstClause(sentence: string): string {
  const heads = CUTS.map((cut) => sentence.slice(0, Math.max(0, sentence.indexOf(cut))))
    .filter((head) => countWords(head) >= FEWEST_IN_CLAUSE && countWords(head) <= MOST)
    .sort((one, other) => one.length - other.length);
  if (heads[0]) return `${heads[0].replace(/[,;:]$/, '')}.`;
  const words = sentence.split(' ').slice(0, MOST - 1);
  return `${words.join(' ').replace(/[,;:.]$/, '')}…`;
}

function shortened(text: string): string {
  const written = SHORT.find(([beginning]) => text.startsWith(beginning));
  if (written) return written[1];
  const sentence = /^.+?[.?!](?= |$)/.exec(text)?.[0] ?? text;
  return countWords(sentence) <= MOST ? sentence : firstClause(sentence);
}

interface Brief {
  line: string;
  /** The whole message, when the line is not all of it. */
  why: string | null;
}

function brief(message: unknown): Brief {
  const text = collapsed(message);
  return countWords(text) <= MOST ? { line: text, why: null } : { line: shortened(text), why: text };
}

/** Puts a message into an element. `line` is for messages that begin with something variable, such as an address. */
function into(element: Element | null, message: unknown, line: string | null = null): void {
  if (!element) return;
  const text = collapsed(message);
  const shown = line !== null && line !== text ? { line, why: text } : brief(text);
  if (!shown.why) {
    element.textContent = shown.line;
    return;
  }
  const fold = document.createElement('details');
  fold.className = 'why';
  const summary = document.createElement('summary');
  summary.textContent = 'Why?';
  const whole = document.createElement('span');
  whole.className = 'why-says';
  whole.textContent = shown.why;
  fold.append(summary, whole);
  element.replaceChildren(`${shown.line} `, fold);
}

const plain = (raw: unknown): string | null => {
  const text = String(raw ?? '');
  return PLAIN.find(([pattern]) => pattern.test(text))?.[1] ?? null;
};

export const VTR_BRIEF = Object.freeze({ brief, into, plain, MOST, count: countWords, SHORT, PLAIN });
