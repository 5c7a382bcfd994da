import type { Mailbox } from '../../src/main/mailbox/index.ts';
import { normalise } from '../../src/sync/normalise.ts';

const UIDVALIDITY = 7;
let lastUid = 0;

export interface KeptMail {
  /** Each header line, then a blank one, then the body. One character is one byte. */
  lines: string[];
  folder?: string;
  flags?: string[];
}

/** Stores one message of mailbox 1 as a fetch does, and answers its key. */
export async function keep(mailbox: Mailbox, { lines, folder = 'INBOX', flags = [] }: KeptMail) {
  lastUid += 1;
  const source = Buffer.from(lines.join('\r\n'), 'latin1');
  const { from, date, text, ...mail } = await normalise({ uid: lastUid, source, flags: new Set(flags) });
  const { store } = mailbox;
  const key = { folder, uidvalidity: UIDVALIDITY, uid: lastUid };
  store.putMessage({
    ...mail,
    ...key,
    accountId: 1,
    flags: JSON.stringify(flags),
    fromAddr: from,
    dateUtc: date,
    previewText: text,
    bodyComplete: true,
    blobHash: store.putBlob(source),
  });
  return key;
}

/** Ruins the stored bytes of a message, as a failing disk does. */
export function damage({ store }: Mailbox, { uid }: { uid: number }): void {
  store.db
    .prepare("UPDATE blobs SET data = X'00' WHERE hash = (SELECT blob_hash FROM messages WHERE uid = ?)")
    .run(uid);
}
