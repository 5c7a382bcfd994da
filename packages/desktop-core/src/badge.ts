import type { Buffer } from 'node:buffer';
import { type Colour, paintPng } from './png.ts';

/** What the taskbar draws at normal scale. Made smaller from a larger picture, digits would blur. */
const SIZE = 16;
const MOST = 99;

const RED: Colour = [200, 30, 30, 1];
const WHITE: Colour = [255, 255, 255, 1];
const NOTHING: Colour = [0, 0, 0, 0];

/** Each digit in eight rows, five pixels wide. */
const DIGITS = [
  '.###. ##.## ##.## ##.## ##.## ##.## ##.## .###.',
  '..##. .###. ####. ..##. ..##. ..##. ..##. ..##.',
  '.###. ##.## ...## ...## ..##. .##.. ##... #####',
  '.###. ##.## ...## ..##. ...## ...## ##.## .###.',
  '##.## ##.## ##.## ##.## ##### ...## ...## ...##',
  '##### ##... ##... ####. ...## ...## ##.## .###.',
  '.###. ##.## ##... ####. ##.## ##.## ##.## .###.',
  '##### ...## ...## ..##. ..##. .##.. .##.. .##..',
  '.###. ##.## ##.## .###. ##.## ##.## ##.## .###.',
  '.###. ##.## ##.## ##.## .#### ...## ##.## .###.',
].map((rows) => rows.split(' '));

const MORE_THAN_MOST = [
  '.##...##.....',
  '#..#.#..#....',
  '#..#.#..#..#.',
  '#..#.#..#.###',
  '.###..###..#.',
  '...#....#....',
  '#..#.#..#....',
  '.##...##.....',
];

/** The picture over the taskbar icon. Null, which clears it, when nothing waits. */
export function badgePng(count: number): Buffer | null {
  if (!(count > 0)) return null;
  const rows = inkOf(Math.floor(count));
  const left = Math.floor((SIZE - (rows[0]?.length ?? 0)) / 2);
  const top = Math.floor((SIZE - rows.length) / 2);
  return paintPng(SIZE, (x, y) => {
    if (rows[Math.floor(y) - top]?.[Math.floor(x) - left] === '#') return WHITE;
    return Math.hypot(x - SIZE / 2, y - SIZE / 2) <= SIZE / 2 ? RED : NOTHING;
  });
}

function inkOf(count: number): string[] {
  if (count > MOST) return MORE_THAN_MOST;
  const [first = [], second] = [...String(count)].map((digit) => DIGITS[Number(digit)]);
  if (second) return first.map((row, index) => `${row}..${second[index]}`);
  // Alone, a digit has room to be larger: its middle column and two of its rows are drawn twice.
  const wide = first.map((row) => row.slice(0, 3) + row.slice(2));
  return [...wide.slice(0, 3), ...wide.slice(2, 6), ...wide.slice(5)];
}

export function badgeLabel(count: number): string {
  if (!(count > 0)) return '';
  return count === 1 ? '1 conversation needs your reply' : `${count} conversations need your reply`;
}
