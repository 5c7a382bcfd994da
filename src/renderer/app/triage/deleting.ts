import { inBin } from '../list/arrangement.ts';
import { mailRows } from '../list/rows.ts';
import { said } from '../notices.ts';
import { type Conversation, rowKeyOf } from '../row-keys.ts';
import { items, type Row } from '../state.ts';
import { conversationKey } from './leaving.ts';
import { SecondPress } from './second-press.ts';
import { fileAway, sayMoved } from './triage.ts';

/** One arm for the whole page, whichever button or key set it. */
const deleteArmed = new SecondPress(() => paintDeleteArm());

/** Armed for one conversation, and for where it would go: that changes with the folder and the search. */
const armFor = (key: string | null): string => `${inBin()} ${key}`;

export const disarmDelete = (): void => deleteArmed.disarm();

/** Marks the row whose Delete waits for its second press. */
export function paintDeleteArm(): void {
  for (const element of mailRows()) {
    const button = element.querySelector<HTMLElement>('[data-act="delete"]');
    const armed = deleteArmed.armedFor === armFor(rowKeyOf(items[Number(element.dataset.index)]));
    button?.classList.toggle('armed', armed);
    if (button) button.title = armed ? `Press again to ${inBin() ? 'delete for good' : 'move to Trash'}` : 'Delete';
  }
}

/** The first press arms, the second deletes. */
export function armDelete(row: Row, button?: HTMLElement): void {
  if (deleteArmed.press(armFor(conversationKey(row)))) return void deleteConversation(row);
  const press = button ? 'Press' : 'Press Delete';
  said(`${press} again to ${inBin() ? 'delete it for good' : 'move it to Trash'}.`);
}

/** To Trash; from Trash and Junk for good. */
export async function deleteConversation(row: Conversation): Promise<void> {
  if (inBin()) return deleteForGood(row);
  await fileAway(row, {
    ask: vtr.deleteThread,
    failed: 'Could not move that message.',
    tell: ({ moved, trash }) => sayMoved(moved, `Moved to ${trash}.`),
  });
}

export const deleteForGood = (row: Conversation): Promise<void> =>
  fileAway(row, {
    ask: vtr.deleteForever,
    failed: 'Could not delete that for good.',
    tell: ({ deleted }) =>
      said(
        deleted === 0 ? 'Nothing was deleted.' : deleted === 1 ? 'Deleted for good.' : `${deleted} deleted for good.`,
      ),
  });
