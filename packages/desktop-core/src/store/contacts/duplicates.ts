/*
 * Finds people who share an email address, and folds several people into one. The search only
 * reads and gives sets of ids. The merge gathers what everybody involved knows, writes it over the
 * kept person, hands on the group memberships and then deletes the others, all in one transaction.
 */
import type { ContactField, ContactRow } from '../../records.ts';
import { Refusal } from '../../refusal.ts';
import type { Store } from '../index.ts';
import { getContact, removeContact, writeContact } from './people.ts';

/** People who share an email address, the one stored first leading. */
export function duplicateContacts(store: Store, a: { bookId?: number | null }): { address: string; ids: number[] }[] {
  const held = store
    .sql(
      `SELECT contacts.id, value FROM contacts JOIN contact_fields ON contact_id = contacts.id
       WHERE kind = 'email' AND book_id = coalesce(?, book_id) ORDER BY contacts.id`,
    )
    .all(a.bookId ?? null) as { id: number; value: string }[];
  const people = new Map<string, Set<number>>();
  for (const { id, value } of held) {
    const address = value.trim().toLowerCase();
    const sharing = people.get(address);
    if (sharing) sharing.add(id);
    else people.set(address, new Set([id]));
  }
  // The same people sharing a second address are one set still.
  const sets = new Map<string, { address: string; ids: number[] }>();
  // Rows came in the order of ids, so each set is ascending and its joined ids can be its key: 3
  // and 7 sharing two addresses give "3,7" twice, and only the first is reported.
  for (const [address, sharing] of people) {
    const ids = [...sharing];
    if (ids.length > 1 && !sets.has(ids.join())) sets.set(ids.join(), { address, ids });
  }
  return [...sets.values()];
}

/** Opens its own transaction. Cannot be undone. */
export function mergeContacts(
  store: Store,
  keepId: number,
  dropIds: number[],
): { merged: number; added: number; cardsLost: number } {
  return store.transaction(() => {
    const kept = getContact(store, keepId);
    if (!kept) throw new Refusal('NO_CONTACT', 'That person is no longer in the address book.');
    // Repeated ids, the kept one and those already gone fall out. Were the kept id let through,
    // the loop below would delete the person just written.
    const dropped = [...new Set(dropIds)]
      .filter((id) => id !== keepId)
      .map((id) => getContact(store, id))
      .filter((person) => person !== null);
    if (dropped.length === 0) return { merged: 0, added: 0, cardsLost: 0 };

    const everybody = [kept, ...dropped];
    const fields = distinctFields(everybody);
    const notes = distinctNotes(everybody);
    // The kept person leads, so the first card is theirs if they have one. A row holds a single
    // card.
    const cards = everybody.map((person) => person.raw_vcard).filter((card) => card !== null);
    const first = (column: 'organisation' | 'title') => everybody.find((person) => person[column])?.[column];
    writeContact(store, {
      bookId: kept.book_id,
      uid: kept.uid,
      fullName: kept.display_name,
      firstName: kept.first_name,
      lastName: kept.last_name,
      organisation: first('organisation'),
      title: first('title'),
      note: notes.join('\n\n'),
      raw: cards[0],
      fields,
    });
    // Memberships have to be copied before removeContact, which deletes them.
    for (const { id } of dropped) {
      store
        .sql(
          `INSERT OR IGNORE INTO contact_group_members (group_id, contact_id)
           SELECT group_id, ? FROM contact_group_members WHERE contact_id = ?`,
        )
        .run(keepId, id);
      removeContact(store, id);
    }
    // From 2 fields and a note to 5 fields and 2 notes, `added` is 3 + 2 - 1 = 4. An organisation
    // or title taken over is not counted.
    return {
      merged: dropped.length,
      added: fields.length - kept.fields.length + notes.length - (kept.note ? 1 : 0),
      cardsLost: Math.max(cards.length - 1, 0),
    };
  });
}

/** The kept person's own all stay, then whatever the others know beyond them. */
function distinctFields([kept, ...dropped]: ContactRow[]): ContactField[] {
  // A copy, because mergeContacts still needs the old length of kept.fields to count what was
  // added.
  const fields = [...(kept?.fields ?? [])];
  const known = new Set(fields.map(sameness));
  for (const field of dropped.flatMap((person) => person.fields)) {
    if (known.has(sameness(field))) continue;
    known.add(sameness(field));
    fields.push(field);
  }
  return fields;
}

/** "020 7946 0958" and "(020) 7946-0958" are one number. */
function sameness({ kind, value }: ContactField): string {
  // The label plays no part: the same number under another label is not added again, and the first
  // label stays.
  return `${kind}:${kind === 'tel' ? value.replace(/[\s()./-]/g, '') : value.trim().toLowerCase()}`;
}

function distinctNotes(people: ContactRow[]): string[] {
  const notes: string[] = [];
  for (const { note } of people) {
    if (note && !notes.some((other) => other.includes(note.trim()))) notes.push(note);
  }
  return notes;
}
