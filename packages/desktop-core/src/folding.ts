/** Longest line of a calendar or contacts file, in bytes without its end (RFC 5545, section 3.1; RFC 2426, section 2.6). */
const LINE_BYTES = 75;

/** Ends the line, and breaks it where it is too long. Never inside a character: some readers decode each line by itself. */
export function fold(line: string): string {
  if (/^[\x00-\x7f]*$/.test(line)) return foldBytes(line);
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

/** A photograph is one line of millions of letters. */
function foldBytes(line: string): string {
  const pieces = [line.slice(0, LINE_BYTES)];
  for (let at = LINE_BYTES; at < line.length; at += LINE_BYTES - 1) pieces.push(line.slice(at, at + LINE_BYTES - 1));
  return `${pieces.join('\r\n ')}\r\n`;
}
