import { setImmediate as nextTurn } from 'node:timers/promises';
import { bareAddress, displayName, justTheAddress, type Store, splitAddresses } from '@veltrane/desktop-core';
import type { SeedResult } from '../../bridge/operations/address-book.ts';
import { isMachine } from '../mailbox/suggest.ts';
import { namesOf } from './names.ts';

export interface LookingThrough {
  /** Tells the folders whose senders are nobody's acquaintances. */
  isSetAside?: (folder: string) => boolean;
  onProgress?: (share: number) => void;
}

interface MailToLookThrough extends LookingThrough {
  accountId: number;
  bookId: number;
}

/** The most people that one press adds. Whoever is written with least is left out. */
const SEED_LIMIT = 500;
/** Messages looked at without a pause. */
const PORTION = 2000;

interface Correspondent {
  messages: number;
  name: string | null;
}

interface Envelope {
  place: number;
  folder: string;
  from_addr: string | null;
  to_addrs: string | null;
  cc_addrs: string | null;
}

/** Adds the people that a mailbox writes with, the most frequent first, and nobody whom the book knows. */
export async function addCorrespondents(store: Store, mail: MailToLookThrough): Promise<SeedResult> {
  const people = await correspondents(store, mail);
  const ranked = [...people].sort(([, one], [, other]) => other.messages - one.messages).slice(0, SEED_LIMIT);
  const { bookId } = mail;
  const added = store.transaction(() => {
    // Somebody whose address was changed here is still the same person.
    const known = store.sql(`
      SELECT 1 FROM contacts WHERE book_id = @bookId AND uid = @uid UNION ALL
      SELECT 1 FROM contact_fields JOIN contacts ON id = contact_id
      WHERE kind = 'email' AND value = @address COLLATE NOCASE AND book_id = @bookId`);
    const strangers = ranked.filter(([address]) => !known.get({ bookId, address, uid: uidOf(address) }));
    for (const [address, { name }] of strangers) {
      store.writeContact({
        bookId,
        uid: uidOf(address),
        fullName: name ?? address,
        ...(name === null ? {} : namesOf(name)),
        fields: [{ kind: 'email', label: null, value: address }],
      });
    }
    return strangers.length;
  });
  return { added, considered: people.size };
}

const uidOf = (address: string): string => `mail:${address}`;

async function correspondents(
  store: Store,
  { accountId, isSetAside = () => false, onProgress = () => {} }: MailToLookThrough,
): Promise<Map<string, Correspondent>> {
  const own = ownAddresses(store);
  const people = new Map<string, Correspondent>();
  const note = (entry: string): void => {
    const address = bareAddress(entry);
    if (!address.includes('@') || own.has(address) || isMachine(address)) return;
    const person = people.get(address) ?? { messages: 0, name: null };
    person.messages += 1;
    person.name ??= nameIn(entry);
    people.set(address, person);
  };
  const last = store.sql('SELECT MAX(rowid) FROM messages').pluck().get() as number | null;
  for (let after = 0, portion: Envelope[]; ; after = portion.at(-1)?.place ?? 0) {
    portion = store
      .sql(`
        SELECT rowid AS place, folder, from_addr, to_addrs, cc_addrs FROM messages NOT INDEXED
        WHERE account_id = ? AND rowid > ? ORDER BY rowid LIMIT ${PORTION}`)
      .all(accountId, after) as Envelope[];
    if (portion.length === 0) return people;
    for (const { folder, from_addr: from, to_addrs: to, cc_addrs: cc } of portion) {
      if (isSetAside(folder)) continue;
      // By sender, so that mail sent from any of the person's addresses counts as theirs.
      const isOwn = own.has(bareAddress(from));
      for (const entry of isOwn ? splitAddresses([to ?? '', cc ?? '']) : [from ?? '']) note(entry);
    }
    onProgress((portion.at(-1)?.place ?? 0) / (last ?? 1));
    await nextTurn();
  }
}

/** Of every mailbox here, with what each can send as. */
export function ownAddresses(store: Store): Set<string> {
  const written = store.sql('SELECT email FROM accounts UNION SELECT address FROM account_aliases').pluck().all();
  return new Set((written as string[]).map(bareAddress));
}

function nameIn(entry: string): string | null {
  const name = displayName(entry);
  return name === justTheAddress(entry) ? null : name;
}
