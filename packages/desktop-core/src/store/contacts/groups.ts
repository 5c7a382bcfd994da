/*
 * Keeps named groups of people within an address book: lists them, writes them and changes who
 * belongs. Membership is a table of pairs, group and person, so a person can be in several groups,
 * and deleting a group leaves its people stored. Queries here settle who is listed and in what
 * order; the people themselves are read by readContacts.
 */
import { randomUUID } from 'node:crypto';
import type { ListedContact } from '../../records.ts';
import type { Store } from '../index.ts';
import { readContacts } from './people.ts';

export function contactGroups(
  store: Store,
  bookId: number,
): { id: number; uid: string; name: string; members: number }[] {
  // Counting in a subquery keeps a group without members in the list, with 0.
  return store
    .sql(
      `SELECT id, uid, name, (
         SELECT count(*) FROM contact_group_members AS member JOIN contacts ON contacts.id = member.contact_id
         WHERE member.group_id = contact_groups.id
       ) AS members
       FROM contact_groups WHERE book_id = ? ORDER BY name COLLATE NOCASE, id`,
    )
    .all(bookId) as { id: number; uid: string; name: string; members: number }[];
}

export function groupsFor(store: Store, contactId: number): { id: number; name: string }[] {
  return store
    .sql(
      `SELECT id, name FROM contact_group_members JOIN contact_groups ON id = group_id
       WHERE contact_id = ? ORDER BY name COLLATE NOCASE, id`,
    )
    .all(contactId) as { id: number; name: string }[];
}

export function groupMembers(store: Store, groupId: number): ListedContact[] {
  const ids = store
    .sql(
      `SELECT id FROM contact_group_members JOIN contacts ON id = contact_id
       WHERE group_id = ? ORDER BY display_name COLLATE NOCASE, id`,
    )
    .pluck()
    .all(groupId) as number[];
  // readContacts keeps the order of the ids, so the sorting done in the query above survives.
  return readContacts(store, ids);
}

/** Opens its own transaction. Without `memberIds` the members stay as they are. */
export function putContactGroup(
  store: Store,
  g: { bookId: number; uid?: string | null; name: string; memberIds?: number[] },
): number {
  return store.transaction(() => {
    // A known uid renames its group and keeps the id; a missing or empty one gets a fresh uid and
    // so makes a new group. DO UPDATE also makes RETURNING give the id in both cases.
    const { id } = store
      .sql(
        `INSERT INTO contact_groups (book_id, uid, name) VALUES (?, ?, ?)
         ON CONFLICT (book_id, uid) DO UPDATE SET name = excluded.name RETURNING id`,
      )
      .get(g.bookId, g.uid || randomUUID(), g.name) as { id: number };
    // An empty list is still a list: it removes every member. Only leaving `memberIds` out keeps
    // them.
    if (g.memberIds) {
      store.sql('DELETE FROM contact_group_members WHERE group_id = ?').run(id);
      for (const contactId of g.memberIds) addToContactGroup(store, id, contactId);
    }
    return id;
  });
}

export function removeContactGroup(store: Store, groupId: number): boolean {
  return store.atomic(() => {
    store.sql('DELETE FROM contact_group_members WHERE group_id = ?').run(groupId);
    return store.sql('DELETE FROM contact_groups WHERE id = ?').run(groupId).changes > 0;
  });
}

export function addToContactGroup(store: Store, groupId: number, contactId: number): boolean {
  // The SELECT yields a row only if both the group and the person exist. An unknown id therefore
  // inserts nothing and gives false, as does somebody who is already a member.
  const added = store
    .sql(
      `INSERT OR IGNORE INTO contact_group_members (group_id, contact_id)
       SELECT contact_groups.id, contacts.id FROM contact_groups, contacts
       WHERE contact_groups.id = ? AND contacts.id = ?`,
    )
    .run(groupId, contactId);
  return added.changes > 0;
}

export function removeFromContactGroup(store: Store, groupId: number, contactId: number): boolean {
  const removed = store
    .sql('DELETE FROM contact_group_members WHERE group_id = ? AND contact_id = ?')
    .run(groupId, contactId);
  return removed.changes > 0;
}
