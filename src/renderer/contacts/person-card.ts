/*
 * Draws the card of one person from their record and keeps track of what the card area is meant to
 * show. Showing a person and emptying the card both go through beginCard, which writes the shared
 * people state, has the list and rail marked again, and hands back a check. After its request,
 * showPerson uses that check to drop an answer that came too late.
 */
import type { ContactField } from '@veltrane/desktop-core/records';
import type { AddressBookOperations } from '../../bridge/operations/address-book.ts';
import { call } from '../kit/call.ts';
import { $, avatar, make, textButton } from '../kit/elements.ts';
import { blocksOf } from '../kit/long-text.ts';
import { neighbours } from '../kit/neighbours.ts';
import { markPickedPerson, refreshPeople } from './list.ts';
import { tellPeople } from './message.ts';
import { offerGroups, paintGroups } from './rail.ts';
import { emailOf, KINDS, people } from './state.ts';
import { theirs, theirsInLine } from './their-words.ts';

export type Person = NonNullable<ReturnType<AddressBookOperations['contact']>>;

let cardsBegun = 0;

/** The card shows one thing at a time. Answers whether it is still meant to show this one. */
export function beginCard(shown: { person?: number; group?: typeof people.openGroup }): () => boolean {
  // Show person 7 and then 9 before 7 has arrived: the calls hold 1 and 2, the counter stands at
  // 2, so the check for 7 answers false.
  const begun = ++cardsBegun;
  people.picked = shown.person ?? null;
  people.openGroup = shown.group ?? null;
  markPickedPerson();
  paintGroups();
  return () => begun === cardsBegun;
}

/**
 * Taken when the module loads, before a card has replaced them. The spread makes a fixed list,
 * since children is live and would change with the card.
 */
const nobody = [...$('c-card').children];

/** Nobody is shown. */
export function emptyCard(): void {
  beginCard({});
  $('c-card').replaceChildren(...nobody);
}

export async function showPerson(id: number): Promise<void> {
  const isMeant = beginCard({ person: id });
  // A failed request counts as nobody found, and both end in the empty card.
  const person = await call(vtr.contact(id)).catch(() => null);
  if (!isMeant()) return;
  if (!person) return emptyCard();
  $('c-card').replaceChildren(...cardOf(person));
  $('c-card').scrollTop = 0;
}

function cardOf(person: Person): HTMLElement[] {
  const { display_name, title, organisation, fields, note } = person;
  // Only null is left out; an empty string would still take its place between the commas.
  const about = [title, organisation].filter((words) => words !== null);
  const head = make(
    'header',
    'person-head',
    avatar(emailOf(fields) ?? display_name),
    make('h2', '', theirs(display_name)),
  );
  if (about.length > 0) head.append(make('p', 'person-about', ...theirsInLine(about)));
  const edit = textButton('Edit');
  edit.dataset.action = 'edit-person';
  const ways = make('dl', 'person-ways', ...fields.map(wayToReach));
  return [
    head,
    ...(fields.length > 0 ? [ways] : []),
    ...(note ? [make('div', 'person-note', ...blocksOf(note).map((block) => make('div', '', theirs(block))))] : []),
    make('div', 'button-row', edit, groupAdder(person)),
    ...(person.groups.length > 0
      ? [make('p', 'fine', 'In ', ...theirsInLine(person.groups.map(({ name }) => name)), '.')]
      : []),
  ];
}

function wayToReach({ kind, label, value }: ContactField): HTMLElement {
  const shown = make('dd', 'card-value');
  if (kind === 'email') {
    const write = textButton(value, 'link-btn');
    write.title = `Write to ${value}`;
    write.addEventListener('click', () => writeTo(value));
    shown.append(write);
  } else shown.append(theirs(value));
  return make('div', '', make('dt', 'card-kind', theirs(label ?? KINDS[kind] ?? kind)), shown);
}

function groupAdder({ id, groups }: Person): HTMLSelectElement {
  const picker = make('select', 'select-sm');
  picker.id = 'c-add-group';
  picker.ariaLabel = 'Add to a group';
  // Set before offerGroups, which leaves these groups out: with groups 1, 2 and 3 and a person in
  // 2, it offers 1 and 3. Groups that load later reach this picker through its id, when
  // paintGroups runs.
  people.memberOf = groups.map((group) => group.id);
  offerGroups(picker);
  picker.addEventListener('change', async () => {
    const groupId = Number(picker.value);
    // Back to the "Add to group…" entry, after the choice was read. Setting the value from code
    // fires no second change event.
    picker.value = '';
    try {
      await call(vtr.addToGroup(groupId, id));
    } catch {
      return tellPeople('They could not be added to that group.');
    }
    await refreshPeople();
    // Somebody else may have been opened during the waits, and their card must stay. Otherwise the
    // person is fetched anew, so that the card and memberOf include the new group.
    if (people.picked === id) await showPerson(id);
  });
  return picker;
}

/** Opens a message to one address, or to several joined by ", ". It sends nothing. */
export function writeTo(to: string): void {
  neighbours.mail?.writeTo(to);
}
