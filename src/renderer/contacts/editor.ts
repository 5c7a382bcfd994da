/*
 * Runs the card on which a contact is written, changed or deleted. Opening it copies the person
 * into the boxes and the shared state, and the rows for addresses and numbers then write straight
 * into that state as somebody types. Saving gathers both, locks the card for the call, and
 * afterwards refreshes the list and shows the person. An opening counter lets a slow save tell
 * whether the card still belongs to it.
 */
import { call, why } from '../kit/call.ts';
import { lockCard, whileLocked } from '../kit/cards.ts';
import { $, iconButton, make, onPress } from '../kit/elements.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { refreshPeople } from './list.ts';
import { tellPeople } from './message.ts';
import { emptyCard, type Person, showPerson } from './person-card.ts';
import { KINDS, people } from './state.ts';

const fullNameBox = $('c-name', HTMLInputElement);
const companyBox = $('c-org', HTMLInputElement);
const jobBox = $('c-title', HTMLInputElement);
const noteBox = $('c-note', HTMLTextAreaElement);

const contactCard = $('contact-editor');
/**
 * Goes up with each opening and never down, so two openings of the same person also differ.
 */
let contactOpenings = 0;

/**
 * An empty message hides the line.
 */
function contactError(message: string): void {
  $('contact-error').textContent = message;
  $('contact-error').hidden = message === '';
}

/** Without a person it begins a new one. */
function openContact(person: Person | null = null): void {
  contactOpenings += 1;
  // Null marks a new person. Otherwise just what the save needs to find the stored one is kept.
  people.editing = person && { id: person.id, uid: person.uid, bookId: person.book_id };
  $('contact-title').textContent = person ? 'Edit contact' : 'New contact';
  fullNameBox.value = person?.display_name ?? '';
  companyBox.value = person?.organisation ?? '';
  jobBox.value = person?.title ?? '';
  noteBox.value = person?.note ?? '';
  // Copied one by one, because the rows write into these objects and the person passed in must
  // stay as it was.
  people.fields = person?.fields.map((field) => ({ ...field })) ?? [];
  paintFields();
  $('c-delete').hidden = person === null;
  // A first press made for one person must not count towards deleting the next.
  deleteContactArmed.disarm();
  contactError('');
  // A save from an earlier opening may still hold the lock.
  lockCard(contactCard, false);
  contactCard.hidden = false;
  fullNameBox.focus();
}

/**
 * Kinds that are missing here fall back to the example of an email address.
 */
const EXAMPLES: Readonly<Record<string, string>> = { tel: '+44 20 7946 0958' };

function paintFields(): void {
  // There is always a row to type in.
  if (people.fields.length === 0) people.fields.push({ kind: 'email', label: null, value: '' });
  // Rows are rebuilt from the state, so anything not written into it would be lost here.
  $('c-fields').replaceChildren(...people.fields.map(fieldRow));
}

/**
 * The listeners change the field object itself and do not repaint, so the box being typed in keeps
 * its focus.
 */
function fieldRow(field: (typeof people.fields)[number]): HTMLElement {
  const kind = make('select', 'select-sm');
  kind.ariaLabel = 'Kind';
  kind.append(...Object.entries(KINDS).map(([value, name]) => new Option(name, value)));
  kind.value = field.kind;
  const label = make('input', 'field-label');
  label.ariaLabel = 'What to call this one';
  label.value = field.label ?? '';
  const value = make('input', 'field-value');
  value.ariaLabel = 'Address or number';
  value.value = field.value;
  value.spellcheck = false;
  for (const box of [label, value]) box.autocomplete = 'off';
  const paintExamples = (): void => {
    label.placeholder = KINDS[field.kind];
    value.placeholder = EXAMPLES[field.kind] ?? 'amelia@example.com';
  };
  paintExamples();
  kind.addEventListener('change', () => {
    field.kind = kind.value as typeof field.kind;
    paintExamples();
  });
  label.addEventListener('input', () => {
    field.label = label.value.trim() || null;
  });
  value.addEventListener('input', () => {
    field.value = value.value;
  });
  const remove = iconButton('close', 'Remove this', { cls: 'btn btn-sm btn-quiet', iconOnly: true });
  onPress(remove, () => {
    // Compared as objects, so of two rows with equal contents only the pressed one goes.
    people.fields = people.fields.filter((other) => other !== field);
    paintFields();
  });
  return make('div', 'way-row', kind, label, value, remove);
}

async function saveContact(): Promise<void> {
  const { editing } = people;
  const opening = contactOpenings;
  // False once the card was closed or opened anew. Without the counter, a late save would close
  // the card of the next person.
  const isOpen = (): boolean => opening === contactOpenings && !contactCard.hidden;
  const fullName = fullNameBox.value.trim();
  // Blank rows are dropped, among them the one that is put in just to have a row to type in.
  const fields = people.fields.filter(({ value }) => value.trim() !== '');
  if (fullName === '' && fields.length === 0) return contactError('Give them a name, or a way to reach them.');
  const about = { organisation: companyBox.value, title: jobBox.value, note: noteBox.value };
  // Spreading null adds nothing, so a new person keeps the null id, while a stored one overrides
  // it with its own.
  const contact = { id: null, ...editing, fullName, ...about, fields };
  try {
    const { id } = await whileLocked(contactCard, () => call(vtr.saveContact(contact)));
    if (isOpen()) contactCard.hidden = true;
    await refreshPeople();
    await showPerson(id);
  } catch (failure) {
    // If the card has gone, the failure is told in the view's own message instead.
    const say = isOpen() ? contactError : tellPeople;
    say(why(failure, 'That could not be saved.'));
  }
}

async function deleteContact(): Promise<void> {
  const { editing } = people;
  if (!editing) return;
  try {
    await whileLocked(contactCard, () => call(vtr.removeContact(editing.id)));
  } catch (failure) {
    return contactError(why(failure, 'That could not be deleted.'));
  }
  // Reached only after the removal has worked. A failure leaves the card open with its reason.
  contactCard.hidden = true;
  emptyCard();
  await refreshPeople();
}

const deleteContactArmed = inTwoPresses($('c-delete', HTMLButtonElement), deleteContact);

/** Opens whoever the card shows, as they are stored now. */
export async function editPerson(id: number): Promise<void> {
  // A person who cannot be read opens nothing, since an empty card would look like a new contact.
  const person = await call(vtr.contact(id)).catch(() => null);
  if (person) openContact(person);
}

$('c-card').addEventListener('click', ({ target }) => {
  const edits = target instanceof Element && target.closest('[data-action="edit-person"]');
  if (edits && people.picked !== null) void editPerson(people.picked);
});
$('c-new').addEventListener('click', () => openContact());
$('contact-close').addEventListener('click', () => {
  contactCard.hidden = true;
});
$('c-save').addEventListener('click', () => void saveContact());
$('c-add-field').addEventListener('click', () => {
  people.fields.push({ kind: 'email', label: null, value: '' });
  paintFields();
  // The repaint has replaced the rows, so the new one is looked up as the last.
  $('c-fields').querySelector<HTMLElement>('.way-row:last-child .field-value')?.focus();
});
