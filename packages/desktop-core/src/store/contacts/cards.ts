import { readVcards, writeVcard } from '../../vcard.ts';
import type { Store } from '../index.ts';
import { readContacts, writeContact } from './people.ts';

/** People read from the store at a time: with photographs, a whole book of cards is large. */
const EXPORTED_AT_ONCE = 500;

/** Opens its own transaction: a file is taken in whole or not at all. */
export function importVcards(
  store: Store,
  bookId: number,
  text: string,
): { found: number; added: number; updated: number } {
  const cards = readVcards(text);
  return store.transaction(() => {
    const known = store.sql('SELECT 1 FROM contacts WHERE book_id = ? AND uid = ?');
    let added = 0;
    for (const card of cards) {
      if (!known.get(bookId, card.uid)) added += 1;
      writeContact(store, { ...card, bookId });
    }
    return { found: cards.length, added, updated: cards.length - added };
  });
}

export function exportVcards(store: Store, bookId: number | null): string {
  const ids = store
    .sql('SELECT id FROM contacts WHERE book_id = coalesce(?, book_id) ORDER BY book_id, id')
    .pluck()
    .all(bookId) as number[];
  let text = '';
  for (let start = 0; start < ids.length; start += EXPORTED_AT_ONCE) {
    const people = readContacts(store, ids.slice(start, start + EXPORTED_AT_ONCE));
    text += people.map(writeVcard).join('');
  }
  return text;
}
