// Draws the program's mark, a letter whose flap hangs like a calm bay, into src/assets. Run by `npm run icons`.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Colour, paintPng } from '../packages/desktop-core/src/png.ts';

const FOLDER = join(import.meta.dirname, '..', 'src', 'assets');

/** The sizes Windows asks for, from the title bar to the large icons of a folder. */
const ICO_SIZES = [16, 20, 24, 32, 40, 48, 64, 256];

const EMERALD_LIGHT: Colour = [18, 184, 132, 1];
const EMERALD_DEEP: Colour = [4, 112, 82, 1];
const PAPER: Colour = [255, 255, 255, 1];
const PAPER_SHADE: Colour = [214, 244, 231, 1];
const NOTHING: Colour = [0, 0, 0, 0];

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
  radius: number;
}

interface Mark {
  tile: Box;
  letter: Box;
  /** Width of the line along the flap. */
  line: number;
}

/** In a small picture the letter is larger and its line bolder, and its edges always fall between two pixels. */
function markFor(size: number): Mark {
  const small = size <= 24;
  const share = (sixteenths: number) => Math.ceil((size * sixteenths) / 16 - 0.5);
  const [left, top] = small ? [share(2), share(3)] : [share(2.75), share(3.75)];
  const line = size * (small ? 0.085 : size <= 48 ? 0.065 : 0.05);
  return {
    tile: { left: 0, top: 0, right: size, bottom: size, radius: size * 0.225 },
    letter: { left, top, right: size - left, bottom: size - top, radius: size * 0.07 },
    line,
  };
}

function drawMark(size: number): Buffer {
  const mark = markFor(size);
  return paintPng(size, (x, y) => colourAt(mark, x, y));
}

function colourAt({ tile, letter, line }: Mark, x: number, y: number): Colour {
  if (!inside(tile, x, y)) return NOTHING;
  const ground = mix(EMERALD_LIGHT, EMERALD_DEEP, y / tile.bottom);
  // Only its lower corners are round: the flap's line takes the upper ones.
  if (y < letter.top || !inside(letter, x, Math.max(y, tile.bottom / 2))) return ground;
  const half = (letter.right - letter.left) / 2;
  const depth = (letter.bottom - letter.top) * 0.58;
  const fromMiddle = (x - letter.left) / half - 1;
  const flap = letter.top + depth * (1 - fromMiddle ** 2);
  const slope = (-2 * depth * fromMiddle) / half;
  const distance = (y - flap) / Math.hypot(1, slope);
  if (Math.abs(distance) < line / 2) return ground;
  return distance < 0 ? PAPER : PAPER_SHADE;
}

function inside({ left, top, right, bottom, radius }: Box, x: number, y: number): boolean {
  if (x < left || x > right || y < top || y > bottom) return false;
  const besides = Math.max(left + radius - x, x - right + radius, 0);
  const beyond = Math.max(top + radius - y, y - bottom + radius, 0);
  return Math.hypot(besides, beyond) <= radius;
}

function mix(from: Colour, to: Colour, share: number): Colour {
  const between = (index: 0 | 1 | 2) => from[index] + (to[index] - from[index]) * share;
  return [between(0), between(1), between(2), 1];
}

/** An icon file is a list of pictures, each here a PNG. */
function icoFile(sizes: number[]): Buffer {
  const pictures = sizes.map(drawMark);
  const list = Buffer.alloc(6 + 16 * sizes.length);
  list.writeUInt16LE(1, 2); // an icon, not a cursor
  list.writeUInt16LE(sizes.length, 4);
  let offset = list.length;
  for (const [index, picture] of pictures.entries()) {
    const entry = 6 + 16 * index;
    const size = sizes[index] ?? 0;
    list.set([size % 256, size % 256], entry); // 0 stands for 256
    list.writeUInt16LE(1, entry + 4);
    list.writeUInt16LE(32, entry + 6);
    list.writeUInt32LE(picture.length, entry + 8);
    list.writeUInt32LE(offset, entry + 12);
    offset += picture.length;
  }
  return Buffer.concat([list, ...pictures]);
}

mkdirSync(FOLDER, { recursive: true });
for (const size of [16, 32, 64, 256]) writeFileSync(join(FOLDER, `app-${size}.png`), drawMark(size));
writeFileSync(join(FOLDER, 'app.ico'), icoFile(ICO_SIZES));
