import type { World } from './world.ts';

/** Keeps the program's record of the window true: its title, what the person does to it, and the wish to close it. */
export function watchFrame(world: World): void {
  for (const name of ['resize', 'focus', 'blur'] as const) {
    window.addEventListener(
      name,
      (event) => event.target === window && world.post('frame-changed', document.hasFocus()),
    );
  }
  document.addEventListener('visibilitychange', () => world.post('frame-changed', document.hasFocus()));

  // Refused at first, so that the program is asked: it closes the window itself.
  window.addEventListener('beforeunload', (event) => event.preventDefault());

  let told = document.title;
  const tellTitle = () => {
    if (document.title === told) return;
    told = document.title;
    world.post('title', told);
  };
  world.calls.setTitle = (title: string) => {
    told = title;
    // The engine passes on changes only, and the viewer of PDF files changes the window's title behind the page's back.
    document.title = '';
    document.title = title;
  };
  document.addEventListener('DOMContentLoaded', () => {
    tellTitle();
    new MutationObserver(tellTitle).observe(document.head, { subtree: true, childList: true, characterData: true });
  });
}
