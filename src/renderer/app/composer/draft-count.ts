import { $, dress } from '../../kit/elements.ts';
import { askMailboxes } from '../list/every-mailbox.ts';
import { refreshList } from '../list/refresh.ts';
import { accountId, localView } from '../state.ts';

/** The number beside Drafts. When it cannot be read the old one stays: better than a false none. */
export async function refreshDraftCount(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  try {
    const counts = await askMailboxes(vtr.draftCounts);
    const open = counts.reduce((sum, { got }) => sum + got.open, 0);
    if (accountId === mailbox) dress($('n-drafts'), { textContent: open ? String(open) : '' });
  } catch {}
}

/** So that the number and the list never disagree. */
export async function afterDraftChange(): Promise<void> {
  await refreshDraftCount();
  if (localView === 'drafts') await refreshList().catch(() => {});
}
