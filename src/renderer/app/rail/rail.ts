import { $ } from '../../kit/elements.ts';
import { folder, localView, state } from '../state.ts';
import { paintBinLine } from './bin-line.ts';

const railEntries = (selector: string): HTMLElement[] => [
  ...$('folder-list').querySelectorAll<HTMLElement>(`.rail-item${selector}`),
];

/** What the list shows now. The courts are tabs, and are selected. */
export function markEntry(entry: HTMLElement, on: boolean): void {
  entry.classList.toggle('on', on);
  entry.ariaCurrent = on ? 'true' : null;
}

/** Makes the entries of the rail agree with `state`, `folder` and `localView`. */
export function paintRail(): void {
  for (const entry of railEntries('[data-state]')) {
    const on = localView === null && entry.dataset.state === state;
    entry.classList.toggle('on', on);
    entry.ariaSelected = String(on);
  }
  for (const entry of railEntries('[data-local]')) markEntry(entry, entry.dataset.local === localView);
  for (const entry of railEntries('[data-folder]')) {
    markEntry(entry, localView === null && entry.dataset.folder === folder);
  }
  // The narrow rail shows no words.
  for (const entry of railEntries(':not([data-folder])')) {
    entry.title = entry.querySelector('.rail-label')?.textContent?.trim() ?? '';
  }
  paintBinLine();
}
