import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { markAsDownload, writeBeside, writeWhole } from './write-whole.ts';

function folderFor(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-write-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** A disk that is full after the first half. */
function* halfOf(text: string): Generator<Buffer> {
  yield Buffer.from(text);
  throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
}

test('a file that cannot be finished leaves the old one, its neighbours and no trace', async (t) => {
  const folder = folderFor(t);
  const target = join(folder, 'mail.mbox');
  writeFileSync(target, 'old', { mode: 0o600 });
  writeFileSync(`${target}.part`, 'mine');
  await assert.rejects(writeWhole(target, halfOf('new')), { code: 'ENOSPC' });
  await assert.rejects(writeBeside(join(folder, 'gone'), 'a', Buffer.from('x')), { code: 'ENOENT' });
  assert.deepEqual(readdirSync(folder), ['mail.mbox', 'mail.mbox.part']);
  assert.equal(readFileSync(target, 'utf8'), 'old');

  assert.equal(await writeWhole(target, 'newer'), 5);
  assert.equal(readFileSync(target, 'utf8'), 'newer');
  assert.equal(statSync(target).mode & 0o777, 0o600);
  assert.equal(readFileSync(`${target}.part`, 'utf8'), 'mine');
});

test('Windows is told that a saved attachment came from outside', async (t) => {
  const file = join(folderFor(t), 'tool.exe');
  await markAsDownload(file, 'win32');
  assert.equal(readFileSync(`${file}:Zone.Identifier`, 'utf8'), '[ZoneTransfer]\r\nZoneId=3\r\n');
});
