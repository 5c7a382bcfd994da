import { type BrowserWindow, type Rectangle, screen } from '../../shell/index.ts';

const MARGIN = 400;
const UNKNOWN_SCREEN: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 };

const overlap = (a: Rectangle, b: Rectangle): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

/**
 * A corner for a window of this size that lies on no display. Beside the primary one where there is room, so that the
 * window gets that display's scaling.
 */
export function placeBehind(
  { width, height }: { width: number; height: number },
  displays: readonly Rectangle[],
  primary: Rectangle = UNKNOWN_SCREEN,
): { x: number; y: number } {
  const corners = [
    { x: primary.x + primary.width + MARGIN, y: primary.y },
    { x: primary.x - width - MARGIN, y: primary.y },
    { x: primary.x, y: primary.y + primary.height + MARGIN },
    { x: primary.x, y: primary.y - height - MARGIN },
  ];
  const clear = corners.find(({ x, y }) => {
    const room = { x: x - MARGIN, y: y - MARGIN, width: width + 2 * MARGIN, height: height + 2 * MARGIN };
    return !displays.some((display) => overlap(room, display));
  });
  const leftmost = Math.min(primary.x, ...displays.map((display) => display.x));
  return clear ?? { x: leftmost - width - 10 * MARGIN, y: primary.y };
}

/** Shows a window where nobody sees it, without taking the focus, its page behaving as though it had it. */
export function behindTheScreen(
  window: BrowserWindow & { behindMaximised?: boolean },
  { maximised = false }: { maximised?: boolean } = {},
): void {
  const { displays, primary } = attachedDisplays();
  if (maximised && primary) {
    // A window cannot be maximised onto no display, so it is given that size.
    window.setSize(primary.workArea.width, primary.workArea.height);
    window.behindMaximised = true;
  }
  const [width = 0, height = 0] = window.getSize();
  const { x, y } = placeBehind({ width, height }, displays, primary?.bounds);
  window.setSkipTaskbar(true);
  window.setPosition(x, y);
  window.showInactive();
  emulateFocus(window);
}

function attachedDisplays() {
  try {
    return { displays: screen.getAllDisplays().map((display) => display.bounds), primary: screen.getPrimaryDisplay() };
  } catch {
    return { displays: [], primary: null };
  }
}

function emulateFocus({ webContents }: BrowserWindow): void {
  const page = webContents.debugger;
  try {
    if (page.isAttached()) return;
    page.attach('1.3');
    page.sendCommand('Emulation.setFocusEmulationEnabled', { enabled: true }).catch(() => {});
  } catch {
    // The page then simply behaves as unfocused.
  }
}
