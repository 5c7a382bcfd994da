/** A command taken apart: atoms and strings as text, lists as lists, literals as their bytes. */
export type Word = string | Buffer | Word[];

/** Pieces of command line with the literals that stood between them. */
export function wordsOf(pieces: (string | Buffer)[]): Word[] {
  const root: Word[] = [];
  const open: Word[][] = [root];
  const add = (word: Word) => open.at(-1)?.push(word);
  for (const piece of pieces) {
    if (typeof piece !== 'string') {
      add(piece);
      continue;
    }
    // An atom may hold a section in brackets, and that a list: BODY.PEEK[HEADER.FIELDS (Date)].
    for (const [word] of piece.matchAll(/\(|\)|"(?:\\.|[^"\\])*"|(?:\[[^\]]*\]|[^\s()"])+/g)) {
      if (word === '(') {
        const list: Word[] = [];
        add(list);
        open.push(list);
      } else if (word === ')') {
        open.pop();
      } else {
        add(word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, '$1') : word);
      }
    }
  }
  return root;
}

export const textOf = (word: Word | undefined): string => (Array.isArray(word) ? '' : (word?.toString() ?? ''));
export const listOf = (word: Word | undefined): string[] => (Array.isArray(word) ? word.map(textOf) : []);

/** Whether a number is in a set such as "1:4,9,12:*". The highest number there is always counts as "*". */
export function inSet(set: string, highest: number): (number: number) => boolean {
  const ranges = set.split(',').map((range) => {
    const [from = 0, to = from] = range.split(':').map((end) => (end === '*' ? highest : Number(end)));
    return { lo: Math.min(from, to), hi: Math.max(from, to) };
  });
  return (number) => ranges.some(({ lo, hi }) => number >= lo && number <= hi);
}

export const quoted = (text: string): string => `"${text.replace(/["\\]/g, '\\$&')}"`;
