import type { ParsedAttachment, ParsedMessage } from './message-text.ts';

const SEAL = /^application\/(?:x-)?(?:pkcs7-signature|pkcs7-mime; smime-type=signed-data|pgp-signature|pgp-keys)/i;

/** The files that somebody sent along: no logo, no signature and no invitation. */
export function attachedFiles({ attachments }: Pick<ParsedMessage, 'attachments'>): ParsedAttachment[] {
  return attachments.filter((part) => {
    if (isCalendar(part) || SEAL.test(part.contentType) || part.related) return false;
    return !(part.disposition === 'inline' && /^image\//i.test(part.contentType));
  });
}

/** Some senders label the part as plain bytes and let the file name carry the meaning. */
export const isCalendar = (part: ParsedAttachment): boolean =>
  /text\/calendar/i.test(part.contentType) || /\.ics$/i.test(part.filename ?? '');

export const fileNames = (message: Pick<ParsedMessage, 'attachments'>): string[] =>
  attachedFiles(message).flatMap(({ filename }) => filename ?? []);
