import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Store } from '@veltrane/desktop-core';
import { AUTHORITY_FILE } from './support/certificate.ts';
import { FakeImap } from './support/fake-imap.ts';

test('a process killed in its third chunk loses no message and fetches none twice that it had stored', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-test-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const database = join(folder, 'mail.db');
  const empty = new Store(database);
  empty.addAccount('me@example.org');
  empty.close();

  await using imap = await FakeImap.start();
  for (let uid = 1; uid <= 500; uid += 1) {
    imap.deliver('INBOX', `Subject: number ${uid}\r\nMessage-ID: <${uid}@example.org>\r\n\r\nwords of ${uid}`);
  }
  const fetching = () => {
    const child = fork(
      join(import.meta.dirname, 'support/fetch-inbox.ts'),
      [database, 'localhost', `${imap.address.port}`],
      {
        env: { ...process.env, NODE_EXTRA_CA_CERTS: AUTHORITY_FILE },
      },
    );
    return { child, ended: once(child, 'exit') };
  };
  const asked = () => imap.commands.flatMap((command) => /^UID FETCH (\S+)/.exec(command)?.[1] ?? []);

  imap.when(/^UID FETCH 351:400/, { delayMs: 60_000 });
  const killed = fetching();
  await imap.asked(/^UID FETCH 351:400/);
  killed.child.kill('SIGKILL');
  await killed.ended;
  const before = new Store(database);
  const missing = before.missingRanges({ accountId: 1, folder: 'INBOX', uidvalidity: 1000, lo: 301, hi: 500 });
  before.close();
  assert.deepEqual(asked(), ['451:500', '401:450', '351:400']);

  imap.recover();
  imap.commands.length = 0;
  assert.deepEqual(await fetching().ended, [0, null]);
  assert.ok(
    missing.every(({ hi }) => hi <= 450),
    'at least the first chunk had landed',
  );
  assert.deepEqual(asked().sort(), missing.flatMap(({ lo, hi }) => chunksOf(lo, hi)).sort());
  assert.deepEqual(
    imap.commands.filter((command) => /^(?:SELECT|EXAMINE)/.test(command)),
    ['EXAMINE INBOX'],
  );

  const store = new Store(database);
  t.after(() => store.close());
  const rows = store.db.prepare('SELECT uid, blob_hash FROM messages ORDER BY uid').raw().all();
  const sent = imap.folder('INBOX').messages.slice(300);
  assert.deepEqual(
    rows,
    sent.map(({ uid, raw }) => [uid, createHash('sha256').update(raw).digest('hex')]),
  );
  assert.deepEqual(store.db.prepare('SELECT DISTINCT fetched_at > 0 FROM messages WHERE uid > 450').pluck().all(), [1]);
});

function chunksOf(lo: number, hi: number): string[] {
  return lo > hi ? [] : [...chunksOf(lo, hi - 50), `${Math.max(lo, hi - 49)}:${hi}`];
}
