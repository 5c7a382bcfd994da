import { $ } from '../../kit/elements.ts';
import { firstTabStop } from '../../kit/tab-stops.ts';
import { placesBeside } from '../open-conversation.ts';
import { openThread } from '../reader/reader.ts';
import { openId } from '../state.ts';

const listRows = (): HTMLElement[] => [...$('list').querySelectorAll<HTMLElement>('.msg')];

const focusedRow = (rows: HTMLElement[]): number => rows.findIndex((row) => row.contains(document.activeElement));

function focusRow(row: HTMLElement): void {
  // What is done has no row to open, only a button to put it back.
  firstTabStop(row)?.focus({ preventScroll: true });
  row.scrollIntoView({ block: 'nearest' });
}

/** From the row that the keyboard is on, else from the open conversation. */
function placeBeside(rows: HTMLElement[], by: 1 | -1): number {
  const focused = focusedRow(rows);
  if (focused !== -1) return focused + by;
  const { previous, next } = placesBeside(openId);
  return by === 1 ? next : previous;
}

/** Moves along the list without opening anything. False when the keyboard is not in the list. */
export function stepFocus(by: 1 | -1): boolean {
  const rows = listRows();
  // The list itself has it while there are no rows, and when the open one has left.
  if (focusedRow(rows) === -1 && document.activeElement !== $('list')) return false;
  const next = rows[placeBeside(rows, by)];
  if (next) focusRow(next);
  return true;
}

/** Opens the next or the previous conversation. The ends are ends. */
export function stepMessage(by: 1 | -1): void {
  const rows = listRows();
  const row = rows[placeBeside(rows, by)];
  if (!row || $('mail').hidden) return;
  focusRow(row);
  if (row.dataset.index === undefined) row.click();
  else void openThread(Number(row.dataset.index));
}
