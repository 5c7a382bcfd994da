import { Buffer } from 'node:buffer';
import { crc32, deflateSync } from 'node:zlib';

/** Red, green, blue from 0 to 255, opacity from 0 to 1. */
export type Colour = readonly [red: number, green: number, blue: number, opacity: number];

/** Points looked at along each side of a pixel: 64 for each, which leaves no steps to see in a curve. */
const SAMPLES = 8;

/** Draws a square picture from a function that knows the colour of every point, each pixel as wide as 1. */
export function paintPng(size: number, colourAt: (x: number, y: number) => Colour): Buffer {
  const pixels = Buffer.alloc(size * size * 4);
  for (let y = 0; y < size; y += 1) {
    for (let x = 0; x < size; x += 1) pixels.set(averageColour(x, y, colourAt), (y * size + x) * 4);
  }
  return encodePng(size, pixels);
}

function averageColour(x: number, y: number, colourAt: (x: number, y: number) => Colour): number[] {
  let [red, green, blue, opacity] = [0, 0, 0, 0];
  for (let row = 0; row < SAMPLES; row += 1) {
    for (let column = 0; column < SAMPLES; column += 1) {
      const [r, g, b, a] = colourAt(x + (column + 0.5) / SAMPLES, y + (row + 0.5) / SAMPLES);
      red += r * a;
      green += g * a;
      blue += b * a;
      opacity += a;
    }
  }
  if (opacity === 0) return [0, 0, 0, 0];
  return [red / opacity, green / opacity, blue / opacity, (opacity / SAMPLES ** 2) * 255].map(Math.round);
}

function encodePng(size: number, pixels: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  header.set([8, 6], 8); // eight bits for each of red, green, blue and opacity
  const rows: Buffer[] = [];
  for (let y = 0; y < size; y += 1) {
    rows.push(Buffer.of(0), pixels.subarray(y * size * 4, (y + 1) * size * 4)); // 0: the row is not filtered
  }
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows), { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  const check = Buffer.alloc(4);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, check]);
}
