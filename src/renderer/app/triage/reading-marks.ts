import { call } from '../../kit/call.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { clearReader } from '../open-conversation.ts';
import { refreshFolders } from '../rail/folders.ts';
import { acctOf, rowKeyOf } from '../row-keys.ts';
import { openId, type Row } from '../state.ts';

const redraw = (): Promise<unknown> => Promise.all([refreshList(), refreshFolders()]).catch(() => {});

/** Marks a whole conversation read or unread. */
export async function markThread(row: Row, read: boolean): Promise<void> {
  const ask = read ? vtr.markThreadRead : vtr.markUnread;
  try {
    await call(ask(acctOf(row), row.threadId));
    if (read) said('Marked as read.');
    // Left open, it would be marked read again.
    else if (rowKeyOf(row) === openId) clearReader();
  } catch (failure) {
    wentWrong(read ? 'Could not mark that as read.' : 'Could not mark that as unread.', failure);
  }
  await redraw();
}
