import { extname } from 'node:path';
import { writtenPerson } from '../../sync/people.ts';
import { readAside } from '../../sync/readers.ts';
import type { AttachmentItem } from '../mailbox/pictures.ts';
import { MAX_INLINE_BYTES } from './preview.ts';

const WHEN = { dateStyle: 'medium', timeStyle: 'short' } as const;

const isMail = ({ filename, contentType, bytes }: AttachmentItem): boolean =>
  (contentType === 'message/rfc822' || extname(filename).toLowerCase() === '.eml') && bytes.length <= MAX_INLINE_BYTES;

/** A mail that came attached turns into its words: encoded as it was sent, it says nothing to a person. */
export async function asWords(attachment: AttachmentItem): Promise<AttachmentItem> {
  const mail = isMail(attachment) ? await readAside(Buffer.from(attachment.bytes)) : null;
  if (!mail) return attachment;
  const head = [
    ['From', mail.from ? writtenPerson(mail.from) : ''],
    ['To', mail.to.map(writtenPerson).join(', ')],
    ['Cc', mail.cc.map(writtenPerson).join(', ')],
    ['Date', mail.date === null ? '' : new Date(mail.date).toLocaleString(undefined, WHEN)],
    ['Subject', mail.subject ?? ''],
    ['Attached', mail.fileNames.join(', ')],
  ];
  const lines = head.filter(([, value]) => value).map(([name, value]) => `${name}: ${value}`);
  const text = `${lines.join('\n')}\n\n${mail.text.trim()}`;
  return { filename: 'mail.txt', contentType: 'text/plain', bytes: Buffer.from(text) };
}
