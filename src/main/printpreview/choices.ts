/*
 * Turns the texts sent by the print bar into a checked choice, then into print options and a
 * sentence saying what was sent. Reading stops at the first problem and hands back a refusal with
 * its words, so `optionsFor` and `sentWords` take only an accepted choice. Pages are typed and
 * spoken from 1 but held from 0; `readRange` converts one way and `sentWords` the other.
 */
import type { PrintChoice, PrinterOffer, Refused } from '../../bridge/operations/print-window.ts';
import type { WebContents } from '../../shell/index.ts';
import { pagesInWords, WORDS } from './words.ts';

export const MOST_COPIES = 99;

/** Pages count from 0, and both ends belong to the range. */
interface PageRange {
  from: number;
  to: number;
}

export interface PageSelection {
  /** Every page there is. */
  all: boolean;
  /** Ascending, with a gap between each and the next. */
  ranges: PageRange[];
}

export interface AcceptedChoice {
  printer: string;
  copies: number;
  pages: PageSelection;
}

/**
 * Check `ok` first: the found values exist only when it is true.
 */
type Read<Found> = ({ ok: true } & Found) | Refused;

export const refuse = (why: string): Refused => ({ ok: false, why });

/** Judges what the bar sent against what its window offered. */
export function readChoice(
  choice: PrintChoice,
  offered: { printers: PrinterOffer['printers']; pageCount: number },
): Read<AcceptedChoice> {
  const { printer } = choice;
  // Comes before the check for a blank name, so that an empty list is given as the reason even
  // when no printer was chosen.
  if (offered.printers.length === 0) return refuse(WORDS.noPrinters);
  if (printer === '') return refuse(WORDS.noPrinter);
  if (!offered.printers.some(({ name }) => name === printer)) return refuse(WORDS.unknownPrinter);
  const copies = readCopies(choice.copies);
  if (!copies.ok) return copies;
  const pages = readPages(choice.pages, offered.pageCount);
  if (!pages.ok) return pages;
  return { ok: true, printer, copies: copies.copies, pages };
}

export function readCopies(text: string): Read<{ copies: number }> {
  // The pattern keeps out blanks, signs, decimals and exponents, which become 0 and are refused
  // below. "100" passes it and fails on the upper limit instead.
  const copies = /^\d{1,3}$/.test(text.trim()) ? Number(text) : 0;
  return copies >= 1 && copies <= MOST_COPIES ? { ok: true, copies } : refuse(WORDS.copies);
}

/** Reads "1-3, 5". Nothing written means every page. */
export function readPages(text: string, count: number): Read<PageSelection> {
  // With a count of 0 there is no range, since its end would be -1.
  if (text.trim() === '') return { ok: true, all: true, ranges: count > 0 ? [{ from: 0, to: count - 1 }] : [] };
  const pieces = text.split(/[,;]/).map((piece) => piece.trim());
  const written: PageRange[] = [];
  // Empty pieces are skipped, so "3,, 1" is fine, while ", ;" leaves no ranges and is refused
  // after the loop.
  for (const piece of pieces.filter(Boolean)) {
    const range = readRange(piece, count);
    if (!range.ok) return range;
    written.push(range);
  }
  const ranges = joined(written);
  if (ranges.length === 0) return refuse(WORDS.pagesFormat);
  // Joined ranges make this test enough: "1-3, 4-5" of 5 pages becomes 0 to 4 and counts as
  // everything.
  return { ok: true, all: ranges[0]?.from === 0 && ranges[0].to === count - 1, ranges };
}

function readRange(piece: string, count: number): Read<PageRange> {
  // A single page serves as its own end. Text that doesn't match leaves both as '', which `Number`
  // turns into 0, so the next check refuses it along with a typed 0.
  const [, first = '', last = first] = /^(\d{1,5})(?:\s*[-–]\s*(\d{1,5}))?$/.exec(piece) ?? [];
  const [start, end] = [Number(first), Number(last)];
  if (start === 0 || end === 0) return refuse(WORDS.pagesFormat);
  if (start > end) return refuse(`${start}-${end} runs backwards. Write the lower page first.`);
  if (end > count) return refuse(`There is no page ${end} — this has ${pagesInWords(count)}.`);
  return { ok: true, from: start - 1, to: end - 1 };
}

/** In order, with those that touch or overlap made one. */
function joined(ranges: PageRange[]): PageRange[] {
  const apart: PageRange[] = [];
  for (const { from, to } of ranges.toSorted((a, b) => a.from - b.from)) {
    const before = apart.at(-1);
    // The + 1 joins neighbours: 0–2 and 3–4 become 0–4. The larger end is kept because a later
    // range may lie wholly inside the earlier one.
    if (before && from <= before.to + 1) before.to = Math.max(before.to, to);
    else apart.push({ from, to });
  }
  return apart;
}

/**
 * Leaves `pageRanges` out altogether when every page is meant.
 */
export const optionsFor = ({
  printer,
  copies,
  pages,
}: AcceptedChoice): NonNullable<Parameters<WebContents['print']>[0]> => ({
  silent: true,
  printBackground: true,
  deviceName: printer,
  copies,
  collate: true,
  ...(pages.all ? {} : { pageRanges: pages.ranges }),
});

/** Where the pages went: "Sent to Office: 2 copies of pages 1–3 and 5." */
export function sentWords({ printer, copies, pages }: AcceptedChoice): string {
  const sent = `Sent to ${printer}: ${copies === 1 ? '1 copy' : `${copies} copies`}`;
  if (pages.all) return `${sent}.`;
  const ranges = pages.ranges.map(({ from, to }) => (from === to ? `${from + 1}` : `${from + 1}–${to + 1}`));
  // Taking the last range off lets "and" stand before it: "1–3", "5" and "7" give "1–3, 5 and 7".
  const last = ranges.pop() ?? '';
  const list = ranges.length > 0 ? `${ranges.join(', ')} and ${last}` : last;
  // Only a lone page number is all digits, so a dash, comma or "and" makes it "pages".
  return `${sent} of ${/^\d+$/.test(list) ? 'page' : 'pages'} ${list}.`;
}
