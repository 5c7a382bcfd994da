import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserWindow, Rectangle } from '../../shell/index.ts';
import { fitted } from './work-area.ts';

export const FILE = 'window.json';
export const MIN_WIDTH = 760;
export const MIN_HEIGHT = 520;

/** About a title bar: enough of the window to grab it. */
const OVERLAP = { across: 120, down: 60 };
/** A drag raises events all the time, and each record writes a file. */
const QUIET_MS = 400;

interface Place {
  x: number;
  y: number;
}
interface Size {
  width: number;
  height: number;
}
export type WindowGeometry = Size & Place & { maximized: boolean };
export type SavedGeometry = Size & Partial<Place> & { maximized: boolean };

/** Nobody has chosen yet: mail is read all day, so it takes the whole screen. */
export const DEFAULTS: Readonly<SavedGeometry> = { width: 1280, height: 860, maximized: true };

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const whole = (value: unknown): number | undefined => (isNumber(value) ? Math.round(value) : undefined);

/** What was saved, in whole and sane numbers. A file that is missing or broken counts as none. */
export function load(folder: string): SavedGeometry {
  let saved: unknown;
  try {
    saved = JSON.parse(readFileSync(join(folder, FILE), 'utf8'));
  } catch {
    return { ...DEFAULTS };
  }
  if (typeof saved !== 'object' || saved === null || Array.isArray(saved)) return { ...DEFAULTS };
  const fields: Partial<Record<keyof WindowGeometry, unknown>> = saved;
  return {
    x: whole(fields.x),
    y: whole(fields.y),
    width: Math.max(MIN_WIDTH, whole(fields.width) ?? DEFAULTS.width),
    height: Math.max(MIN_HEIGHT, whole(fields.height) ?? DEFAULTS.height),
    maximized: fields.maximized === true,
  };
}

/** Losing a window's place is better than an error while somebody moves it, so a failure is only answered. */
export function save(folder: string, { x, y, width, height, maximized }: WindowGeometry): boolean {
  try {
    writeFileSync(join(folder, FILE), JSON.stringify({ x, y, width, height, maximized }));
    return true;
  } catch {
    return false;
  }
}

/** Whether enough of the rectangle lies on a screen that is there today. */
export function usable(rectangle: Partial<Rectangle> | null, workAreas: readonly Rectangle[]): boolean {
  const { x, y, width, height } = rectangle ?? {};
  if (!isNumber(x) || !isNumber(y) || !isNumber(width) || !isNumber(height)) return false;
  if (width < MIN_WIDTH || height < MIN_HEIGHT) return false;
  return workAreas.some((area) => {
    const across = Math.min(x + width, area.x + area.width) - Math.max(x, area.x);
    const down = Math.min(y + height, area.y + area.height) - Math.max(y, area.y);
    return across >= OVERLAP.across && down >= OVERLAP.down;
  });
}

/** What to open with. Without a place the window is centred. */
export function opening(saved: SavedGeometry | null, workAreas: readonly Rectangle[]): SavedGeometry {
  const state = saved ?? DEFAULTS;
  const width = Math.max(MIN_WIDTH, state.width || DEFAULTS.width);
  const height = Math.max(MIN_HEIGHT, state.height || DEFAULTS.height);
  const size = { width, height, maximized: state.maximized };
  const { x, y } = state;
  if (usable({ x, y, width, height }, workAreas) && hasRoom(size, workAreas)) return { x, y, ...size };
  const { width: across, height: down } = fitted(size, workAreas);
  return { ...size, width: Math.max(MIN_WIDTH, across), height: Math.max(MIN_HEIGHT, down) };
}

/** A window may span several screens, but a smaller screen than it was left on would hide its edges. */
function hasRoom({ width, height }: Size, areas: readonly Rectangle[]): boolean {
  const right = Math.max(...areas.map((area) => area.x + area.width));
  const bottom = Math.max(...areas.map((area) => area.y + area.height));
  const left = Math.min(...areas.map(({ x }) => x));
  const top = Math.min(...areas.map(({ y }) => y));
  return width <= right - left && height <= bottom - top;
}

/** Remembers the window's place from now on. Answers the function that records it at once. */
export function track(window: BrowserWindow, folder: string, quietMs = QUIET_MS): () => void {
  let timer: NodeJS.Timeout | undefined;
  /** Seen and not written yet. */
  let pending: WindowGeometry | null = null;
  const look = (): void => {
    if (window.isDestroyed()) return;
    // The bounds of a maximised window are the screen's: restored from them it could never be made smaller again.
    pending = { ...window.getNormalBounds(), maximized: window.isMaximized() };
  };
  const write = (): void => {
    clearTimeout(timer);
    if (pending) save(folder, pending);
    pending = null;
  };
  const record = (): void => {
    look();
    write();
  };
  const recordSoon = (): void => {
    clearTimeout(timer);
    look();
    timer = setTimeout(write, quietMs);
  };
  window.on('resize', recordSoon);
  window.on('move', recordSoon);
  window.on('maximize', recordSoon);
  window.on('unmaximize', recordSoon);
  window.on('close', record);
  // Where the person has moved it may be found out only while it closes.
  window.on('closed', write);
  return record;
}
