import type { ContactField, ContactRow, ListedContact } from '@veltrane/desktop-core/records';
import { idOrNull, ifSent, listOf, number, record, type ShapesOf, text, textOrNull, wordOf } from './shapes.ts';

export type ContactOrder = 'name' | 'surname' | 'company' | 'changed';

export interface ContactSearchResult {
  people: ListedContact[];
  /** Everybody who matches, shown or not. */
  total: number;
  shownAtMost: number;
  /** People of the book who lie on damaged parts of the file. */
  unreadable?: number;
}

/** Of the names and texts, what is left out stays as stored and what is null is cleared. */
export interface ContactInput {
  /** Null makes a new person. */
  id: number | null;
  uid?: string | null;
  bookId?: number | null;
  /** How the person is shown. */
  fullName: string;
  firstName?: string | null;
  lastName?: string | null;
  organisation?: string | null;
  title?: string | null;
  note?: string | null;
  /** Replaces the whole list. */
  fields: ContactField[];
}

export interface ContactGroup {
  id: number;
  uid: string;
  name: string;
  members: number;
}

export interface GroupInput {
  /** Null makes a new group. */
  id: number | null;
  bookId?: number | null;
  name: string;
  /** Left out, the members stay; an empty list empties the group. */
  memberIds?: number[];
}

export interface GroupMember {
  id: number;
  name: string;
  /** Null: the person has no email address. */
  address: string | null;
}

/** People who share an email address. */
export interface DuplicateSet {
  address: string;
  people: {
    id: number;
    name: string;
    organisation: string | null;
    title: string | null;
    fields: number;
    hasNote: boolean;
    /** The card that the person was imported from is kept. */
    hasCard: boolean;
  }[];
}

export interface MergeResult {
  merged: number;
  /** Details that the kept person gained. */
  added: number;
  /** A person keeps one imported card at most. */
  cardsLost: number;
}

export interface SeedResult {
  added: number;
  considered: number;
}

export interface VcardImportResult {
  found: number;
  added: number;
  updated: number;
}

/** Without a book, what concerns one book means the first. */
export interface AddressBookOperations {
  contactBooks(): { id: number; name: string }[];
  /** Without a book: in all of them. */
  findContacts(words: string, bookId?: number | null, order?: ContactOrder): ContactSearchResult;
  contact(id: number): (ContactRow & { groups: { id: number; name: string }[] }) | null;
  saveContact(contact: ContactInput): { id: number };
  removeContact(id: number): { removed: boolean };

  /** `bookId` is the book they are from. */
  contactGroups(bookId?: number | null): { groups: ContactGroup[]; bookId: number };
  groupMembers(groupId: number): { people: GroupMember[] };
  saveGroup(group: GroupInput): { id: number };
  /** Its people stay. */
  removeGroup(groupId: number): { removed: boolean };
  addToGroup(groupId: number, contactId: number): { added: boolean };
  removeFromGroup(groupId: number, contactId: number): { removed: boolean };

  /** Without a book: over all of them. */
  duplicateContacts(bookId?: number | null): { groups: DuplicateSet[] };
  /** Folds the others into the one that is kept. It cannot be undone. */
  mergeContacts(keepId: number, otherIds: number[]): MergeResult;
  /** Adds the people that the mailbox writes with, the most frequent first. */
  seedContacts(accountId: number, bookId?: number | null): SeedResult;
  importContacts(bookId?: number | null): VcardImportResult | { cancelled: true };
  /** Without a book: all of them. */
  exportContacts(
    bookId?: number | null,
  ): { saved: true; path: string; cards: number; unreadable?: number } | { cancelled: true };
}

/** Far more than any card holds: saving a person must not cost them a number. */
const MOST_FIELDS = 1000;

const contactField = record<ContactField>({
  kind: wordOf(['email', 'tel', 'adr', 'url'], 'email'),
  label: textOrNull,
  value: text,
});

export const addressBookOperations: ShapesOf<AddressBookOperations> = {
  contactBooks: [],
  findContacts: [text, idOrNull, wordOf(['name', 'surname', 'company', 'changed'], 'name')],
  contact: [number],
  saveContact: [
    record<ContactInput>({
      id: idOrNull,
      uid: textOrNull,
      bookId: idOrNull,
      fullName: text,
      firstName: ifSent(textOrNull),
      lastName: ifSent(textOrNull),
      organisation: ifSent(textOrNull),
      title: ifSent(textOrNull),
      note: ifSent(textOrNull),
      fields: listOf(contactField, MOST_FIELDS),
    }),
  ],
  removeContact: [number],
  contactGroups: [idOrNull],
  groupMembers: [number],
  saveGroup: [
    record<GroupInput>({
      id: idOrNull,
      bookId: idOrNull,
      name: text,
      memberIds: (value) => (Array.isArray(value) ? value.map(Number) : undefined),
    }),
  ],
  removeGroup: [number],
  addToGroup: [number, number],
  removeFromGroup: [number, number],
  duplicateContacts: [idOrNull],
  mergeContacts: [number, listOf(number)],
  seedContacts: [number, idOrNull],
  importContacts: [idOrNull],
  exportContacts: [idOrNull],
};
