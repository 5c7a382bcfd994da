import { writeSync } from 'node:fs';
import { Store } from './index.ts';

/** Started by the kill test: stores chunks of mail until it is killed, and says of each when it was saved. */
const CHUNK = 10;
const [path = '', firstUid = '1'] = process.argv.slice(2);
const store = new Store(path);
const place = { accountId: 1, folder: 'INBOX', uidvalidity: 1 };
store.applyUidValidity(place);
// After a few chunks the store's own thread takes over.
store.expectMuch();

const mail = (uid: number) => {
  const text = `mail ${uid} ${'words '.repeat(uid % 500)}`;
  return { uid, source: Buffer.from(text), text, messageId: `<${uid}@x>`, subject: `number${uid}` };
};

for (let lo = Number(firstUid); ; lo += CHUNK) {
  const hi = lo + CHUNK - 1;
  const messages = Array.from({ length: CHUNK }, (_, index) => mail(lo + index));
  const stored = store.deliver({
    ...place,
    messages,
    heldBefore: [],
    oldBelow: 0,
    completes: { kind: 'range', lo, hi },
  });
  // A person works meanwhile, and goes first.
  store.setStarred({ accountId: 1, threadId: `<${lo - 1}@x>`, starred: lo % 20 === 1 });
  await stored;
  writeSync(1, `${hi}\n`);
}
