/*
 * Starts a separate process that stores mail in chunks and prints the last uid of every chunk it
 * has saved, kills it with SIGKILL, then opens the same database again and checks it. The files
 * are worked on side by side, but the kills of one file follow each other, so each round goes on
 * from what the killed writer left there.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Hash } from '../records.ts';
import { Store } from './index.ts';

const WRITER = join(import.meta.dirname, 'killed-writer.ts');
const FILES = 4;
const KILLS_EACH = 6;

/** Lets a process write until a random moment after its first answer; the answer is the last uid it called saved. */
async function writeUntilKilled(path: string, firstUid: number): Promise<number> {
  const writer = spawn(process.execPath, [WRITER, path, String(firstUid)], { stdio: ['ignore', 'pipe', 'inherit'] });
  let said = '';
  writer.stdout.on('data', (text: Buffer) => {
    said += text.toString();
  });
  const ended = once(writer, 'close');
  // Waiting for the end as well keeps a writer that fails before its first answer from hanging the
  // test; the assertion below then reports it.
  await Promise.race([once(writer.stdout, 'data'), ended]);
  await pause(Math.random() * 500);
  writer.kill('SIGKILL');
  assert.deepEqual(await ended, [null, 'SIGKILL'], 'the writer ended by itself');
  // The close event comes after the pipe has ended, so nothing said is lost: "10\n20\n" gives 20.
  return Number(said.trim().split('\n').at(-1));
}

function checkWhole(path: string, saved: number): void {
  const store = new Store(path);
  try {
    assert.equal(store.db.pragma('quick_check', { simple: true }), 'ok');
    const rows = store.db.prepare('SELECT uid, blob_hash FROM messages ORDER BY uid').all() as {
      uid: number;
      blob_hash: Hash;
    }[];
    assert.ok(rows.length >= saved, `${saved} messages were called saved, ${rows.length} are there`);
    for (const { uid, blob_hash } of rows)
      assert.deepEqual(store.verifyBlob(blob_hash), { ok: true }, `bytes of ${uid}`);
    // Asking one uid beyond the rows makes sure something is missing. With 20 saved and 25 rows,
    // the range asked is 1 to 26 and the gap must start after 20 and reach 26.
    const all = { accountId: 1, folder: 'INBOX', uidvalidity: 1, lo: 1, hi: rows.length + 1 };
    // Of a chunk that was under way, part may be there: it is fetched again.
    const [missing] = store.missingRanges(all);
    assert.ok(missing && missing.lo > saved && missing.hi === rows.length + 1, JSON.stringify({ missing, saved }));
    assert.equal(rows.at(-1)?.uid, rows.length);
    assert.equal(store.search({ accountId: 1, query: `"number${rows.length}"`, limit: 9 }).length, 1);
    assert.equal(store.threadCounts({ accountId: 1 }).yours, rows.length);
  } finally {
    store.close();
  }
}

test('a process killed at any moment leaves whole what it called saved', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-killed-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const rounds = Array.from({ length: FILES }, async (_, file) => {
    const path = join(folder, `${file}.db`);
    const store = new Store(path);
    store.addAccount('ann@example.org');
    store.close();
    for (let kill = 0; kill < KILLS_EACH; kill += 1) {
      const held = new Store(path);
      // Goes by the ranges noted as complete, not by the rows, so a half-stored chunk is delivered
      // again. A new file gives 0 and starts at uid 1.
      const last = held.db.prepare('SELECT COALESCE(MAX(hi), 0) FROM synced_ranges').pluck().get() as number;
      held.close();
      checkWhole(path, await writeUntilKilled(path, last + 1));
    }
  });
  await Promise.all(rounds);
});
