import type { AddressSuggestion } from '../../../main/ipc/operations/identities.ts';
import { VTR_ADDRESSES } from '../../addresses.ts';
import { call } from '../call.ts';
import { make } from '../elements.ts';
import { displayName } from '../words.ts';
import { addressBox, touchDraft } from './snapshot.ts';
import { composerAccount } from './state.ts';

/** One letter matches most of an address book. */
const FEWEST_LETTERS = 2;
const PAUSE_MS = 120;
/** A press on a suggestion takes the focus from the box before it arrives. */
const LEAVING_MS = 150;

/** Suggests people while an address is typed. The addresses before it stay as they are. */
export function attachAutocomplete(field: HTMLTextAreaElement): void {
  const list = make('div', 'ac-list');
  list.role = 'listbox';
  list.hidden = true;
  field.after(list);
  field.ariaAutoComplete = 'list';
  // The list stands in its label, and would be read as part of its name.
  field.ariaLabel = field.labels[0]?.firstElementChild?.textContent ?? '';
  let pause: ReturnType<typeof setTimeout> | undefined;
  let chosen = -1;

  const typed = (): string => field.value.slice(VTR_ADDRESSES.lastAddressStart(field.value)).trim();

  const close = (): void => {
    clearTimeout(pause);
    list.replaceChildren();
    list.hidden = true;
    chosen = -1;
    field.ariaActiveDescendantElement = null;
  };

  const choose = ({ address }: AddressSuggestion): void => {
    const before = field.value.slice(0, VTR_ADDRESSES.lastAddressStart(field.value));
    field.value = `${before}${before && ' '}${address}, `;
    field.focus();
    close();
    touchDraft();
  };

  const highlight = (index: number): void => {
    chosen = index;
    for (const [at, row] of [...list.children].entries()) {
      row.classList.toggle('on', at === index);
      row.ariaSelected = String(at === index);
      if (at !== index) continue;
      row.scrollIntoView({ block: 'nearest' });
      field.ariaActiveDescendantElement = row;
    }
  };

  const show = (people: AddressSuggestion[]): void => {
    close();
    list.append(
      ...people.map((person, index) => {
        const name = displayName(person.display);
        const row = make('div', 'ac-item', make('span', 'ac-addr', person.address));
        if (name && name !== person.address) row.prepend(make('span', 'ac-name', name));
        row.role = 'option';
        row.dataset.index = String(index);
        row.addEventListener('mousedown', (event) => {
          event.preventDefault();
          choose(person);
        });
        return row;
      }),
    );
    list.hidden = people.length === 0;
  };

  const ask = async (): Promise<void> => {
    const fragment = typed();
    const people = await call(vtr.contacts(composerAccount ?? 0, fragment)).catch(() => []);
    // An answer to what no longer stands there is of no use.
    if (typed() === fragment && document.activeElement === field) show(people);
  };

  field.addEventListener('input', () => {
    clearTimeout(pause);
    if (typed().length < FEWEST_LETTERS) close();
    else pause = setTimeout(ask, PAUSE_MS);
  });
  field.addEventListener('blur', () =>
    setTimeout(() => {
      if (document.activeElement !== field) close();
    }, LEAVING_MS),
  );
  field.addEventListener('keydown', (event) => {
    if (list.hidden) return;
    const count = list.children.length;
    const { key } = event;
    if (key === 'ArrowDown') highlight((chosen + 1) % count);
    else if (key === 'ArrowUp') highlight(chosen <= 0 ? count - 1 : chosen - 1);
    else if (key === 'Escape') close();
    else if (key === 'Enter' && chosen >= 0) list.children[chosen]?.dispatchEvent(new MouseEvent('mousedown'));
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
}

for (const name of ['c-to', 'c-cc', 'c-bcc'] as const) attachAutocomplete(addressBox(name));
