import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import { exportFolder, exportOne, MAX_IMPORT_BYTES, read, suggestName } from './archive.ts';

const LATIN = Buffer.from('Subject: caf\xe9\r\n\r\nFrom here on\r\n', 'latin1');
const UTF8 = Buffer.from('Subject: café\r\n\r\nna\u0000ïve\r\n');
const INBOX = { accountId: 1, folder: 'INBOX' };

function prepare(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-archive-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const { store } = new TemporaryStore(t);
  const put = (uid: number, raw: Buffer | null, date: number | null) => {
    const hash = raw && store.putBlob(raw);
    store.db
      .prepare(
        `INSERT INTO messages (account_id, folder, uidvalidity, uid, blob_hash, from_addr, date_utc)
         VALUES (1, 'INBOX', 5, ?, ?, 'Ann <ann@example.org>', ?)`,
      )
      .run(uid, hash, date);
    return hash;
  };
  return { folder, store, put };
}

test('a folder export keeps every byte of every whole message, in order, and reads back', async (t) => {
  const { folder, store, put } = prepare(t);
  put(1, LATIN, 2000);
  put(2, UTF8, 1000);
  put(3, null, 3000);
  const spoilt = put(4, Buffer.from('Subject: spoilt\r\n\r\n'), null);
  store.db.prepare('UPDATE blobs SET data = ? WHERE hash = ?').run(Buffer.from('Subject: other\r\n\r\n'), spoilt);
  const target = join(folder, 'inbox.mbox');

  const [first, second] = await Promise.all([exportFolder(store, INBOX, target), exportFolder(store, INBOX, target)]);
  const { bytes, ...counts } = first;
  assert.deepEqual(counts, { written: target, exported: 2, total: 4, missing: 1, corrupt: 1 });
  assert.deepEqual([second, bytes], [first, readFileSync(target).length]);
  assert.deepEqual(
    read(target).map(({ raw }) => Buffer.from(raw, 'latin1')),
    [UTF8, LATIN],
  );

  store.db.exec('DROP TABLE blobs');
  await assert.rejects(exportFolder(store, INBOX, target));
  assert.deepEqual(readdirSync(folder), ['inbox.mbox']);
  assert.equal(read(target).length, 2, 'the file that stood there is left alone');
});

test('one message is exported as its stored bytes or not at all', async (t) => {
  const { folder, store, put } = prepare(t);
  put(1, LATIN, 0);
  put(2, null, 0);
  const target = join(folder, 'one.eml');
  const message = { ...INBOX, uidvalidity: 5, uid: 1 };
  assert.deepEqual(await exportOne(store, message, target), { written: target, bytes: LATIN.length });
  await assert.rejects(exportOne(store, { ...message, uid: 2 }, target), /^Error: That message is not stored/);
  store.db.prepare('UPDATE blobs SET data = ?').run(Buffer.from('changed'));
  await assert.rejects(exportOne(store, message, target), /^Error: That message failed its integrity check/);
  assert.deepEqual(readFileSync(target), LATIN);
});

test('what a file holds decides whether it is mail', (t) => {
  const { folder } = prepare(t);
  const file = join(folder, 'picked.txt');
  const reading = (text: string) => {
    writeFileSync(file, text, 'latin1');
    return read(file).map(({ raw }) => raw);
  };
  assert.deepEqual(reading('Subject:\nTo: b\r\n\ncaf\xe9\n'), ['Subject:\r\nTo: b\r\n\r\ncaf\xe9\r\n']);
  for (const text of ['', 'From me to you\n\nSubject: a\n', 'X-Level2: yes\n', `${'\n'.repeat(4000)}Subject: late\n`]) {
    assert.throws(() => reading(text), /does not look like saved mail/);
  }
  truncateSync(file, MAX_IMPORT_BYTES + 1);
  assert.throws(() => read(file), /^Error: That file is 200 MB, which is more/);
});

test('the name offered for a file is one that every file system takes', () => {
  const today = new Date().toISOString().slice(0, 10);
  assert.equal(suggestName('Re: Invoice / March', 'eml'), 'Re- Invoice - March.eml');
  assert.equal(suggestName('  ', 'eml'), 'mail.eml');
  assert.equal(suggestName('Bill \u202efdp', 'eml'), 'Bill fdp.eml');
  assert.equal(suggestName('con', 'eml'), '_con.eml');
  assert.equal(suggestName('Clients/2024', 'mbox'), `Clients-2024 ${today}.mbox`);
});
