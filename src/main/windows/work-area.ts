import { type Rectangle, screen } from '../../shell/index.ts';

/** What the desktop draws round a window, title bar included. Electron counts it in, so there a little room is left. */
const FRAME = { width: 16, height: 48 };

/** The room that the desktop leaves to windows, the primary display's first. None when it cannot be asked. */
export function workAreas(): Rectangle[] {
  try {
    const primary = screen.getPrimaryDisplay().workArea;
    const others = screen.getAllDisplays().filter(({ workArea }) => !sameCorner(workArea, primary));
    return [primary, ...others.map(({ workArea }) => workArea)];
  } catch {
    return [];
  }
}

const sameCorner = (one: Rectangle, other: Rectangle): boolean => one.x === other.x && one.y === other.y;

/** A size with which the whole window is on the screen, and with it the buttons at its edges. */
export function fitted<Size extends { width: number; height: number }>(
  size: Size,
  [area]: readonly Rectangle[] = workAreas(),
): Size {
  if (!area) return size;
  return {
    ...size,
    width: Math.min(size.width, area.width - FRAME.width),
    height: Math.min(size.height, area.height - FRAME.height),
  };
}
