/*
 * Draws the list of contacts and keeps it in step with the search box, the chosen order and the
 * picked person. A full refresh also redraws the groups and looks for duplicates, while typing
 * asks for the list alone. Every answer is checked against what the box and the order say by then,
 * so answers may come back in any order.
 */
import type { ListedContact } from '@veltrane/desktop-core/records';
import type { ContactOrder, ContactSearchResult } from '../../bridge/operations/address-book.ts';
import { call, why } from '../kit/call.ts';
import { $, avatar, emptyOnEscape, emptyPane, make } from '../kit/elements.ts';
import { counted } from '../kit/words.ts';
import { showDuplicates, showGroups } from './rail.ts';
import { emailOf, people } from './state.ts';

const peopleQuery = $('c-search', HTMLInputElement);
const peopleOrder = $('c-sort', HTMLSelectElement);
const EMPTY = 'No contacts yet.';

/** Reads everything anew that may have changed with the people. */
export async function refreshPeople(): Promise<void> {
  // Both are started before either is waited for, so they run side by side.
  const drawn = Promise.all([drawPeople(), showGroups()]);
  // Asked last: nobody waits for it.
  void showDuplicates();
  await drawn;
}

/** The list alone: typing changes nobody. */
export async function drawPeople(): Promise<void> {
  // A one-line box holds no line break, so two different pairs cannot join into the same text.
  const asked = [peopleQuery.value, peopleOrder.value].join('\n');
  let found: ContactSearchResult;
  try {
    found = await call(vtr.findContacts(peopleQuery.value, null, peopleOrder.value as ContactOrder));
  } catch (failure) {
    // Never as an empty book: nobody may think that their contacts are gone.
    $('c-count').textContent = '';
    $('c-list').replaceChildren(emptyPane('alert', why(failure, 'Your contacts could not be read.')));
    return;
  }
  // An answer for "an" that arrives after the box says "anna" is dropped.
  if (asked === [peopleQuery.value, peopleOrder.value].join('\n')) paintPeople(found);
}

function paintPeople({ people: rows, total, unreadable }: ContactSearchResult): void {
  $('c-unreadable').textContent = unreadable ? `${counted(unreadable, 'contact')} could not be read.` : '';
  $('c-unreadable').hidden = !unreadable;
  const list = $('c-list');
  const term = peopleQuery.value.trim();
  if (rows.length === 0) {
    // With a search term this means no match, and without one an empty book. The pane below
    // follows the same choice.
    $('c-count').textContent = term ? counted(0, 'contact') : EMPTY;
    const words = term ? `Nobody here matches “${term}”.` : `${EMPTY} Add the people you email, or import a .vcf.`;
    list.replaceChildren(emptyPane(term ? 'search' : 'user', words));
    return;
  }
  // With 200 rows out of 1340 this reads "200 of 1340 shown".
  $('c-count').textContent = total > rows.length ? `${rows.length} of ${total} shown` : counted(total, 'contact');
  // Replacing the rows drops the keyboard focus, so the id of the focused row is remembered and
  // looked up again afterwards.
  const held = list.contains(document.activeElement) ? document.activeElement : null;
  const focused = held instanceof HTMLElement ? held.dataset.id : undefined;
  list.replaceChildren(...rows.map(personRow));
  // The new rows carry no mark yet.
  markPickedPerson();
  if (focused) list.querySelector<HTMLElement>(`[data-id="${focused}"]`)?.focus({ preventScroll: true });
}

function personRow({ id, display_name, organisation, fields }: ListedContact): HTMLButtonElement {
  const email = emailOf(fields);
  const row = make(
    'button',
    'person',
    avatar(email ?? display_name),
    make('span', 'person-name', display_name),
    make('span', 'person-about', organisation ?? email ?? ''),
  );
  row.type = 'button';
  // Of a long name, its beginning is shown.
  for (const line of row.querySelectorAll<HTMLElement>('.person-name, .person-about')) line.dir = 'auto';
  row.tabIndex = 0;
  row.dataset.id = String(id);
  return row;
}

export function markPickedPerson(): void {
  for (const row of $('c-list').querySelectorAll<HTMLElement>('.person')) {
    // With nobody picked this compares with "null", which no row's id equals, so every mark is
    // cleared.
    const isPicked = row.dataset.id === String(people.picked);
    row.classList.toggle('on', isPicked);
    row.ariaCurrent = isPicked ? 'true' : null;
  }
}

peopleQuery.addEventListener('input', () => void drawPeople());
peopleOrder.addEventListener('change', () => void drawPeople());
emptyOnEscape(peopleQuery, drawPeople);

/** The arrow keys go from row to row, and from the search box into the list. */
function stepPerson(event: KeyboardEvent): void {
  const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // Other keys give undefined here and keep their usual effect, as do arrows pressed with Ctrl,
  // Alt or Meta.
  if (!by || event.ctrlKey || event.altKey || event.metaKey) return;
  const rows = [...$('c-list').querySelectorAll<HTMLElement>('.person')];
  // In the search box no row has the focus, so the index is -1: down gives 0, the first row, and
  // up gives -2, which is no row. Up from the first row and down from the last find none either,
  // and the focus stays.
  const next = rows[rows.findIndex((row) => row.contains(document.activeElement)) + by];
  // Prevented even where there is no next row, so the arrows do not scroll the list or move the
  // caret.
  event.preventDefault();
  next?.focus();
}
for (const place of ['c-list', 'c-search']) $(place).addEventListener('keydown', stepPerson);
