/** The countries whose paper is not A4. */
export const LETTER: ReadonlySet<string> = new Set([
  'US',
  'CA',
  'MX',
  'PH',
  'CL',
  'CO',
  'CR',
  'DO',
  'SV',
  'GT',
  'HN',
  'NI',
  'PA',
  'PR',
  'VE',
  'BZ',
]);

export const paperFor = (country: string): 'Letter' | 'A4' => (LETTER.has(country.toUpperCase()) ? 'Letter' : 'A4');

const FLAT_DICTIONARY = /<<[^<>]*>>/g;

/** Counts the pages of a PDF that the engine drew: it writes its page tree as plain text. 0 when there are none. */
export function pageCount(pdf: Uint8Array | string): number {
  const text = typeof pdf === 'string' ? pdf : Buffer.from(pdf).toString('latin1');
  // Of a tree of page lists, the root states the most.
  const stated = (text.match(FLAT_DICTIONARY) ?? [])
    .filter((dictionary) => /\/Type\s*\/Pages(?![A-Za-z])/.test(dictionary))
    .map((dictionary) => Number(/\/Count\s+(\d+)/.exec(dictionary)?.[1] ?? 0));
  return Math.max(0, ...stated) || (text.match(/\/Type\s*\/Page(?![A-Za-z])/g) ?? []).length;
}
