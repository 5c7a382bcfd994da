import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { renderRows } from '../list/rows.ts';
import { showNothing } from '../open-conversation.ts';
import { accountId, COURTS, drawnForPaper, type Row, setItems } from '../state.ts';
import { everythingArrived } from './arrivals.ts';
import { fitTablesToPaper } from './paper.ts';
import { openThread } from './reader.ts';

/** Fills a one-message window. False when the conversation is not there. */
export async function showOneThread(threadId: string): Promise<boolean> {
  keepNoticesInSight();
  try {
    const row = await rowOf(threadId);
    if (!row) {
      showNothing('That conversation is no longer here.');
      return false;
    }
    setItems([row]);
    renderRows([row], '');
    await openThread(0);
    document.title = row.subject || 'Message';
    await everythingArrived();
    if (drawnForPaper) fitTablesToPaper();
    return true;
  } finally {
    // Whoever prints this page waits for it.
    document.documentElement.dataset.drawn = '';
  }
}

/** The first list that shows it knows most about it: a star, or that it was put away. */
async function rowOf(threadId: string): Promise<Row | undefined> {
  const mailbox = accountId ?? 0;
  for (const list of COURTS) {
    const page = await call(vtr.inbox(mailbox, list)).catch(() => null);
    const row = page?.threads.find((each) => each.threadId === threadId);
    if (row) return row;
  }
  // Done, in Trash, or too old for the first page of any list.
  return call(vtr.conversation(mailbox, threadId)).then(
    (messages) => messages.at(-1),
    () => undefined,
  );
}

/** Their usual places belong to panes that such a window does not show. */
function keepNoticesInSight(): void {
  $('sync-line').textContent = '';
  $('account-line').after($('sync-line'));
  $('mail').before($('sync-alert'), $('draft-note'));
}
