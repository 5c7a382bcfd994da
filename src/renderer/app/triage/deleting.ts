import type { Conversation } from '../../kit/neighbours.ts';
import { said } from '../../kit/notices.ts';
import { armFor, askAgain, deleteArmed } from '../list/delete-arm.ts';
import { deletesForGood } from '../on-screen.ts';
import type { Row } from '../state.ts';
import { fileAway, sayMoved } from './triage.ts';

/** The first press arms, the second deletes. */
export function armDelete(row: Row, button?: HTMLElement): void {
  if (deleteArmed.press(armFor(row))) return void deleteConversation(row);
  const press = button ? 'Press' : 'Press Delete';
  askAgain(`${press} again to ${deletesForGood(row) ? 'delete it for good' : 'move it to Trash'}.`);
}

/** To Trash; from Trash and Junk for good. */
export async function deleteConversation(row: Conversation): Promise<void> {
  if (deletesForGood(row)) return deleteForGood(row);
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
