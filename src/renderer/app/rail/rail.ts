import { $ } from '../elements.ts';
import { COURTS, type Court, folder, localView, state } from '../state.ts';
import { paintBinLine } from '../triage/bin.ts';
import { showList } from '../views.ts';

export { folderLabel } from './folder-names.ts';
export { refreshFolders } from './folders.ts';

const isCourt = (name: string | undefined): name is Court => COURTS.some((court) => court === name);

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

for (const entry of railEntries('[data-state], .rail-item[data-local]')) {
  entry.addEventListener('click', () => {
    const { state: court, local } = entry.dataset;
    const view = isCourt(court)
      ? { state: court }
      : ({ folder: null, localView: local === 'drafts' ? local : 'done' } as const);
    void showList(view).catch(() => {});
  });
}
