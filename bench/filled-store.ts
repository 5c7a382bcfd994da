/*
 * Writes made-up mail to a store as messages with their blobs and search entries, for benchmarks
 * that need a filled one. `fillStore` draws the mail from the generator and passes it on in
 * batches of a thousand, each of which `putMail` writes in one transaction.
 */
import type { Store } from '@veltrane/desktop-core';
import { type MadeUpMail, madeUpMail } from './made-up-mail.ts';

export const UIDVALIDITY = 1;

/** As a fetch stores it. */
export function putMail(store: Store, accountId: number, batch: MadeUpMail[]): void {
  store.transaction(() => {
    for (const mail of batch) putOne(store, accountId, mail);
  });
}

function putOne(store: Store, accountId: number, mail: MadeUpMail): void {
  // The message and its search entry share this key, which ties one to the other.
  const key = { accountId, folder: mail.folder, uidvalidity: UIDVALIDITY, uid: mail.uid };
  store.putMessage({
    ...key,
    blobHash: store.putBlob(mail.raw),
    bodyComplete: true,
    messageId: mail.messageId,
    subject: mail.subject,
    fromAddr: bare(mail.from),
    to: mail.to.map(bare),
    inReplyTo: mail.inReplyTo,
    references: mail.references,
    listUnsubscribe: mail.listUnsubscribe,
    dateUtc: mail.date,
    flags: JSON.stringify(mail.flags),
    hasAttachment: mail.hasAttachment,
    previewText: mail.text,
    html: mail.html,
  });
  store.indexMessage({ ...key, subject: mail.subject, sender: mail.from, body: mail.text });
}

const bare = (address: string): string => /<(.+)>/.exec(address)?.[1] ?? address;

export function fillStore(store: Store, accountId: number, messages: number): void {
  let batch: MadeUpMail[] = [];
  for (const mail of madeUpMail(messages)) {
    batch.push(mail);
    if (batch.length < 1000) continue;
    putMail(store, accountId, batch);
    batch = [];
  }
  // What is left under a thousand: of 2,500 messages the last 500. After an even number of
  // thousands the batch is empty.
  putMail(store, accountId, batch);
}
