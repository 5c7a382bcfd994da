/** What base64 or quoted-printable text stands for (RFC 2045, section 6); other encodings leave bytes as they are. */
export function transferDecoded(bytes: Buffer, encoding: string | null): Buffer {
  if (encoding === 'base64') return fromBase64(bytes.toString('latin1'));
  return encoding === 'quoted-printable' ? fromQuotedPrintable(bytes) : bytes;
}

/** Padding ends what Node reads, yet some programs encode a file piece by piece. */
export function fromBase64(text: string): Buffer {
  const pieces = (text.match(/[^=]+/g) ?? []).filter((piece) => piece.trim() !== '');
  const [first = Buffer.alloc(0), ...others] = pieces.map((piece) => Buffer.from(piece, 'base64'));
  return others.length === 0 ? first : Buffer.concat([first, ...others]);
}

const EQUALS = 0x3d;
const LINE_FEED = 0x0a;

/** An "=" that encodes nothing stands for itself. */
export function fromQuotedPrintable(bytes: Buffer): Buffer {
  const decoded = Buffer.allocUnsafe(bytes.length);
  let length = 0;
  for (let at = 0; at < bytes.length; at += 1) {
    const byte = bytes[at] ?? 0;
    if (byte === EQUALS) {
      const code = hexDigit(bytes[at + 1]) * 16 + hexDigit(bytes[at + 2]);
      const joined = Number.isNaN(code) ? endOfBlankLine(bytes, at + 1) : null;
      if (joined !== null) {
        at = joined;
        continue;
      }
      decoded[length] = Number.isNaN(code) ? byte : code;
      if (!Number.isNaN(code)) at += 2;
    } else decoded[length] = byte;
    length += 1;
  }
  return decoded.subarray(0, length);
}

function hexDigit(byte: number | undefined): number {
  if (byte === undefined) return Number.NaN;
  if (byte >= 0x30 && byte <= 0x39) return byte - 0x30;
  const letter = byte | 0x20;
  return letter >= 0x61 && letter <= 0x66 ? letter - 0x57 : Number.NaN;
}

/** The place of the line's end when nothing but blanks stands before it: the line goes on in the next. */
function endOfBlankLine(bytes: Buffer, from: number): number | null {
  let at = from;
  while (bytes[at] === 0x20 || bytes[at] === 0x09) at += 1;
  if (at >= bytes.length || bytes[at] === LINE_FEED) return at;
  return bytes[at] === 0x0d && bytes[at + 1] === LINE_FEED ? at + 1 : null;
}
