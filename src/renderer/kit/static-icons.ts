import { icon } from './elements.ts';

/** The markup names its icons and never draws them. */
export function paintStaticIcons(): void {
  for (const element of document.querySelectorAll<HTMLElement>('[data-icon]')) {
    if (element.dataset.icon) element.prepend(icon(element.dataset.icon));
  }
}
