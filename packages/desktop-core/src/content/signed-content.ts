/** Signed mail that carries its letter inside the signature (RFC 8551, section 3.5.2), as BER (X.690). */

/** Where one value stands: its own bytes, and the place behind it. */
interface Value {
  tag: number;
  start: number;
  end: number;
  next: number;
}

const SIGNED_DATA = '2a864886f70d010702';
const OCTETS = 0x04;
const OCTETS_IN_PIECES = 0x24;
/** The letter stands on the sixth level, in pieces on the seventh. */
const MOST_LEVELS = 10;

/** The letter within, or null for what is encrypted, damaged or no such envelope. */
export function signedContent(envelope: Buffer): Buffer | null {
  const whole = readValue(envelope, 0, envelope.length);
  const type = child(envelope, whole, 0);
  if (!type || envelope.toString('hex', type.start, type.end) !== SIGNED_DATA) return null;
  const signed = child(envelope, child(envelope, whole, 1), 0);
  // Behind the version and the digests: what is signed, as a type with the octets behind it.
  const content = child(envelope, child(envelope, child(envelope, signed, 2), 1), 0);
  if (content?.tag === OCTETS) return envelope.subarray(content.start, content.end);
  if (content?.tag !== OCTETS_IN_PIECES) return null;
  const pieces: Buffer[] = [];
  for (let at = content.start; at < content.end; ) {
    const piece = readValue(envelope, at, content.end);
    if (!piece) break;
    pieces.push(envelope.subarray(piece.start, piece.end));
    at = piece.next;
  }
  return Buffer.concat(pieces);
}

function child(data: Buffer, parent: Value | null, index: number): Value | null {
  if (!parent) return null;
  let found = readValue(data, parent.start, parent.end);
  for (let before = 0; before < index && found; before += 1) found = readValue(data, found.next, parent.end);
  return found;
}

/** Null at the end, and for the mark that closes a value without a length. */
function readValue(data: Buffer, at: number, limit: number, level = 0): Value | null {
  const [tag = 0, first = 0] = data.subarray(at, Math.min(at + 2, limit));
  if ((tag === 0 && first === 0) || level > MOST_LEVELS) return null;
  if (first !== 0x80) {
    const digits = first > 0x80 ? Math.min(first - 0x80, 6) : 0;
    if (at + 2 + digits > limit) return null;
    const start = at + 2 + digits;
    const end = Math.min(start + (digits > 0 ? data.readUIntBE(at + 2, digits) : first), limit);
    return { tag, start, end, next: end };
  }
  let end = at + 2;
  for (let inner = readValue(data, end, limit, level + 1); inner; inner = readValue(data, end, limit, level + 1)) {
    end = inner.next;
  }
  return { tag, start: at + 2, end, next: Math.min(end + 2, limit) };
}
