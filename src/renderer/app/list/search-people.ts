import type { AddressSuggestion } from '../../../main/ipc/operations/identities.ts';
import { call } from '../call.ts';
import { $, make } from '../elements.ts';
import { accountId } from '../state.ts';
import { displayName } from '../words.ts';
import { searchFor } from './search.ts';
import { typedPerson } from './search-words.ts';

const LOOK_UP_AFTER_MS = 150;
const MOST_PEOPLE = 6;

const nameBox = $('q', HTMLInputElement);
const peopleList = make('div', 'ac-list');
let peopleTimer: ReturnType<typeof setTimeout> | undefined;

function closePeople(): void {
  clearTimeout(peopleTimer);
  peopleList.role = 'listbox';
  peopleList.hidden = true;
}

async function suggestPeople(): Promise<void> {
  const asked = nameBox.value;
  const typed = typedPerson(asked);
  if (!typed || accountId === null) return closePeople();
  const people = await call(vtr.contacts(accountId, typed.fragment)).catch(() => []);
  if (nameBox.value !== asked || document.activeElement !== nameBox) return;
  peopleList.replaceChildren(...people.slice(0, MOST_PEOPLE).map((person) => personItem(typed, person)));
  peopleList.hidden = people.length === 0;
}

function personItem(
  { key, before }: NonNullable<ReturnType<typeof typedPerson>>,
  { address, display }: AddressSuggestion,
): HTMLElement {
  const name = displayName(display) || address;
  const item = make('div', 'ac-item', make('span', 'ac-name', `${key === 'to' ? 'To' : 'From'} ${name}`));
  if (name !== address) item.append(make('span', 'ac-addr', address));
  item.role = 'option';
  const choose = (): void => {
    closePeople();
    nameBox.focus();
    searchFor(`${before}${key}:${address}`);
  };
  item.addEventListener('click', choose);
  // Before the box loses the keyboard. The list is gone then, so no click follows.
  item.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    choose();
  });
  return item;
}

function movePerson(by: 1 | -1): void {
  const people = [...peopleList.children];
  const here = people.findIndex((person) => person.classList.contains('on'));
  const next = here === -1 ? (by === 1 ? 0 : people.length - 1) : (here + by + people.length) % people.length;
  for (const [index, person] of people.entries()) person.classList.toggle('on', index === next);
  people[next]?.scrollIntoView({ block: 'nearest' });
}

peopleList.hidden = true;
nameBox.closest('.search')?.append(peopleList);
nameBox.addEventListener('input', () => {
  clearTimeout(peopleTimer);
  if (typedPerson(nameBox.value)) peopleTimer = setTimeout(suggestPeople, LOOK_UP_AFTER_MS);
  else closePeople();
});
nameBox.addEventListener('blur', () => setTimeout(closePeople, LOOK_UP_AFTER_MS));
nameBox.addEventListener('keydown', (event) => {
  if (peopleList.hidden) return;
  const chosen = peopleList.querySelector<HTMLElement>('.on');
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') movePerson(event.key === 'ArrowDown' ? 1 : -1);
  else if (event.key === 'Enter' && chosen) chosen.click();
  else if (event.key === 'Escape') closePeople();
  else return;
  event.preventDefault();
  event.stopPropagation();
});
