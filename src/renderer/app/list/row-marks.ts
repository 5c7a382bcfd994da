import { $, dress } from '../../kit/elements.ts';
import { rowKeyOf } from '../row-keys.ts';
import { items } from '../state.ts';

/** Rows of the list, not the lines between them. */
export const mailRows = (): HTMLElement[] => [...$('list').querySelectorAll<HTMLElement>('.msg[data-index]')];

/** Conversations that the server is moving, by `rowKeyOf`. */
export const beingMoved = new Set<string>();

export function paintBeingMoved(): void {
  for (const element of mailRows()) {
    const key = rowKeyOf(items[Number(element.dataset.index)]);
    element.classList.toggle('leaving', key !== null && beingMoved.has(key));
  }
}

export function markOpen(element: HTMLElement, open: boolean): void {
  element.classList.toggle('open', open);
  element.classList.toggle('sel', open);
  dress(element, { ariaCurrent: open ? 'true' : null });
}

export function markPicked(element: HTMLElement, isPicked: boolean): void {
  element.classList.toggle('picked', isPicked);
  const tick = element.querySelector('.msg-pick');
  if (tick) dress(tick, { ariaPressed: String(isPicked) });
}

export function markStar(element: HTMLElement, starred: boolean): void {
  const star = element.querySelector<HTMLElement>('.msg-star');
  if (!star) return;
  star.classList.toggle('on', starred);
  const title = starred ? 'Remove star' : 'Star this';
  dress(star, { ariaPressed: String(starred), title, ariaLabel: title });
}
