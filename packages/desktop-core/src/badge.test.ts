import assert from 'node:assert/strict';
import { test } from 'node:test';
import { crc32, inflateSync } from 'node:zlib';
import { badgeLabel, badgePng } from './badge.ts';

/** Reads the picture back: its size and the four values of each pixel. */
function decode(png: Buffer): { size: number; pixels: Buffer } {
  assert.equal(png.toString('latin1', 0, 8), '\x89PNG\r\n\x1a\n');
  let data: Buffer = Buffer.alloc(0);
  for (let at = 8; at < png.length; ) {
    const length = png.readUInt32BE(at);
    const body = png.subarray(at + 4, at + 8 + length);
    assert.equal(png.readUInt32BE(at + 8 + length), crc32(body));
    if (body.toString('latin1', 0, 4) === 'IDAT') data = body.subarray(4);
    at += 12 + length;
  }
  const size = png.readUInt32BE(16);
  const rows = inflateSync(data);
  assert.equal(rows.length, size * (1 + size * 4));
  const pixels = Array.from({ length: size }, (_, y) =>
    rows.subarray(y * (1 + size * 4) + 1, (y + 1) * (1 + size * 4)),
  );
  return { size, pixels: Buffer.concat(pixels) };
}

test('the badge is a picture with clear corners, another one for each count up to 99', () => {
  assert.equal(badgePng(0), null);
  const pictures = new Set<string>();
  for (let count = 1; count <= 101; count += 1) {
    const png = badgePng(count);
    assert.ok(png);
    const { size, pixels } = decode(png);
    assert.equal(size, 16);
    assert.deepEqual([pixels[3], pixels[(8 * 16 + 1) * 4 + 3]], [0, 255]);
    pictures.add(pixels.toString('hex'));
  }
  assert.equal(pictures.size, 100);
});

test('the badge is put in words', () => {
  assert.deepEqual([0, 1, 120].map(badgeLabel), [
    '',
    '1 conversation needs your reply',
    '120 conversations need your reply',
  ]);
});
