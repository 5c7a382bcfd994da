import { $ } from '../../kit/elements.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { counted } from '../../kit/words.ts';
import { deletesForGood, inBin } from '../on-screen.ts';
import { pickKeyOf } from '../row-keys.ts';
import { items, picked } from '../state.ts';

/** Armed for exactly these conversations, and for where they would go. */
export const bulkDeleteArmed = new SecondPress(() => paintBulk());

export const whatWouldBeDeleted = (): string => JSON.stringify([...deletedForGood(), '', ...picked]);

/** The picked conversations for which Delete is final. */
export function deletedForGood(): Set<string> {
  return inBin()
    ? new Set(picked)
    : new Set(
        items
          .filter(deletesForGood)
          .map(pickKeyOf)
          .filter((key) => picked.has(key)),
      );
}

/** The rows stay under the pointer, which is on its way to the next one, unless the bar would cover the one picked. */
function showBulk(shown: boolean): void {
  const list = $('list');
  const before = list.getBoundingClientRect().top;
  $('bulk').hidden = !shown;
  // In a low window the notices scroll.
  if (shown) $('bulk').scrollIntoView({ block: 'nearest' });
  const { top } = list.getBoundingClientRect();
  const row = list.querySelector('.picked')?.getBoundingClientRect();
  if (!row || row.top >= 2 * top - before) list.scrollTop += top - before;
}

/** Shows the bar while anything is picked. */
export function paintBulk(): void {
  $('bulk-n').textContent = counted(picked.size, 'conversation');
  if ($('bulk').hidden !== (picked.size === 0)) showBulk(picked.size > 0);
  const button = $('bulk').querySelector('[data-bulk="delete"]');
  const { armedFor } = bulkDeleteArmed;
  if (armedFor !== null && armedFor !== whatWouldBeDeleted()) {
    bulkDeleteArmed.disarm();
    return;
  }
  button?.classList.toggle('armed', armedFor !== null);
  const final = deletedForGood().size;
  const forGood = final === 0 ? '' : final === picked.size ? ' for good' : `, ${final} of them for good`;
  if (button) button.textContent = armedFor === null ? 'Delete' : `Delete ${picked.size}${forGood} — press again`;
}
