import type { AddressSuggestion } from '../../bridge/operations/identities.ts';
import { call } from './call.ts';
import { make } from './elements.ts';
import { displayName } from './words.ts';

/** One letter matches most of an address book. */
const FEWEST_LETTERS = 2;
const PAUSE_MS = 120;

interface SuggestingBox {
  /** What is typed of a name or an address; empty where nobody can be meant. */
  typed(): string;
  /** Whose correspondents are suggested. */
  mailbox(): number | null;
  /** Stands before each name. */
  lead?(): string;
  most?: number;
  choose(address: string): void;
}

/** Suggests people under a box while one of them is typed into it. */
export function suggestPeople(
  box: HTMLInputElement | HTMLTextAreaElement,
  { typed, mailbox, lead = () => '', most, choose }: SuggestingBox,
): void {
  const list = make('div', 'ac-list');
  list.role = 'listbox';
  list.hidden = true;
  box.after(list);
  box.ariaAutoComplete = 'list';
  let pause: ReturnType<typeof setTimeout> | undefined;

  const close = (): void => {
    clearTimeout(pause);
    list.replaceChildren();
    list.hidden = true;
    box.ariaActiveDescendantElement = null;
  };

  const rowFor = ({ address, display }: AddressSuggestion): HTMLElement => {
    const name = displayName(display) || address;
    const words = `${lead()}${name}`;
    const row = make('div', 'ac-item');
    if (words !== address) row.append(make('span', 'ac-name', words));
    if (name !== address || words === address) row.append(make('span', 'ac-addr', address));
    row.role = 'option';
    // It must not take the keyboard from the box.
    row.addEventListener('mousedown', (event) => event.preventDefault());
    row.addEventListener('click', () => {
      close();
      box.focus();
      choose(address);
    });
    return row;
  };

  const ask = async (): Promise<void> => {
    const fragment = typed();
    const people = await call(vtr.contacts(mailbox() ?? 0, fragment)).catch(() => []);
    // An answer to what no longer stands there is of no use.
    if (typed() !== fragment || document.activeElement !== box) return;
    close();
    list.append(...people.slice(0, most).map(rowFor));
    list.hidden = people.length === 0;
  };

  /** After the last comes the first. */
  const highlight = (by: 1 | -1): void => {
    const rows = [...list.children];
    const here = rows.findIndex((row) => row.classList.contains('on'));
    const next = rows.at(here === -1 && by === -1 ? -1 : (here + by) % rows.length);
    for (const row of rows) {
      row.classList.toggle('on', row === next);
      row.ariaSelected = String(row === next);
    }
    next?.scrollIntoView({ block: 'nearest' });
    box.ariaActiveDescendantElement = next ?? null;
  };

  box.addEventListener('input', () => {
    clearTimeout(pause);
    if (typed().length < FEWEST_LETTERS) close();
    else pause = setTimeout(ask, PAUSE_MS);
  });
  box.addEventListener('blur', close);
  box.addEventListener('keydown', (event) => {
    if (!(event instanceof KeyboardEvent) || list.hidden) return;
    const chosen = list.querySelector<HTMLElement>('.on');
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') highlight(event.key === 'ArrowDown' ? 1 : -1);
    else if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && chosen) chosen.click();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
}
