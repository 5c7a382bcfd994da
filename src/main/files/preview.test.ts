import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inline, MAX_INLINE_BYTES } from './preview.ts';

const shown = (filename: string, contentType = '', bytes: Uint8Array = Buffer.from('words')) =>
  inline({ filename, contentType, bytes });

test('a file is shown only when its name and its declared type both allow it', () => {
  const cases: [filename: string, contentType: string, kind: string][] = [
    ['photo.jpg', 'IMAGE/JPEG; name=x', 'image'],
    ['photo.png', 'application/octet-stream', 'none'],
    ['invoice.exe', 'image/png', 'none'],
    ['drawing.svg', 'image/png', 'none'],
    ['drawing.png', 'image/svg+xml', 'none'],
    ['notes.txt', 'image/svg+xml', 'none'],
    ['scan.PDF', '', 'pdf'],
    ['scan.pdf', 'text/plain', 'none'],
    ['page.html', 'text/plain', 'none'],
    ['list.csv', 'application/octet-stream', 'text'],
    ['.txt', 'text/plain', 'none'],
  ];
  for (const [filename, contentType, kind] of cases) {
    assert.equal(shown(filename, contentType).kind, kind, `${filename} as ${contentType}`);
  }
});

test('pictures and text travel as data, cut where they are too long for a page', () => {
  assert.deepEqual(shown('a.png', 'image/tiff'), { kind: 'image', size: 5, dataUrl: 'data:image/png;base64,d29yZHM=' });
  const long = shown('a.csv', '', Buffer.alloc(300_000, 'ä'));
  assert.ok(long.kind === 'text');
  assert.deepEqual([long.text.length, long.truncated], [150_000, false]);
  assert.partialDeepStrictEqual(shown('a.csv', '', Buffer.alloc(200_001, 'a')), { truncated: true });
  assert.partialDeepStrictEqual(shown('a.txt', '', Buffer.alloc(0)), { kind: 'text', text: '' });
  assert.partialDeepStrictEqual(shown('a.txt', '', Buffer.from('a\0b')), {
    reason: 'This does not look like text after all.',
  });
  assert.equal(shown('a.pdf', '', Buffer.alloc(MAX_INLINE_BYTES)).kind, 'pdf');
  assert.match(
    JSON.stringify(shown('a.pdf', '', Buffer.alloc(MAX_INLINE_BYTES + 1))),
    /This is 25 MB, which is too big/,
  );
});
