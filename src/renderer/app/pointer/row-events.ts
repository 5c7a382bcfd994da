import { $, make } from '../../kit/elements.ts';
import { attempt } from '../../kit/failure.ts';
import { laterToday } from '../../kit/times.ts';
import { counted } from '../../kit/words.ts';
import { openDraft } from '../composer/drafts.ts';
import { pickHere } from '../list/picks.ts';
import { searchServerFor } from '../list/server-search.ts';
import { openThread } from '../reader/reader.ts';
import { acctOf, pickKeyOf } from '../row-keys.ts';
import { draggingMail, items, picked, type Row, setDraggingMail } from '../state.ts';
import { armDelete } from '../triage/deleting.ts';
import { starRow } from '../triage/stars.ts';
import { markDone, putBack, snoozeThread } from '../triage/triage.ts';

// One listener for the whole list: its rows come and go.

interface RowHit {
  row: Row;
  index: number;
  /** The button in the row, if it was one. */
  button: HTMLElement | null;
}

function hitRow({ target }: Event): RowHit | null {
  const element = target instanceof Element ? target.closest<HTMLElement>('.msg[data-index]') : null;
  const index = Number(element?.dataset.index);
  const row = items[index];
  if (!element || !row || !(target instanceof Element)) return null;
  return { row, index, button: target.closest('button') };
}

function pressRowButton({ row, index }: RowHit, button: HTMLElement, { shiftKey, detail }: MouseEvent): unknown {
  if (button.matches('.msg-pick')) return pickHere(index, shiftKey);
  if (button.matches('.msg-star')) return starRow(row, !row.starred);
  // The second click of a double click would meet the row that moved up, or answer what nobody has read yet.
  if (detail > 1) return;
  switch (button.dataset.act) {
    case 'done':
      return markDone(row);
    case 'later':
      return snoozeThread(row, laterToday());
    case 'delete':
      return armDelete(row, button);
  }
}

/** What stands among the rows and belongs to none of `items`. */
function pressBesideRows({ target }: Event): boolean {
  const button = target instanceof Element ? target.closest<HTMLButtonElement>('button[data-action]') : null;
  const { action, query = '', account, thread = '' } = button?.dataset ?? {};
  if (button && action === 'undo-done') void putBack(button, Number(account), thread);
  else if (action === 'search-server') void searchServerFor(query);
  else return false;
  return true;
}

function openDraftOf({ target }: Event): void {
  const { id, account } = (target instanceof Element && target.closest<HTMLElement>('.msg[data-id]')?.dataset) || {};
  if (id) void attempt(() => openDraft(Number(id), Number(account)));
}

const rowsPane = $('list');

/** What a double click began on. By its second click, that row can have left the list, and the next one is there. */
let beganOn: RowHit | null = null;

// It can have begun above the list, on a line that has gone.
addEventListener(
  'click',
  (event) => {
    if (event.detail === 1) beganOn = hitRow(event);
  },
  { capture: true },
);

rowsPane.addEventListener('click', (event) => {
  const hit = hitRow(event);
  // Here too a second click would meet what has moved up.
  if (!hit && event.detail < 2) return pressBesideRows(event) ? undefined : openDraftOf(event);
  if (!hit) return;
  if (hit.button) void pressRowButton(hit, hit.button, event);
  else if (event.shiftKey || event.ctrlKey || event.metaKey) pickHere(hit.index, event.shiftKey);
  else if (event.detail < 2) void openThread(hit.index);
});

const openWindowOf = ({ row }: RowHit): void => {
  vtr.openMessageWindow(acctOf(row), row.threadId, row.subject).catch(() => {});
};

rowsPane.addEventListener('dblclick', (event) => {
  const hit = event.detail === 2 ? beganOn : hitRow(event);
  if (hit && !hit.button) openWindowOf(hit);
});

rowsPane.addEventListener('keydown', (event) => {
  // In a row's button, Enter presses the button.
  if (event.key !== 'Enter' || !(event.target instanceof Element) || !event.target.matches('.msg')) return;
  const hit = hitRow(event);
  if (!hit) return openDraftOf(event);
  void openThread(hit.index);
  // With the reading pane put away, nothing would be seen of it.
  if ($('reader').offsetHeight === 0) openWindowOf(hit);
});

/** A whole row under the pointer would hide the folders. */
function showDragged(transfer: DataTransfer, { subject }: Row): void {
  const count = draggingMail?.length ?? 0;
  const chip = make('div', 'drag-chip', count > 1 ? counted(count, 'conversation') : subject || '(no subject)');
  document.body.append(chip);
  transfer.setDragImage(chip, -12, -12);
  // The engine takes its picture after this.
  setTimeout(() => chip.remove());
}

rowsPane.addEventListener('dragstart', (event) => {
  const hit = hitRow(event);
  if (!hit) return;
  const key = pickKeyOf(hit.row);
  setDraggingMail(picked.has(key) ? [...picked] : [key]);
  if (!event.dataTransfer) return;
  event.dataTransfer.effectAllowed = 'move';
  event.dataTransfer.setData('text/plain', hit.row.subject);
  showDragged(event.dataTransfer, hit.row);
});

rowsPane.addEventListener('dragend', () => {
  setDraggingMail(null);
  for (const entry of document.querySelectorAll('.rail-item.drop-on')) entry.classList.remove('drop-on');
});
