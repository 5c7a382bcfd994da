import type { World } from './world.ts';

/** Whatever would take the person from the page to another one is reported to the program instead, and refused here. */
export function watchLeaving(world: World): void {
  const address = (text: unknown): string => {
    try {
      return new URL(String(text ?? ''), document.baseURI).href;
    } catch {
      return String(text);
    }
  };

  const linkAt = (event: Event): HTMLAnchorElement | HTMLAreaElement | undefined => {
    for (const place of event.composedPath()) {
      const link = place instanceof HTMLAnchorElement || place instanceof HTMLAreaElement;
      if (link && place.href) return place;
    }
    return undefined;
  };

  const follow = (event: MouseEvent): void => {
    const link = linkAt(event);
    if (event.defaultPrevented || !link || event.button === 2) return;
    const [target, here] = [link.href.split('#')[0], location.href.split('#')[0]];
    const inNewWindow = event.button === 1 || event.ctrlKey || event.shiftKey || !['', '_self'].includes(link.target);
    if (target === here && !inNewWindow) return;
    event.preventDefault();
    world.post(inNewWindow ? 'open-window' : 'navigate', link.href);
  };
  world.hearLast('click', follow);
  world.hearLast('auxclick', follow);

  // A file or link that the page has no use for would be opened in its place.
  const refuseDrop = (event: DragEvent) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  world.hearLast('dragover', refuseDrop);
  world.hearLast('drop', refuseDrop);

  const open = (target: unknown) => {
    world.post('open-window', address(target));
    return null;
  };
  world.link.expose('open', open, false);
  world.link.expose('close', () => world.post('close'), false);
}
