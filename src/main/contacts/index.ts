import type { ContactRow, PutContact, Store } from '@veltrane/desktop-core';
import type {
  ContactGroup,
  ContactInput,
  ContactOrder,
  ContactSearchResult,
  DuplicateSet,
  GroupInput,
  GroupMember,
  MergeResult,
  SeedResult,
  VcardImportResult,
} from '../../bridge/operations/address-book.ts';
import { bringGroups, type CarriedGroup } from './carried-groups.ts';
import { addCorrespondents, type LookingThrough } from './from-mail.ts';
import { type HeldNames, namesOf } from './names.ts';

/** A list of everybody is of no use to anybody; how many there are is said beside it. */
const SHOWN_AT_MOST = 200;

/** The address book. Wherever a book is needed and none is named, the first is meant. */
export class Contacts {
  readonly #store: Store;
  readonly #log: (...words: unknown[]) => void;

  constructor({ store, log = () => {} }: { store: Store; log?: (...words: unknown[]) => void }) {
    this.#store = store;
    this.#log = log;
  }

  books(): { id: number; name: string }[] {
    return this.#store.contactBooks();
  }

  #book(bookId: number | null | undefined): number {
    return bookId || (this.books()[0]?.id ?? 0);
  }

  /** Without a book: in all of them. */
  find(term: string, bookId: number | null = null, order: ContactOrder = 'name'): ContactSearchResult {
    return this.#store.leniently((store, { contacts: unreadable }) => ({
      ...store.findContacts({ term, bookId, limit: SHOWN_AT_MOST, order }),
      shownAtMost: SHOWN_AT_MOST,
      ...(unreadable > 0 && { unreadable }),
    }));
  }

  get(id: number): (ContactRow & { groups: { id: number; name: string }[] }) | null {
    const person = this.#store.getContact(id);
    return person && { ...person, groups: this.#store.groupsFor(id) };
  }

  /** What the input does not name stays as it is stored, the imported card always. */
  save(input: ContactInput): { id: number } {
    const held = input.id === null ? null : this.#store.getContact(input.id);
    const fullName = input.fullName.trim();
    const before = heldNames(held);
    const names = fullName === before.fullName ? before : namesOf(fullName, before);
    const { firstName = names.firstName, lastName = names.lastName } = input;
    const { organisation = held?.organisation, title = held?.title, note = held?.note } = input;
    const person: PutContact = {
      bookId: held?.book_id ?? this.#book(input.bookId),
      uid: held?.uid ?? input.uid,
      fullName,
      ...{ firstName, lastName, organisation, title, note },
      raw: held?.raw_vcard,
      fields: input.fields
        .map(({ kind, label, value }) => ({ kind, label: label || null, value: value.trim() }))
        .filter(({ value }) => value !== ''),
    };
    return { id: this.#store.putContact(person) };
  }

  remove(id: number): { removed: boolean } {
    return { removed: this.#store.removeContact(id) };
  }

  groups(bookId: number | null = null): { groups: ContactGroup[]; bookId: number } {
    const book = this.#book(bookId);
    return { groups: this.#store.leniently((store) => store.contactGroups(book)), bookId: book };
  }

  groupMembers(groupId: number): { people: GroupMember[] } {
    const people = this.#store.groupMembers(groupId).map(({ id, display_name: name, fields }) => ({
      id,
      name,
      address: fields.find(({ kind }) => kind === 'email')?.value ?? null,
    }));
    return { people };
  }

  saveGroup({ id, bookId, name, memberIds }: GroupInput): { id: number } {
    // What tells two groups apart is never taken from a page, which could fold them into one.
    const held = this.#store.sql('SELECT uid, book_id FROM contact_groups WHERE id = ?').get(id) as
      | { uid: string; book_id: number }
      | undefined;
    const group = { bookId: held?.book_id ?? this.#book(bookId), uid: held?.uid, name, memberIds };
    return { id: this.#store.putContactGroup(group) };
  }

  removeGroup(groupId: number): { removed: boolean } {
    return { removed: this.#store.removeContactGroup(groupId) };
  }

  bringGroups(groups: CarriedGroup[]): void {
    bringGroups(this.#store, this.#book(null), groups);
  }

  addToGroup(groupId: number, contactId: number): { added: boolean } {
    return { added: this.#store.addToContactGroup(groupId, contactId) };
  }

  removeFromGroup(groupId: number, contactId: number): { removed: boolean } {
    return { removed: this.#store.removeFromContactGroup(groupId, contactId) };
  }

  /** Without a book: over all of them. */
  duplicates(bookId: number | null = null): { groups: DuplicateSet[] } {
    const sets = this.#store.duplicateContacts({ bookId });
    const rows = this.#store
      .sql(`
        SELECT id, display_name AS name, organisation, title,
          (SELECT COUNT(*) FROM contact_fields WHERE contact_id = contacts.id) AS fields,
          trim(coalesce(note, ''), char(9, 10, 13, 32)) <> '' AS hasNote, raw_vcard IS NOT NULL AS hasCard
        FROM contacts WHERE id IN (SELECT value FROM json_each(?))`)
      .all(JSON.stringify(sets.flatMap(({ ids }) => ids))) as (Omit<Duplicate, 'hasNote' | 'hasCard'> & {
      hasNote: number;
      hasCard: number;
    })[];
    const people = new Map(
      rows.map((row) => [row.id, { ...row, hasNote: row.hasNote === 1, hasCard: row.hasCard === 1 }]),
    );
    return {
      groups: sets.map(({ address, ids }) => ({ address, people: ids.flatMap((id) => people.get(id) ?? []) })),
    };
  }

  /** It cannot be undone. */
  mergePeople(keepId: number, dropIds: number[] = []): MergeResult {
    return this.#store.mergeContacts(keepId, dropIds);
  }

  /** Adds the people that a mailbox writes with. */
  async seedFromMail(accountId: number, bookId: number | null = null, how: LookingThrough = {}): Promise<SeedResult> {
    const result = await addCorrespondents(this.#store, { accountId, bookId: this.#book(bookId), ...how });
    this.#log(`seeded ${result.added} contacts from mail`);
    return result;
  }

  importText(
    bookId: number | null,
    text: Uint8Array | string,
    onProgress?: (share: number) => void,
  ): Promise<VcardImportResult> {
    return this.#store.importVcards(this.#book(bookId), text, onProgress);
  }

  /** People who lie on damaged parts of the file: no list and no copy has them. */
  unreadable(): number {
    return this.#store.unreadable().contacts;
  }

  /** Without a book: of all of them. */
  exportText(bookId: number | null = null, onProgress?: (share: number) => void): Promise<string> {
    return this.#store.leniently((store) => store.exportVcards(bookId, onProgress));
  }
}

const heldNames = (person: ContactRow | null): HeldNames => ({
  fullName: person?.display_name ?? '',
  firstName: person?.first_name ?? null,
  lastName: person?.last_name ?? null,
});

type Duplicate = DuplicateSet['people'][number];
