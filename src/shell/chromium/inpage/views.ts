import type { World } from './world.ts';

/** Shows child views as frames over the page, where the program places them. */
export function showViews(world: World): void {
  const frames = new Map<number, HTMLIFrameElement>();

  /** Each file gets a frame of its own: once a file is shown, requests of its frame no longer pass through the page. */
  const frameOf = (number: number, address: string): HTMLIFrameElement => {
    const known = frames.get(number);
    if (known?.src === address) return known;
    known?.remove();
    const frame = document.createElement('iframe');
    frame.src = address;
    Object.assign(frame.style, { position: 'fixed', border: '0', zIndex: '1' });
    frame.addEventListener('load', () => world.post('view-loaded', frame.src));
    frames.set(number, frame);
    return frame;
  };

  world.calls.placeView = (
    number: number,
    address: string,
    place: { x: number; y: number; width: number; height: number },
  ) => {
    const frame = frameOf(number, address);
    const [left, top, width, height] = [place.x, place.y, place.width, place.height].map((length) => `${length}px`);
    Object.assign(frame.style, { left, top, width, height });
    if (!frame.isConnected) document.documentElement.append(frame);
  };
  world.calls.removeView = (number: number) => {
    frames.get(number)?.remove();
    frames.delete(number);
  };
}
