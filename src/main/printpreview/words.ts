/** Everything the Print window says. */
export const WORDS = {
  cannotDraw: 'The pages could not be drawn just now, so nothing was printed.',
  failed: 'That could not be printed.',
  behind: 'Nothing is printed while a check runs behind the screen.',
  busy: 'It is already printing.',
  gone: 'That preview has closed.',
  noPrinter: 'Choose a printer first.',
  unknownPrinter: 'That printer is not on this PC any more. Choose another.',
  noPrinters: 'There are no printers set up on this PC.',
  copies: 'Copies must be a whole number from 1 to 99.',
  pagesFormat: 'Write the pages like 1-3, 5 — or leave it empty for all of them.',
} as const;

/** The bar words its count in the same way. */
export const pagesInWords = (count: number): string => (count === 1 ? '1 page' : `${count} pages`);

/**
 * The subject is trimmed first, so one of nothing but blanks counts as none: " Invoice " gives
 * "Print — Invoice", while "  " gives plain "Print" without a dangling dash. The Print window
 * refuses title changes from its page, so this title stays.
 */
export function titleFor(subject: string): string {
  const named = subject.trim();
  return named ? `Print — ${named}` : 'Print';
}
