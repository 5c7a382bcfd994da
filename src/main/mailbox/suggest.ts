import { bareAddress, fromHeader, splitAddresses } from '@veltrane/desktop-core';
import type { AddressSuggestion } from '../../bridge/operations/identities.ts';
import { folders } from './folders.ts';
import type { Mailbox } from './index.ts';

export type { AddressSuggestion };

interface Tally {
  display: string;
  /** Messages the address was seen on. */
  count: number;
  last: number;
  inBook: boolean;
  /** As it stands on the mail that this address sent. Empty: the person wrote to it, or keeps it in the book. */
  onlyFrom: string[];
}

const USUAL_LIMIT = 8;
const MOST = 50;
const MOST_FROM_BOOK = 50;
const DAY_MS = 86_400_000;
/** Being in the address book is worth about a fortnight. */
const IN_THE_BOOK = 65;
/** Machines, as they are named before the "@". */
const MACHINE = /(?:^|[-_.+])(?:no|do[-_.]?not)[-_.]?reply(?:$|[-_.+])|^(?:bounce|mailer-daemon|postmaster)$/i;

/** Nobody means to write to these. */
export const isMachine = (address: string): boolean => MACHINE.test(address.slice(0, address.lastIndexOf('@')));

/** People to write to, best first: when they were last in touch decides, how often breaks near ties. */
export function contacts(mailbox: Mailbox, accountId: number, prefix: string, limit: number): AddressSuggestion[] {
  const needle = prefix.trim().toLowerCase();
  const people = new People(mailbox.identities(accountId).map(({ address }) => bareAddress(address)));
  noteCorrespondents(people, mailbox, accountId);
  noteAddressBook(people, mailbox, needle);
  const now = Date.now();
  const ranked = [...people.tallies]
    .filter(([, { display }]) => display.toLowerCase().includes(needle))
    .map(([address, tally]) => ({ address, tally, score: scoreOf(tally, now) }))
    .sort((one, other) => other.score - one.score);
  const isUnwanted = senderOfJunk(mailbox, accountId);
  const most = Math.min(Math.max(limit || USUAL_LIMIT, 1), MOST);
  const best: AddressSuggestion[] = [];
  for (const { address, tally } of ranked) {
    if (best.length === most) break;
    if (!isUnwanted(tally)) best.push({ address, display: tally.display });
  }
  return best;
}

/** Tells who is known by nothing but mail in Junk. Asked of the best alone, since it reads their messages. */
function senderOfJunk(mailbox: Mailbox, accountId: number): (tally: Tally) => boolean {
  const junk = folders(mailbox, accountId).filter(({ kind }) => kind === 'junk');
  const elsewhere = mailbox.store.sql(`
    SELECT 1 FROM messages INDEXED BY messages_people
    WHERE account_id = ? AND from_addr = ? AND folder NOT IN (SELECT value FROM json_each(?)) LIMIT 1`);
  const names = JSON.stringify(junk.map(({ name }) => name));
  return ({ onlyFrom }) =>
    junk.length > 0 &&
    onlyFrom.length > 0 &&
    onlyFrom.every((written) => elsewhere.get(accountId, written, names) === undefined);
}

function scoreOf({ count, last, inBook }: Tally, now: number): number {
  const days = Math.max(0, now - last) / DAY_MS;
  return 1000 / (1 + days) + Math.log(1 + count) + (inBook ? IN_THE_BOOK : 0);
}

class People {
  readonly tallies = new Map<string, Tally>();
  readonly #own: ReadonlySet<string>;

  constructor(own: string[]) {
    this.#own = new Set(own);
  }

  note(written: string, date: number | null, count: number): Tally | null {
    const display = written.trim();
    const address = bareAddress(display);
    if (!address.includes('@') || this.#own.has(address) || isMachine(address)) return null;
    const tally = this.tallies.get(address) ?? { display, count: 0, last: 0, inBook: false, onlyFrom: [] };
    tally.count += count;
    tally.last = Math.max(tally.last, date ?? 0);
    if (!tally.display.includes('<') && display.includes('<')) tally.display = display;
    this.tallies.set(address, tally);
    return tally;
  }

  isOwn(written: string): boolean {
    return this.#own.has(bareAddress(written));
  }
}

/** A sender may write any date, and one from the future would keep them at the top for years. */
const LAST = 'MAX(date_utc) FILTER (WHERE date_utc < @tomorrow) AS last';

function noteCorrespondents(people: People, { store }: Mailbox, accountId: number): void {
  const asked = { accountId, tomorrow: Date.now() + DAY_MS };
  // An index holds these columns in this order, so that not even a hundred thousand messages slow the typing down.
  const senders = store
    .sql(`
      SELECT from_addr, COUNT(*) AS count, ${LAST} FROM messages
      WHERE account_id = @accountId AND from_addr <> '' GROUP BY from_addr`)
    .all(asked) as { from_addr: string; count: number; last: number | null }[];
  for (const { from_addr, count, last } of senders) people.note(from_addr, last, count)?.onlyFrom.push(from_addr);

  // By sender and not by the stored direction, so that mail sent from any of the person's addresses counts.
  const recipients = store.sql(`
    SELECT to_addrs, cc_addrs, COUNT(*) AS count, ${LAST} FROM messages
    WHERE account_id = @accountId AND from_addr = @from_addr GROUP BY to_addrs, cc_addrs`);
  for (const { from_addr } of senders.filter((sender) => people.isOwn(sender.from_addr))) {
    const groups = recipients.all({ ...asked, from_addr }) as {
      to_addrs: string | null;
      cc_addrs: string | null;
      count: number;
      last: number | null;
    }[];
    for (const { to_addrs, cc_addrs, count, last } of groups) {
      for (const address of [...splitAddresses(to_addrs), ...splitAddresses(cc_addrs)]) {
        const tally = people.note(address, last, count);
        if (tally) tally.onlyFrom = [];
      }
    }
  }
}

function noteAddressBook(people: People, { store }: Mailbox, needle: string): void {
  for (const person of store.findContacts({ term: needle, limit: MOST_FROM_BOOK }).people) {
    for (const { kind, value } of person.fields) {
      if (kind !== 'email' || value === '') continue;
      const tally = people.note(fromHeader(value, person.display_name), 0, 0);
      if (tally) Object.assign(tally, { inBook: true, onlyFrom: [] });
    }
  }
}
