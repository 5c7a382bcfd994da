import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ContactField, ContactRow } from '../../records.ts';
import { readVcards, writeVcard } from '../../vcard.ts';
import { cardPieces } from '../../vcard-pieces.ts';
import type { Store } from '../index.ts';
import { displayName, type PutContact, readWithCards, writeContact } from './people.ts';

/** Letters written out without a pause. */
const WRITTEN_AT_ONCE = 64 * 1024;

/**
 * Takes in a contacts file. It goes piece by piece, each in a transaction of its own, so that no window waits for a large
 * one. Whatever ends it half-way, the same file can be taken in again: nobody is added twice.
 */
export async function importVcards(
  store: Store,
  bookId: number,
  file: Uint8Array | string,
  onProgress: (share: number) => void = () => {},
): Promise<{ found: number; added: number; updated: number }> {
  const known = store.sql('SELECT id FROM contacts WHERE book_id = ? AND uid = ?').pluck();
  let found = 0;
  let added = 0;
  for (const { text, share } of cardPieces(file)) {
    store.transaction(() => {
      for (const card of readVcards(text)) {
        found += 1;
        const [held] = readWithCards(store, [(known.get(bookId, card.uid) as number | undefined) ?? 0]);
        if (!held) added += 1;
        if (held?.raw_vcard !== card.raw)
          writeContact(store, { ...(held ? broughtUpToDate(held, card) : card), bookId });
      }
    });
    onProgress(share);
    await nextTurn();
  }
  return { found, added, updated: found - added };
}

type Card = Omit<PutContact, 'bookId'>;

/** What was changed here since the person's last card stays as it is here. All else is as the new card says. */
function broughtUpToDate(held: ContactRow, card: Card): Card {
  const [before] = held.raw_vcard === null ? [] : readVcards(held.raw_vcard);
  const newer = (mine: string | null, was: string | null | undefined, theirs: string | null | undefined) =>
    (before ? mine === (was ?? null) : theirs) ? (theirs ?? null) : mine;
  return {
    ...card,
    fullName: newer(held.display_name, before && displayName(before), before ? displayName(card) : card.fullName) ?? '',
    firstName: newer(held.first_name, before?.firstName, card.firstName),
    lastName: newer(held.last_name, before?.lastName, card.lastName),
    organisation: newer(held.organisation, before?.organisation, card.organisation),
    title: newer(held.title, before?.title, card.title),
    note: newer(held.note, before?.note, card.note),
    fields: newerFields(held.fields, before?.fields ?? [], card.fields),
  };
}

function newerFields(mine: ContactField[], before: ContactField[], theirs: ContactField[]): ContactField[] {
  const keyOf = ({ kind, value }: ContactField) => `${kind}:${value}`;
  const [held, old, card] = [mine, before, theirs].map((list) => new Map(list.map((field) => [keyOf(field), field])));
  const kept = mine.flatMap((field) => {
    const was = old?.get(keyOf(field));
    const now = card?.get(keyOf(field));
    if (!now) return was ? [] : [field];
    return field.label === (was?.label ?? null) ? [now] : [field];
  });
  return [...kept, ...theirs.filter((field) => !held?.has(keyOf(field)) && !old?.has(keyOf(field)))];
}

export async function exportVcards(
  store: Store,
  bookId: number | null,
  onProgress: (share: number) => void = () => {},
): Promise<string> {
  const ids = store
    .sql('SELECT id FROM contacts WHERE book_id = coalesce(?, book_id) ORDER BY book_id, id')
    .pluck()
    .all(bookId) as number[];
  let text = '';
  let pausedAt = 0;
  for (const [index, id] of ids.entries()) {
    text += readWithCards(store, [id]).map(writeVcard).join('');
    if (text.length - pausedAt < WRITTEN_AT_ONCE) continue;
    pausedAt = text.length;
    onProgress((index + 1) / ids.length);
    await nextTurn();
  }
  return text;
}
