import type { OutboxRow } from '@veltrane/desktop-core/records';
import { call, messageOf } from '../../kit/call.ts';
import { $, fillIfChanged, make, onPress, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { fmtDate, IN_DRAFTS, shortTime } from '../../kit/words.ts';
import { outboxEverywhere, refreshOutbox, waitsHere, whenOutboxRead } from '../list/outbox-line.ts';
import { accounts, addressOfMailbox } from '../state.ts';
import { closeUndo, type Undoable, undoable } from '../undo.ts';
import { refreshDraftCount } from './draft-count.ts';
import { openDraft } from './drafts.ts';

/** When a message goes, or what became of it. */
export function outboxWhen({ state, last_error, send_after, handed_at }: OutboxRow): string {
  if (state === 'failed') return `could not be sent: ${last_error || 'no reason given'}`;
  if (state === 'unknown') return 'we could not tell whether this was sent';
  if (state === 'sent') return 'sent';
  if (state === 'sending') return handed_at ? 'waiting for your mail server to say that it has it' : 'going now';
  if (send_after <= Date.now()) return 'going shortly';
  const isToday = new Date(send_after).toDateString() === new Date().toDateString();
  return `goes at ${isToday ? shortTime(send_after) : fmtDate(send_after)}`;
}

/** What waits in the mailbox in hand, and what went wrong in any: no other screen holds it. */
export async function openOutbox(): Promise<void> {
  sayInOutbox('');
  await drawOutbox();
  $('outbox-view').hidden = false;
  $('outbox-close').focus();
}

async function drawOutbox(): Promise<void> {
  const entries = await outboxEverywhere().catch(() => []);
  const troubled = entries.filter(({ state }) => state === 'failed' || state === 'unknown');
  const shown = [...troubled, ...entries.filter(waitsHere)];
  outboxRows = new Map(shown.map(({ id }) => [id, make('div', 'outbox-item')]));
  followOutbox(shown);
  $('outbox-rows').replaceChildren(...outboxRows.values());
  $('outbox-empty').hidden = shown.length > 0;
}

/** By entry. */
let outboxRows = new Map<number, HTMLElement>();

/** Rows tell what holds by now. None goes or moves: the mouse may be over the next one's button. */
function followOutbox(entries: OutboxRow[]): void {
  for (const entry of entries) {
    const row = outboxRows.get(entry.id);
    if (row) fillIfChanged(row, [entry.state, entry.last_error, outboxWhen(entry)], () => fillOutboxRow(row, entry));
  }
}

whenOutboxRead(followOutbox);

function fillOutboxRow(row: HTMLElement, entry: OutboxRow): void {
  // Nor does the keyboard go on to the next one's button.
  if (row.contains(document.activeElement)) $('outbox-close').focus();
  const when = make('span', 'outbox-when', outboxWhen(entry));
  row.replaceChildren(make('span', 'outbox-subject', entry.subject || '(no subject)'));
  if (entry.to_addrs) row.append(make('span', 'outbox-to', `to ${entry.to_addrs}`));
  if (accounts.length > 1) row.append(make('span', 'outbox-to', `from ${addressOfMailbox(entry.account_id)}`));
  row.append(when);
  if (entry.state === 'queued' && entry.last_error) {
    const lastTry = make('span', 'outbox-when');
    sayShort(lastTry, entry.last_error);
    row.append(lastTry);
  }

  const buttons = deedsFor(entry).map(([label, deed]) => {
    const button = textButton(label);
    onPress(button, async () => {
      for (const each of buttons) each.disabled = true;
      const refusal = await deed().catch(messageOf);
      if (refusal !== null) when.textContent = refusal;
      else await redrawOutbox();
    });
    return button;
  });
  if (buttons.length > 0) row.append(make('div', 'outbox-deeds', ...buttons));
}

function sayInOutbox(text: string): void {
  $('outbox-said').textContent = text;
}

/** Answers why nothing changed; null when it did. */
type Deed = () => Promise<string | null>;

/** What a person can do about an entry, in its own mailbox. */
function deedsFor(entry: OutboxRow): [label: string, deed: Deed][] {
  const { account_id: mailbox, id, state } = entry;
  if (state === 'queued') return [['Take it back', () => takeBackFromOutbox(entry)]];
  if (state === 'failed') {
    const tryAgain: Deed = async () => {
      const answer = await call(vtr.retrySend(mailbox, id));
      return answer.queued ? null : answer.reason;
    };
    return [
      ['Try again', tryAgain],
      [
        'Throw it away',
        async () => {
          const { reason, inDrafts } = await call(vtr.discardSend(mailbox, id));
          if (inDrafts) sayInOutbox(IN_DRAFTS);
          return reason;
        },
      ],
    ];
  }
  if (state !== 'unknown') return [];
  const settle = async (outcome: 'sent' | 'resend' | 'discard') => {
    const { settled, inDrafts } = await call(vtr.resolveUnknown(mailbox, id, outcome));
    if (inDrafts) sayInOutbox(IN_DRAFTS);
    return settled ? null : 'This was settled already.';
  };
  return [
    ['It was sent', () => settle('sent')],
    ['Send it again', () => settle('resend')],
    ['Throw it away', () => settle('discard')],
  ];
}

/** The row that was pressed has gone or changed, and the next one can be pressed. */
async function redrawOutbox(): Promise<void> {
  await Promise.all([refreshOutbox().catch(() => {}), refreshDraftCount()]);
  if ($('outbox-view').hidden) return;
  await drawOutbox();
  ($('outbox-rows').querySelector('button') ?? $('outbox-close')).focus();
}

function takeBackFromOutbox({ account_id: accountId, id: entryId }: OutboxRow): Promise<string | null> {
  // What the undo bar would undo besides is undone from here as well.
  const inBar = undoable?.kind === 'send' && undoable.entryId === entryId ? undoable : null;
  return takeBack(inBar ?? { kind: 'send', accountId, entryId });
}

export function closeOutbox(): void {
  $('outbox-view').hidden = true;
}

$('outbox-close').addEventListener('click', closeOutbox);

$('outbox-line').addEventListener('click', (event) => {
  // A double click on one of its buttons can end on the line.
  if (event.detail > 1 || (event.target instanceof Element && event.target.closest('.outbox-dismiss, summary'))) return;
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
    if (!tooLate) return;
    if (undoable === what) $('undo-text').textContent = tooLate;
    // Pressed at the last moment: the bar has gone meanwhile, and the message would pass for taken back.
    else wentWrong('Could not take that message back.', tooLate);
  } catch (failure) {
    wentWrong('Could not take that message back.', failure);
  }
}
