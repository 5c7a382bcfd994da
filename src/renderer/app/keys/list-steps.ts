import { $ } from '../../kit/elements.ts';
import { openThread } from '../reader/reader.ts';
import { openIndex } from '../state.ts';

const listRows = (): HTMLElement[] => [...$('list').querySelectorAll<HTMLElement>('.msg')];

const focusedRow = (rows: HTMLElement[]): number => rows.findIndex((row) => row.contains(document.activeElement));

function focusRow(row: HTMLElement): void {
  row.focus({ preventScroll: true });
  row.scrollIntoView({ block: 'nearest' });
}

/** Moves along the list without opening anything. False when the keyboard is not in the list. */
export function stepFocus(by: 1 | -1): boolean {
  const rows = listRows();
  const here = focusedRow(rows);
  // While there were no rows, the list itself took it.
  if (here === -1 && document.activeElement !== $('list')) return false;
  const next = rows[here + by];
  if (next) focusRow(next);
  return true;
}

/** Opens the next or the previous conversation. The ends are ends. */
export function stepMessage(by: 1 | -1): void {
  const rows = listRows();
  const focused = focusedRow(rows);
  const next = (focused === -1 ? openIndex : focused) + by;
  const row = rows[next];
  if (!row || $('mail').hidden) return;
  focusRow(row);
  if (row.dataset.index === undefined) row.click();
  else void openThread(Number(row.dataset.index));
}
