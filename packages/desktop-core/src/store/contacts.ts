import type { Store } from './index.ts';

export interface ContactField {
  kind: 'email' | 'tel' | 'adr' | 'url';
  label: string | null;
  value: string;
}

export interface ContactRow {
  id: number;
  book_id: number;
  uid: string;
  display_name: string;
  first_name: string | null;
  last_name: string | null;
  organisation: string | null;
  title: string | null;
  note: string | null;
  raw_vcard: string | null;
  fields: ContactField[];
}

export interface PutContact {
  bookId: number;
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

export function contactBooks(store: Store): { id: number; name: string }[] {
  throw new Error('contactBooks: not built yet');
}

export function findContacts(
  store: Store,
  a: { term: string; bookId?: number | null; limit: number; order?: string },
): ContactRow[] {
  throw new Error('findContacts: not built yet');
}

export function countContacts(store: Store, a: { term: string; bookId?: number | null }): number {
  throw new Error('countContacts: not built yet');
}

export function getContact(store: Store, id: number): ContactRow | null {
  throw new Error('getContact: not built yet');
}

export function putContact(store: Store, c: PutContact): number {
  throw new Error('putContact: not built yet');
}

export function writeContact(store: Store, c: PutContact): number {
  throw new Error('writeContact: not built yet');
}

export function removeContact(store: Store, id: number): boolean {
  throw new Error('removeContact: not built yet');
}

export function duplicateContacts(store: Store, a: { bookId?: number | null }): { address: string; ids: number[] }[] {
  throw new Error('duplicateContacts: not built yet');
}

export function mergeContacts(
  store: Store,
  keepId: number,
  dropIds: number[],
): { merged: number; added: number; cardsLost: number } {
  throw new Error('mergeContacts: not built yet');
}

export function contactGroups(
  store: Store,
  bookId: number,
): { id: number; uid: string; name: string; members: number }[] {
  throw new Error('contactGroups: not built yet');
}

export function groupsFor(store: Store, contactId: number): { id: number; name: string }[] {
  throw new Error('groupsFor: not built yet');
}

export function groupMembers(store: Store, groupId: number): ContactRow[] {
  throw new Error('groupMembers: not built yet');
}

export function putContactGroup(
  store: Store,
  g: { bookId: number; uid?: string | null; name: string; memberIds?: number[] },
): number {
  throw new Error('putContactGroup: not built yet');
}

export function removeContactGroup(store: Store, groupId: number): boolean {
  throw new Error('removeContactGroup: not built yet');
}

export function addToContactGroup(store: Store, groupId: number, contactId: number): boolean {
  throw new Error('addToContactGroup: not built yet');
}

export function removeFromContactGroup(store: Store, groupId: number, contactId: number): boolean {
  throw new Error('removeFromContactGroup: not built yet');
}

export function importVcards(
  store: Store,
  bookId: number,
  text: string,
): { found: number; added: number; updated: number } {
  throw new Error('importVcards: not built yet');
}

export function exportVcards(store: Store, bookId: number | null): string {
  throw new Error('exportVcards: not built yet');
}
