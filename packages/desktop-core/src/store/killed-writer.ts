import { writeSync } from 'node:fs';
import { Store } from './index.ts';

/** Started by the kill test: stores chunks of mail until it is killed, and says of each when it was saved. */
const CHUNK = 10;
const [path = '', firstUid = '1'] = process.argv.slice(2);
const store = new Store(path);
const place = { accountId: 1, folder: 'INBOX', uidvalidity: 1 };

for (let lo = Number(firstUid); ; lo += CHUNK) {
  const hi = lo + CHUNK - 1;
  store.transaction(() => {
    for (let uid = lo; uid <= hi; uid += 1) {
      const text = `mail ${uid} ${'words '.repeat(uid % 500)}`;
      const blobHash = store.putBlob(Buffer.from(text));
      store.putMessage({ ...place, uid, blobHash, bodyComplete: true, messageId: `<${uid}@x>`, previewText: text });
      store.indexMessage({ ...place, uid, subject: `number${uid}`, sender: '', body: text });
    }
    store.markComplete({ ...place, lo, hi });
  });
  writeSync(1, `${hi}\n`);
}
