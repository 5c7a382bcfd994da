import { $, dress } from '../../kit/elements.ts';
import { said, unsaid } from '../../kit/notices.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { deletesForGood } from '../on-screen.ts';
import { rowKeyOf } from '../row-keys.ts';
import { items, type Row } from '../state.ts';
import { mailRows } from './row-marks.ts';

/** One arm for the whole page, whichever button or key set it. */
export const deleteArmed = new SecondPress(() => {
  paintDeleteArm();
  if (deleteArmed.armedFor !== null) return;
  unsaid(asked);
  asked = '';
});

/** What the status line asks for while it is armed. */
let asked = '';

export function askAgain(words: string): void {
  asked = words;
  said(words);
}

/** The next press would mean another conversation. */
$('list').addEventListener('focusin', ({ target }) => {
  const row = target instanceof Element ? target.closest<HTMLElement>('.msg[data-index]') : null;
  if (row && deleteArmed.armedFor !== armFor(items[Number(row.dataset.index)])) disarmDelete();
});

/** Armed for one conversation, and for where it would go: that changes with the folder and the search. */
export const armFor = (row: Row | undefined): string => `${deletesForGood(row)} ${rowKeyOf(row)}`;

export const disarmDelete = (): void => deleteArmed.disarm();

/** Marks the row whose Delete waits for its second press. */
export function paintDeleteArm(): void {
  for (const element of mailRows()) {
    const button = element.querySelector<HTMLElement>('[data-act="delete"]');
    const row = items[Number(element.dataset.index)];
    const armed = deleteArmed.armedFor === armFor(row);
    button?.classList.toggle('armed', armed);
    const again = `Press again to ${deletesForGood(row) ? 'delete for good' : 'move to Trash'}`;
    if (button) dress(button, { title: armed ? again : 'Delete' });
  }
}
