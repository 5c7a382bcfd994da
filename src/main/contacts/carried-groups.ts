import type { Store } from '@veltrane/desktop-core';

/** A group as a set-up file has it. Cards name nobody's group, so it names its people by the uids of theirs. */
export interface CarriedGroup {
  uid: string;
  name: string;
  members: string[];
}

/** Of every book. */
export function groupsToCarry(store: Store): CarriedGroup[] {
  return store
    .contactBooks()
    .flatMap(({ id }) => store.contactGroups(id))
    .map(({ id, uid, name }) => ({ uid, name, members: store.groupMembers(id).map((person) => person.uid) }));
}

/** Whoever is in a group here stays in it. One that was made here under the same name is the same group. */
export function bringGroups(store: Store, bookId: number, groups: CarriedGroup[]): void {
  const idOf = store.sql('SELECT id FROM contacts WHERE book_id = ? AND uid = ?').pluck();
  const here = store.contactGroups(bookId);
  // Two groups of the file may share a name too, and never become one.
  const taken = new Set(groups.map(({ uid }) => uid));
  for (const { uid, name, members } of groups) {
    const held =
      here.find((group) => group.uid === uid) ?? here.find((group) => group.name === name && !taken.has(group.uid));
    if (held) taken.add(held.uid);
    const brought = members.map((member) => idOf.get(bookId, member) as number | undefined);
    const memberIds = [...(held ? store.groupMembers(held.id).map(({ id }) => id) : []), ...brought];
    store.putContactGroup({
      bookId,
      uid: held?.uid ?? uid,
      name: held?.name ?? name,
      memberIds: memberIds.filter((id) => id !== undefined),
    });
  }
}
