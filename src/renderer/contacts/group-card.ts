/*
 * Shows a group of contacts on the card and lets it be written to, thinned out or deleted, and
 * makes new groups from the name box. Opening a group reads its members and then draws the card
 * from them. Changes go to the store first, and the lists are then read anew, so that the screen
 * follows what is stored.
 */
import type { ContactGroup, GroupMember } from '../../bridge/operations/address-book.ts';
import { call, why } from '../kit/call.ts';
import { $, make, oneAtATime, onPress, textButton } from '../kit/elements.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { counted } from '../kit/words.ts';
import { refreshPeople } from './list.ts';
import { tellPeople } from './message.ts';
import { beginCard, emptyCard, writeTo } from './person-card.ts';
import { people } from './state.ts';
import { theirs, theirsInLine } from './their-words.ts';

/** Several people who are written to as one. */
export async function openGroup({ id, name }: Pick<ContactGroup, 'id' | 'name'>): Promise<void> {
  // Begun with no members, which are filled in once they have been read.
  const group = { id, name, members: [] as GroupMember[] };
  const isMeant = beginCard({ group });
  try {
    group.members = (await call(vtr.groupMembers(id))).people;
  } catch (failure) {
    return tellPeople(why(failure, 'That group could not be read.'));
  }
  // Somebody may have opened another card during the wait, and this group must not replace it.
  if (isMeant()) $('c-card').replaceChildren(...groupCard(group));
}

function groupCard({ id, name, members }: NonNullable<typeof people.openGroup>): HTMLElement[] {
  // Members without an address fall out here: three members with one null give two recipients.
  const reachable = members.flatMap(({ address }) => address ?? []);
  const write = textButton(reachable.length === 1 ? 'Write to them' : 'Write to them all', 'btn btn-sm');
  write.id = 'c-group-write';
  write.disabled = reachable.length === 0;
  write.addEventListener('click', () => writeTo(reachable.join(', ')));
  const remove = textButton('Delete group', 'btn btn-sm btn-quiet-danger');
  remove.id = 'c-group-delete';
  inTwoPresses(remove, () => deleteGroup(id, name));
  return [
    make('header', 'person-head', make('h2', '', theirs(name))),
    make('p', '', sizeWords(members.length)),
    ...outOfReach(members),
    make('div', 'dupe-rows', ...members.map((member) => memberLine(id, member))),
    make('div', 'button-row', write, remove),
  ];
}

const sizeWords = (count: number): string =>
  count === 0 ? 'Nobody here yet. Open somebody and use "Add to group".' : `${counted(count, 'person', 'people')}.`;

/** Said before anybody presses the button, not by a message that reached too few. */
function outOfReach(members: GroupMember[]): HTMLElement[] {
  const missing = members.filter(({ address }) => !address);
  if (missing.length === 0) return [];
  // Of five members with two missing, this reads "3 of 5".
  const reach = `${members.length - missing.length} of ${members.length}`;
  const has = missing.length === 1 ? 'has' : 'have';
  return [
    make(
      'p',
      'note-box note-blocked',
      ...theirsInLine(missing.map(({ name }) => name)),
      ` ${has} no email address, so writing to this group would reach ${reach}.`,
    ),
  ];
}

function memberLine(groupId: number, { id, name, address }: GroupMember): HTMLElement {
  const out = textButton('Take out');
  out.ariaLabel = `Take ${name} out`;
  onPress(out, async () => {
    // Nothing here enables it again. Opening the group anew draws fresh buttons, after a failed
    // removal as well.
    out.disabled = true;
    await call(vtr.removeFromGroup(groupId, id)).catch((failure) =>
      tellPeople(why(failure, 'They could not be taken out.')),
    );
    await refreshPeople();
    // Read again only while the card still shows this group, or it would push aside what was
    // opened since.
    if (people.openGroup?.id === groupId) await openGroup(people.openGroup);
  });
  return make('div', 'dupe-row', make('span', 'dupe-who', theirs(name), ` — ${address ?? 'no address'}`), out);
}

async function deleteGroup(id: number, name: string): Promise<void> {
  try {
    await call(vtr.removeGroup(id));
    tellPeople(`"${name}" was deleted. The people in it are still in your address book.`);
    // The card is emptied only if it shows the deleted group, not one opened during the call.
    if (people.openGroup?.id === id) emptyCard();
  } catch (failure) {
    tellPeople(why(failure, 'That group could not be deleted.'));
  }
  // Also runs after a failure, so the list shows what really stands.
  await refreshPeople();
}

const groupName = $('c-group-name', HTMLInputElement);

async function makeGroup(): Promise<void> {
  const name = groupName.value.trim();
  if (name === '') {
    groupName.focus();
    return tellPeople('Give the group a name.');
  }
  try {
    await call(vtr.saveGroup({ id: null, name }));
  } catch (failure) {
    return tellPeople(why(failure, 'That group could not be made.'));
  }
  // Emptied only after the group is stored, so a failure leaves the name there for another try.
  groupName.value = '';
  await refreshPeople();
}

oneAtATime($('c-group-add', HTMLButtonElement), makeGroup);
groupName.addEventListener('keydown', (event) => {
  // Enter goes through the button, so it shares the one-at-a-time guard. A key held down counts
  // once.
  if (event.key === 'Enter' && !event.repeat) $('c-group-add').click();
});
$('c-groups').addEventListener('click', ({ target }) => {
  const entry = target instanceof Element ? target.closest<HTMLElement>('[data-group]') : null;
  // A data attribute is text, so the id is made text too. A click outside an entry compares with
  // undefined and finds no group.
  const group = people.groups.find(({ id }) => String(id) === entry?.dataset.group);
  if (group) void openGroup(group);
});
