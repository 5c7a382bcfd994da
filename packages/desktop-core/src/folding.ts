/** Longest line of a calendar or contacts file, in bytes without its end (RFC 5545, section 3.1; RFC 2426, section 2.6). */
const LINE_BYTES = 75;

/** Ends the line, and breaks it where it is too long. Never inside a character: some readers decode each line by itself. */
export function fold(line: string): string {
  let folded = '';
  let bytes = 0;
  for (const character of line) {
    const code = character.codePointAt(0) ?? 0;
    const width = code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    if (bytes + width > LINE_BYTES) {
      folded += '\r\n ';
      bytes = 1;
    }
    folded += character;
    bytes += width;
  }
  return `${folded}\r\n`;
}
