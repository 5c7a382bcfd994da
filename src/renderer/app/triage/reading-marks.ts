import { call } from '../../kit/call.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { clearReader } from '../open-conversation.ts';
import { refreshFolders } from '../rail/folders.ts';
import { acctOf, rowKeyOf } from '../row-keys.ts';
import { isSoloWindow, openId, type Row } from '../state.ts';

const redraw = (): Promise<unknown> => Promise.all([refreshList(), refreshFolders()]).catch(() => {});

/** Marks a whole conversation read or unread. */
export async function markThread(row: Row, read: boolean): Promise<void> {
  const ask = read ? vtr.markThreadRead : vtr.markUnread;
  const told = call(ask(acctOf(row), row.threadId));
  told.catch(() => {});
  // Left open, it would be marked read again.
  if (!read && rowKeyOf(row) === openId) clearReader();
  // It is changed on this computer by now: only the server takes its time.
  await redraw();
  const word = read ? 'read' : 'unread';
  // The list shows what is unread, and a window of one conversation has none.
  if (read || isSoloWindow()) said(`Marked as ${word}.`);
  try {
    const { server } = await told;
    if (server === false) said(`Marked as ${word} here — your mail server did not take it.`);
  } catch (failure) {
    wentWrong(`Could not mark that as ${word}.`, failure);
    await redraw();
  }
}
