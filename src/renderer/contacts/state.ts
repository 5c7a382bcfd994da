import type { ContactField } from '@veltrane/desktop-core/records';
import type { ContactGroup, DuplicateSet, GroupMember } from '../../bridge/operations/address-book.ts';

/** What the address book view knows. One object for the page's life: checks read it as `VtrContacts.state`. */
export const people = {
  /** Whose card is shown. */
  picked: null as number | null,
  groups: [] as ContactGroup[],
  /** The groups that whoever is shown is in. */
  memberOf: [] as number[],
  /** The group whose card is shown. */
  openGroup: null as { id: number; name: string; members: GroupMember[] } | null,
  /** The default book. */
  bookId: null as number | null,
  dupes: [] as DuplicateSet[],
  /** In the editor. Null for a new person. */
  editing: null as { id: number; uid: string; bookId: number } | null,
  /** The editor's, those left empty included. */
  fields: [] as ContactField[],
};

/** In the order in which they are offered. */
export const KINDS: Readonly<Record<ContactField['kind'], string>> = {
  email: 'Email',
  tel: 'Phone',
  adr: 'Address',
  url: 'Website',
};

export const emailOf = (fields: readonly ContactField[]): string | null =>
  fields.find(({ kind }) => kind === 'email')?.value ?? null;
