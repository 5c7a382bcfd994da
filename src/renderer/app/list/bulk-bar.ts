import { $ } from '../../kit/elements.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { counted } from '../../kit/words.ts';
import { deletesForGood, inBin } from '../on-screen.ts';
import { pickKeyOf } from '../row-keys.ts';
import { items, picked } from '../state.ts';

/** A deed being done to many conversations, one after the other. */
export interface Run {
  /** How many are still to come; 0 ends it. */
  left: number;
}

export const runs = new Set<Run>();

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

/** What these do needs no pick. */
const ALWAYS_OF_USE = ['all', 'clear'];

/** Shows the bar while anything is picked, or is being done to what was. */
export function paintBulk(): void {
  const left = [...runs].reduce((sum, run) => sum + run.left, 0);
  const words = counted(picked.size || left, 'conversation');
  $('bulk-n').textContent =
    left === 0 ? words : picked.size === 0 ? `${words} left` : `${words} · ${left} others still to come`;
  for (const button of $('bulk').querySelectorAll<HTMLButtonElement>('[data-bulk]')) {
    button.disabled = picked.size === 0 && !ALWAYS_OF_USE.includes(button.dataset.bulk ?? '');
  }
  const isShown = picked.size + left > 0;
  if ($('bulk').hidden === isShown) showBulk(isShown);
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
