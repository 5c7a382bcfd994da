import type { AttachmentInfo, SecuredNote } from '../records.ts';

const SIGNED = 'Signed. Mail does not check signatures.';
const ENCRYPTED = 'Encrypted. Mail cannot open it; save the message as a file and open it in a program that can.';

const SMIME_SIGNATURE = /^application\/(?:x-)?pkcs7-(?:signature\b|mime; smime-type=signed-data)/i;
const SMIME_MESSAGE = /^application\/(?:x-)?pkcs7-mime\b/i;
const PGP_PART = /^application\/(?:(?:x-)?pgp-signature|pgp-encrypted)\b/i;

/** Signed or encrypted mail, told by its shape alone. Nothing is verified. */
export function inspectSecured(m: { contentType: string; attachments: AttachmentInfo[]; text: string }): SecuredNote {
  const type = m.contentType.toLowerCase();
  const wrapping = m.attachments.filter(isCryptoPart);
  const holds = (shape: RegExp) => wrapping.some((part) => shape.test(part.contentType));

  if (wrapping.some(({ contentType }) => SMIME_MESSAGE.test(contentType) && !SMIME_SIGNATURE.test(contentType))) {
    return { kind: 'encrypted', scheme: 'S/MIME', note: ENCRYPTED };
  }
  const encrypted = type.startsWith('multipart/encrypted') || holds(/^application\/pgp-encrypted\b/i);
  if (encrypted || /^-----BEGIN PGP MESSAGE-----/m.test(m.text)) {
    return { kind: 'encrypted', scheme: 'OpenPGP', note: ENCRYPTED };
  }
  if (holds(SMIME_SIGNATURE) || m.attachments.some((part) => /^smime\.p7s$/i.test(part.filename))) {
    return { kind: 'signed', scheme: 'S/MIME', note: SIGNED };
  }
  if (holds(PGP_PART) || /^-----BEGIN PGP SIGNED MESSAGE-----/m.test(m.text)) {
    return { kind: 'signed', scheme: 'OpenPGP', note: SIGNED };
  }
  return type.startsWith('multipart/signed') ? { kind: 'signed', note: SIGNED } : { kind: 'none', note: '' };
}

/** The wrapping of secured mail, no document. A file that was signed as a file ("invoice.xml.p7m") is one. */
export function isCryptoPart(a: AttachmentInfo): boolean {
  if (SMIME_MESSAGE.test(a.contentType)) return !/\.p7m$/i.test(a.filename) || /^smime\.p7m$/i.test(a.filename);
  return SMIME_SIGNATURE.test(a.contentType) || PGP_PART.test(a.contentType);
}
