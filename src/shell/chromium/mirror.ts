import type { Rectangle } from 'electron';
import type { WindowBounds } from './devtools.ts';
import type { Session, WindowRecord } from './seams.ts';
import { isHeadless } from './testing.ts';

type Place = Pick<WindowRecord, 'bounds' | 'visible' | 'minimized' | 'maximized' | 'fullScreen'>;

/** A window as it stands on the person's screen. */
export interface OnScreen {
  bounds: Rectangle;
  state: NonNullable<WindowBounds['windowState']>;
}

/**
 * Makes the real window as the record says. Without a display only the size matters, and the page is told it directly:
 * a window that nobody sees still has an invisible row of tabs that takes room from its page.
 */
export async function showRecord(session: Session, record: Place): Promise<void> {
  const { x, y, width, height } = record.bounds;
  if (isHeadless()) {
    const screen = { screenWidth: width, screenHeight: height };
    session.tell('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
      ...screen,
    });
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
    return;
  }
  const windowState = stateOf(record);
  // A minimised page believes itself unseen and would draw no frame.
  session.tell('Emulation.setFocusEmulationEnabled', { enabled: !record.visible });
  const { windowId } = await session.send('Browser.getWindowForTarget');
  // The engine refuses numbers and a state in one command, and numbers for a window that is not in its normal state.
  if (windowState === 'normal') {
    session.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    session.tell('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } });
  } else {
    session.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }
}

export async function readScreen(session: Session): Promise<OnScreen> {
  const { bounds } = await session.send('Browser.getWindowForTarget');
  const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
  return { bounds: { x: left, y: top, width, height }, state: windowState };
}

/** There are no hidden windows outside, so a hidden one is minimised. */
function stateOf({ visible, minimized, maximized, fullScreen }: Place): OnScreen['state'] {
  if (!visible || minimized) return 'minimized';
  if (fullScreen) return 'fullscreen';
  return maximized ? 'maximized' : 'normal';
}
