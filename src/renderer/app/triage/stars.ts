import { call } from '../../kit/call.ts';
import { $, fillIfChanged, icon, make } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { refreshList } from '../list/refresh.ts';
import { mailRows, markStar } from '../list/row-marks.ts';
import { acctOf, rowKeyOf } from '../row-keys.ts';
import { items, openId, openIndex, type Row } from '../state.ts';

/** Its star in the list, where a search can show it several times, and in the reader. */
function showStar(row: Row, on: boolean): void {
  const key = rowKeyOf(row);
  row.starred = on;
  for (const [index, element] of mailRows().entries()) {
    const listed = items[index];
    if (!listed || rowKeyOf(listed) !== key) continue;
    listed.starred = on;
    markStar(element, on);
  }
  const inReader = $('reader').querySelector<HTMLElement>('[data-action="star"]');
  if (inReader && key === openId) paintStarButton(inReader, on);
}

/** Another window or the server can have changed the star of what is being read. */
export function followStar(): void {
  const row = items[openIndex];
  if (row) showStar(row, row.starred === true);
}

/** The reader's button also says it in words. */
export function paintStarButton(button: HTMLElement, on: boolean): void {
  button.ariaPressed = String(on);
  button.classList.toggle('on', on);
  fillIfChanged(button, on, () => button.replaceChildren(icon('star'), make('span', '', on ? 'Starred' : 'Star')));
}

/** It shows at once: the server takes its time. Answers whether the server took it. */
export async function starRow(row: Row, on: boolean): Promise<boolean> {
  showStar(row, on);
  try {
    await call(vtr.setStarred(acctOf(row), row.threadId, on));
    return true;
  } catch (failure) {
    showStar(row, !on);
    wentWrong('Could not change that star.', failure);
    return false;
  }
}

export async function toggleStar(row: Row): Promise<void> {
  const on = !row.starred;
  if (await starRow(row, on)) said(on ? 'Starred.' : 'Star taken off.');
  await refreshList().catch(() => {});
}
