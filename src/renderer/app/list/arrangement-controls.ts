import { $ } from '../../kit/elements.ts';
import { readPref, savePref } from '../../kit/preferences.ts';
import { arrangement, FILTERS, paintTools, SORTS } from './arrangement.ts';
import { clearPicked } from './picks.ts';
import { refreshList } from './refresh.ts';

/** Before the first list is drawn. Names that no longer exist would narrow the list with no chip to undo it. */
export async function restoreArrangement(): Promise<void> {
  const [sort = '', filters = ''] = await Promise.all([readPref('list-sort'), readPref('list-filters')]);
  if (Object.hasOwn(SORTS, sort)) arrangement.sort = sort;
  for (const name of filters.split(',')) if (Object.hasOwn(FILTERS, name)) arrangement.filters.add(name);
  paintTools();
}

/** Nothing stays picked that the new arrangement may hide. */
function rearranged(): void {
  clearPicked();
  refreshList().catch(() => {});
}

$('sort').addEventListener('change', () => {
  arrangement.sort = $('sort', HTMLSelectElement).value;
  savePref('list-sort', arrangement.sort);
  rearranged();
});

for (const chip of document.querySelectorAll<HTMLElement>('.chip[data-filter]')) {
  const name = chip.dataset.filter ?? '';
  chip.addEventListener('click', () => {
    if (!arrangement.filters.delete(name)) arrangement.filters.add(name);
    paintTools();
    savePref('list-filters', [...arrangement.filters].join(','));
    rearranged();
  });
}
