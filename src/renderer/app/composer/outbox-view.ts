import type { OutboxRow } from '@veltrane/desktop-core/records';
import { call, messageOf } from '../../kit/call.ts';
import { $, make, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { fmtDate, shortTime } from '../../kit/words.ts';
import { refreshOutbox } from '../list/outbox-line.ts';
import { accountId } from '../state.ts';
import { closeUndo, type Undoable, undoable } from '../undo.ts';
import { refreshDraftCount } from './draft-count.ts';
import { openDraft } from './drafts.ts';

/** When a message goes, or what became of it. */
export function outboxWhen({ state, last_error, send_after }: OutboxRow): string {
  if (state === 'failed') return `could not be sent: ${last_error || 'no reason given'}`;
  if (state === 'unknown') return 'we could not tell whether this was sent';
  if (state === 'sending') return 'going now';
  if (send_after <= Date.now()) return 'going shortly';
  const isToday = new Date(send_after).toDateString() === new Date().toDateString();
  return `goes at ${isToday ? shortTime(send_after) : fmtDate(send_after)}`;
}

/** Everything that has not gone yet, also what failed: no other screen holds it. */
export async function openOutbox(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const entries = await call(vtr.outbox(mailbox)).catch(() => []);
  if (mailbox !== accountId) return;
  const rows = entries.filter(({ state }) => state !== 'sent').map((entry) => outboxRow(mailbox, entry));
  $('outbox-rows').replaceChildren(...rows);
  $('outbox-empty').hidden = rows.length > 0;
  $('outbox-view').hidden = false;
  $('outbox-close').focus();
}

function outboxRow(mailbox: number, entry: OutboxRow): HTMLElement {
  const when = make('span', 'outbox-when', outboxWhen(entry));
  const row = make('div', 'outbox-item', make('span', 'outbox-subject', entry.subject || '(no subject)'));
  if (entry.to_addrs) row.append(make('span', 'outbox-to', `to ${entry.to_addrs}`));
  row.append(when);
  if (entry.state !== 'queued') return row;
  if (entry.last_error) {
    const lastTry = make('span', 'outbox-when');
    sayShort(lastTry, entry.last_error);
    row.append(lastTry);
  }
  const button = textButton('Take it back');
  button.addEventListener('click', async () => {
    button.disabled = true;
    // What the undo bar would undo besides is undone from here as well.
    const inBar = undoable?.kind === 'send' && undoable.entryId === entry.id ? undoable : null;
    try {
      const tooLate = await takeBack(inBar ?? { kind: 'send', accountId: mailbox, entryId: entry.id });
      if (tooLate) when.textContent = tooLate;
    } catch (failure) {
      when.textContent = messageOf(failure);
    }
  });
  row.append(button);
  return row;
}

export function closeOutbox(): void {
  $('outbox-view').hidden = true;
}

$('outbox-close').addEventListener('click', closeOutbox);

$('outbox-line').addEventListener('click', (event) => {
  if (event.target instanceof Element && event.target.closest('button, summary')) return;
  openOutbox().catch(() => {});
});

type Sent = Extract<Undoable, { kind: 'send' }>;

/**
 * Cancels a message that has not left yet and opens its draft again. Answers the reason when it is too late, and null
 * when it was taken back.
 */
export async function takeBack({ accountId, entryId, onTakenBack }: Sent): Promise<string | null> {
  const { cancelled, reason, draftId } = await call(vtr.cancelSend(accountId, entryId));
  if (!cancelled) return reason ?? 'It has already gone.';
  closeOutbox();
  if (undoable?.kind === 'send' && undoable.entryId === entryId) closeUndo();
  try {
    await onTakenBack?.();
  } catch {
    // The message is cancelled either way.
  }
  await refreshOutbox().catch(() => {});
  if (draftId !== null) {
    await openDraft(draftId, accountId).catch((failure) =>
      wentWrong('The message was taken back. It is in Drafts.', failure),
    );
  }
  await refreshDraftCount();
  return null;
}

/** The undo bar's press. */
export async function undoSend(what: Sent): Promise<void> {
  try {
    const tooLate = await takeBack(what);
    if (tooLate && undoable === what) $('undo-text').textContent = tooLate;
  } catch (failure) {
    wentWrong('Could not take that message back.', failure);
  }
}
