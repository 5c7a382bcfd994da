/*
 * Stores and reads the people of the address books. A person is one row in `contacts` plus ordered
 * rows in `contact_fields`, and a write replaces both together. writeContact does that work for
 * putContact here, and for imports and merges inside their own transactions. Reading goes through
 * readContacts, to which readWithCards adds the imported card.
 */
import { randomUUID } from 'node:crypto';
import type { ContactField, ContactRow, ListedContact } from '../../records.ts';
import type { Store } from '../index.ts';

/**
 * The whole person, not a change to one: an optional part left out is stored as null, even over an
 * existing value. An edit must therefore pass everything that should stay, `raw` included.
 */
export interface PutContact {
  bookId: number;
  /**
   * Together with the book this decides which row is written. Without it a new person is added.
   */
  uid?: string | null;
  fullName: string;
  firstName?: string | null;
  lastName?: string | null;
  organisation?: string | null;
  title?: string | null;
  note?: string | null;
  raw?: string | null;
  fields: ContactField[];
}

/** Always one at least. The first is the default. */
export function contactBooks(store: Store): { id: number; name: string }[] {
  const read = () =>
    store.sql('SELECT id, name FROM contact_books ORDER BY id').all() as { id: number; name: string }[];
  const books = read();
  if (books.length > 0) return books;
  store.sql("INSERT INTO contact_books (name) VALUES ('Contacts')").run();
  return read();
}

export function getContact(store: Store, id: number): ContactRow | null {
  return readWithCards(store, [id])[0] ?? null;
}

/** In the order of the ids. Whoever is gone is left out. */
export function readContacts(store: Store, ids: number[]): ListedContact[] {
  // The ids travel as one JSON array, so the same statement serves any number of them. The key
  // that json_each gives is the index in the array: for [9, 4], person 9 comes first.
  const wanted = JSON.stringify(ids);
  const people = store
    .sql(
      `SELECT contacts.id, book_id, uid, display_name, first_name, last_name, organisation, title, note
       FROM json_each(?) AS wanted JOIN contacts ON contacts.id = wanted.value ORDER BY wanted.key`,
    )
    .all(wanted) as Omit<ListedContact, 'fields'>[];
  const fields = store
    .sql(
      `SELECT contact_id, kind, label, value FROM contact_fields
       WHERE contact_id IN (SELECT value FROM json_each(?)) ORDER BY contact_id, position, rowid`,
    )
    .all(wanted) as (ContactField & { contact_id: number })[];
  const byPerson = Map.groupBy(fields, (field) => field.contact_id);
  return people.map((person) => ({
    ...person,
    fields: (byPerson.get(person.id) ?? []).map(({ kind, label, value }) => ({ kind, label, value })),
  }));
}

/** With the cards that they were imported from. */
export function readWithCards(store: Store, ids: number[]): ContactRow[] {
  const card = store.sql('SELECT raw_vcard FROM contacts WHERE id = ?').pluck();
  return readContacts(store, ids).map((person) => ({ ...person, raw_vcard: card.get(person.id) as string | null }));
}

/** Opens its own transaction. */
export function putContact(store: Store, c: PutContact): number {
  return store.transaction(() => writeContact(store, c));
}

export function writeContact(store: Store, c: PutContact): number {
  return store.atomic(() => {
    const id = writePerson(store, c);
    // Old fields go first, so one missing from the new list is gone afterwards. The index in that
    // list becomes the position by which readContacts sorts.
    store.sql('DELETE FROM contact_fields WHERE contact_id = ?').run(id);
    const add = store.sql(
      'INSERT INTO contact_fields (contact_id, kind, label, value, position) VALUES (?, ?, ?, ?, ?)',
    );
    for (const [position, { kind, label, value }] of c.fields.entries()) {
      add.run(id, kind, label || null, value, position);
    }
    return id;
  });
}

/**
 * On a known uid the row is updated in place, so its id and the group memberships that point to it
 * hold. If the newest change is at 1000 and the clock says 900, this one gets 1001.
 */
function writePerson(store: Store, c: PutContact): number {
  // Every change gets an instant of its own, so that "newest change first" holds for changes made in one moment.
  const { id } = store
    .sql(
      `INSERT INTO contacts
         (book_id, uid, display_name, first_name, last_name, organisation, title, note, raw_vcard, changed_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, max(?, (SELECT coalesce(max(changed_at), 0) + 1 FROM contacts)))
       ON CONFLICT (book_id, uid) DO UPDATE SET
         display_name = excluded.display_name, first_name = excluded.first_name, last_name = excluded.last_name,
         organisation = excluded.organisation, title = excluded.title, note = excluded.note,
         raw_vcard = excluded.raw_vcard, changed_at = excluded.changed_at
       RETURNING id`,
    )
    .get(
      c.bookId,
      c.uid || randomUUID(),
      displayName(c),
      c.firstName || null,
      c.lastName || null,
      c.organisation || null,
      c.title || null,
      c.note || null,
      c.raw || null,
      Date.now(),
    ) as { id: number };
  return id;
}

/** What somebody is called: by their name, else by whatever is known of them. */
export function displayName(c: Omit<PutContact, 'bookId'>): string {
  // Blank text counts as missing at each step: without a full name, first name or organisation, a
  // last name "Berg" gives "Berg". Imports compare stored names with what this gives for the
  // previous card, so under a changed rule untouched names would look edited.
  const fullName = c.fullName.trim();
  if (fullName !== '') return fullName;
  const parts = [c.firstName, c.lastName].filter(Boolean).join(' ');
  const reach = (kind: string) => c.fields.find((field) => field.kind === kind)?.value;
  return parts || c.organisation || reach('email') || reach('tel') || c.fields[0]?.value || 'No name';
}

export function removeContact(store: Store, id: number): boolean {
  // Fields and memberships go along with the person. The answer comes from the last statement
  // alone: false if nobody had this id.
  return store.atomic(() => {
    store.sql('DELETE FROM contact_fields WHERE contact_id = ?').run(id);
    store.sql('DELETE FROM contact_group_members WHERE contact_id = ?').run(id);
    return store.sql('DELETE FROM contacts WHERE id = ?').run(id).changes > 0;
  });
}
