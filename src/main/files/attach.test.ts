import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import * as attach from './attach.ts';

function folderFor(t: TestContext): (name: string, size?: number) => string {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-attach-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return (name, size = 3) => {
    const path = join(folder, name);
    writeFileSync(path, 'old');
    truncateSync(path, size);
    return path;
  };
}

const adopted = (path: string): string => attach.adopt([path])[0]?.id ?? '';

test('files are held by an id, folders and vanished files are left out', (t) => {
  const file = folderFor(t);
  const folder = join(file('a'), '../folder');
  mkdirSync(folder);
  const many = Array.from({ length: 19 }, (_, index) => file(`${index}.txt`));
  const chips = attach.adopt([folder, ...many, file('last.txt')]);
  assert.equal(chips.length, 19, 'twenty are looked at, one of them a folder');
  assert.deepEqual(Object.keys(chips[0] ?? {}), ['id', 'name', 'size']);
  assert.deepEqual(attach.adopt([join(folder, 'gone')]), []);

  const names = ['C:\\pictures\\a.png', '../../.bashrc', '...', ' a\u0000b\n ', 'x'.repeat(200)];
  assert.deepEqual(names.map(attach.safeName), ['a.png', 'bashrc', 'attachment-1', 'ab', 'x'.repeat(180)]);
});

test('a message takes what servers accept and not one byte more', (t) => {
  const file = folderFor(t);
  assert.deepEqual([0, 1, 57, 58, 20_971_520].map(attach.onTheWire), [0, 6, 78, 84, 28_697_872]);
  const most = file('most.bin', 19_156_674);
  assert.equal(attach.resolve([adopted(most)])[0]?.content.length, 19_156_674);

  const more = attach.adoptBytes({ filename: 'more', bytes: Buffer.from('1') }).id;
  const sentence =
    'Attachments come to 18.3 MB, which becomes 25.0 MB once encoded for email — over the 25 MB most servers accept. Try sending fewer, or a link instead.';
  assert.throws(() => attach.resolve([adopted(most), more]), { message: sentence });
  assert.equal(attach.room([adopted(most), more]).over, true);
  assert.deepEqual(attach.room([more]), { files: 1, bytes: 1, wire: 6, limit: 26_214_400, over: false });

  // Larger than can be read at all.
  const video = adopted(file('video.mp4', 3 * 1024 ** 3));
  assert.throws(() => attach.resolve([video]), /^Error: Attachments come to 3072\.0 MB/);
  // A draft keeps each file that fits beside those before it, what was pasted in any case, and the names of the others.
  const sizes = { 'contract.pdf': 20, 'a.mov': 10e6, 'b.mov': 10e6, 'c.pdf': 30 };
  const files = Object.entries(sizes).map(([name, size]) => adopted(file(name, size)));
  const kept = attach.snapshots([video, ...files, more]).map(({ filename, bytes }) => [filename, bytes?.length]);
  const missed = { 'video.mp4': undefined, 'b.mov': undefined };
  assert.deepEqual(Object.fromEntries(kept), { ...sizes, ...missed, more: 1 });
});

test('the file on disk is what goes, the copy is what the draft keeps', (t) => {
  const path = folderFor(t)('report.txt');
  const id = adopted(path);
  assert.equal(String(attach.snapshots([id])[0]?.bytes), 'old');
  writeFileSync(path, 'newer');
  assert.equal(String(attach.snapshots([id])[0]?.bytes), 'old');
  assert.deepEqual(attach.resolve([id]), [{ filename: 'report.txt', content: Buffer.from('newer') }]);

  rmSync(path);
  assert.throws(() => attach.resolve([id]), /^Error: “report\.txt” could not be read\. It may have been moved/);
  assert.equal(attach.drop(id), true);
  assert.throws(() => attach.resolve([id]), /no longer available/);
  assert.throws(() => attach.resolve(Array(21).fill(id)), /^Error: You can attach up to 20 files at a time\.$/);
});
