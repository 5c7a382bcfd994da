import { setTimeout as sleep } from 'node:timers/promises';
import type { Rectangle } from 'electron';
import { logUnlessGone, type Session } from './connection.ts';
import type { WindowBounds } from './devtools.ts';
import { isHeadless } from './testing.ts';
import type { WindowRecord } from './window.ts';

type WindowState = NonNullable<WindowBounds['windowState']>;

/** A window as it stands on the person's screen. */
export interface OnScreen {
  bounds: Rectangle;
  state: WindowState;
}

/** How long desktops take to bring a window back; numbers given meanwhile are lost. */
const RESTORING_MS = 300;

/** Makes the real window as its record says. */
export class Mirror {
  #shown: OnScreen | undefined;
  /** One change after the other: desktops take their time, and the last one must win. */
  #turn: Promise<void> = Promise.resolve();

  show(session: Session, record: WindowRecord): void {
    if (isHeadless()) showSize(session, record.bounds);
    else this.#inTurn(() => this.#change(session, record));
  }

  /** Also gives the page in the window the focus, which a desktop that shows the window does not. */
  focus(session: Session): void {
    if (!isHeadless()) this.#inTurn(() => session.tell('Page.bringToFront'));
  }

  #inTurn(work: () => Promise<void> | void): void {
    this.#turn = this.#turn.then(work).catch(logUnlessGone);
  }

  async #change(session: Session, record: WindowRecord): Promise<void> {
    const wanted: OnScreen = { bounds: record.bounds, state: stateOf(record) };
    const before = this.#shown;
    this.#shown = wanted;
    // A minimised page believes itself unseen and would draw no frame.
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: !record.visible });
    const { windowId } = await session.send('Browser.getWindowForTarget');
    const set = (bounds: WindowBounds) => session.tell('Browser.setWindowBounds', { windowId, bounds });
    const { x, y, width, height } = record.bounds;
    const numbers = { left: x, top: y, width, height };
    // The engine takes numbers for a window in its normal state only, and never together with a state.
    if (!before) {
      set(numbers);
      if (wanted.state !== 'normal') set({ windowState: wanted.state });
      return;
    }
    if (before.state !== wanted.state) {
      // Every other way from one state to the next leads through the normal one.
      const isDirect = before.state === 'normal' || (before.state === 'maximized' && wanted.state === 'minimized');
      if (!isDirect) {
        set({ windowState: 'normal' });
        await sleep(RESTORING_MS);
      }
      if (wanted.state !== 'normal') set({ windowState: wanted.state });
    }
    if (sameBounds(before.bounds, wanted.bounds)) return;
    if (wanted.state !== 'normal') {
      // Still to be done when the window is back.
      this.#shown = { ...wanted, bounds: before.bounds };
      return;
    }
    set(numbers);
  }

  /** What the person has changed since the last look; undefined when that is nothing. */
  async look(session: Session): Promise<OnScreen | undefined> {
    await this.#turn;
    const { bounds } = await session.send('Browser.getWindowForTarget');
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    const seen: OnScreen = { bounds: { x: left, y: top, width, height }, state: windowState };
    const before = this.#shown;
    this.#shown = seen;
    return before?.state === seen.state && sameBounds(before.bounds, seen.bounds) ? undefined : seen;
  }
}

/**
 * Without a display only the size matters, and the page is told it directly: a window that nobody sees still has an
 * invisible row of tabs that takes room from its page.
 */
function showSize(session: Session, { width, height }: Rectangle): void {
  const size = { width, height, screenWidth: width, screenHeight: height };
  session.tell('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false });
  session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
}

/** There are no hidden windows outside, so a hidden one is minimised. */
function stateOf({ visible, minimized, maximized, fullScreen }: WindowRecord): WindowState {
  if (!visible || minimized) return 'minimized';
  if (fullScreen) return 'fullscreen';
  return maximized ? 'maximized' : 'normal';
}

const sameBounds = (one: Rectangle, other: Rectangle): boolean =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
