import { Buffer } from 'node:buffer';
import { vcardText } from './vcard-lines.ts';

/** Bytes of cards in a piece, about. The cards of one piece are read and stored without a pause. */
const PIECE = 16 * 1024;
/** How far is looked at a time for the end of a card that is larger. */
const WINDOW = 64 * 1024;
const LONGEST_BOUNDARY = 100;
const BOUNDARY = /[\r\n]END[ \t]*:[ \t]*VCARD\s+(?=BEGIN[ \t]*:)/i;

/** A contacts file in pieces of whole cards. `share` is how much of the file has been given out with each. */
export function* cardPieces(file: Uint8Array | string): Generator<{ text: string; share: number }> {
  const bytes = inBytes(file);
  let start = 0;
  while (start < bytes.length) {
    const end = nextBoundary(bytes, start + PIECE);
    yield { text: vcardText(bytes.subarray(start, end)), share: end / bytes.length };
    start = end;
  }
}

/** Letters of two bytes each could be cut in half, and hide the boundaries. */
function inBytes(file: Uint8Array | string): Buffer {
  if (typeof file === 'string') return Buffer.from(file);
  const isWide = (file[0] === 0xff && file[1] === 0xfe) || (file[0] === 0xfe && file[1] === 0xff);
  return isWide ? Buffer.from(vcardText(file)) : Buffer.from(file.buffer, file.byteOffset, file.byteLength);
}

function nextBoundary(bytes: Buffer, from: number): number {
  for (let at = from; at < bytes.length; at += WINDOW) {
    const found = BOUNDARY.exec(bytes.toString('latin1', at, at + WINDOW + LONGEST_BOUNDARY));
    if (found) return at + found.index + found[0].length;
  }
  return bytes.length;
}
