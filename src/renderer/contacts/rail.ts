import { call } from '../kit/call.ts';
import { $, icon, make, relabel } from '../kit/elements.ts';
import { people } from './state.ts';

export async function showGroups(): Promise<void> {
  const nothing = { groups: [], bookId: null };
  const { groups, bookId } = await call(vtr.contactGroups(null)).catch(() => nothing);
  people.groups = groups;
  people.bookId = bookId;
  paintGroups();
}

/** The person who is shown is offered the groups that they are not in. Groups come while their card is open. */
export function offerGroups(picker: Element | null): void {
  const others = people.groups.filter(({ id }) => !people.memberOf.includes(id));
  const offers = others.map(({ id, name }) => new Option(name, String(id)));
  picker?.replaceChildren(new Option('Add to group…', ''), ...offers);
}

/** The group whose card is shown is marked. */
export function paintGroups(): void {
  offerGroups($('c-card').querySelector('#c-add-group'));
  $('c-groups-empty').hidden = people.groups.length > 0;
  $('c-groups').replaceChildren(
    ...people.groups.map(({ id, name, members }) => {
      const isOpen = people.openGroup?.id === id;
      const label = make('span', 'rail-label', name);
      label.dir = 'auto';
      const entry = make(
        'button',
        isOpen ? 'rail-item on' : 'rail-item',
        icon('user'),
        label,
        make('span', 'count', String(members)),
      );
      entry.type = 'button';
      entry.dataset.group = String(id);
      entry.title = name;
      if (isOpen) entry.ariaCurrent = 'true';
      return entry;
    }),
  );
}

export async function showDuplicates(): Promise<void> {
  const { groups } = await call(vtr.duplicateContacts(null)).catch(() => ({ groups: [] }));
  people.dupes = groups;
  $('c-dupes').hidden = groups.length === 0;
  // Somebody can share one address with this person and another with that one.
  const many = new Set(groups.flatMap((set) => set.people.map(({ id }) => id))).size;
  const sets = groups.length === 1 ? '' : `, in ${groups.length} sets`;
  const words = `${many} people share an address${sets} — review`;
  $('c-dupes-go').title = words;
  relabel($('c-dupes-go'), words);
}
