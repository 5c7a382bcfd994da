import { $ } from '../../kit/elements.ts';
import { folder, localView, state } from '../state.ts';
import { paintBinLine } from './bin-line.ts';

const railEntries = (selector: string): HTMLElement[] => [
  ...$('folder-list').querySelectorAll<HTMLElement>(`.rail-item${selector}`),
];

/** Makes the entries of the rail agree with `state`, `folder` and `localView`. */
export function paintRail(): void {
  for (const entry of railEntries('[data-state]')) {
    const on = localView === null && entry.dataset.state === state;
    entry.classList.toggle('on', on);
    entry.ariaSelected = String(on);
  }
  for (const entry of railEntries('[data-local]')) entry.classList.toggle('on', entry.dataset.local === localView);
  for (const entry of railEntries('[data-folder]')) {
    entry.classList.toggle('on', localView === null && entry.dataset.folder === folder);
  }
  // The narrow rail shows no words.
  for (const entry of railEntries(':not([data-folder])')) {
    entry.title = entry.querySelector('.rail-label')?.textContent?.trim() ?? '';
  }
  paintBinLine();
}
