import type { Store } from '@veltrane/desktop-core';
import type { Mailbox } from '../mailbox/index.ts';
import { type People, peopleIn } from './hide-names.ts';

/** Rows of the address book, and addresses in it. */
const MOST_PEOPLE = 5000;

/** Everybody this computer knows, and who stands in these header values. Read for each request anew. */
export function knownPeople({ store, mailbox }: { store: Store; mailbox: Mailbox }, headers: string[]): People {
  const found = headers.map(peopleIn);
  const names = found.flatMap((people) => people.names);
  const addresses = found.flatMap((people) => people.addresses);
  for (const { id, email } of mailbox.list()) {
    addresses.push(email);
    for (const identity of mailbox.identities(id)) {
      addresses.push(identity.address);
      if (identity.name) names.push(identity.name);
    }
  }
  const contacts = store
    .sql(`SELECT display_name, first_name, last_name FROM contacts LIMIT ${MOST_PEOPLE}`)
    .raw()
    .all() as (string | null)[][];
  names.push(...contacts.flat().filter((name) => name !== null));
  const fields = store
    .sql(`SELECT value FROM contact_fields WHERE kind = 'email' LIMIT ${MOST_PEOPLE}`)
    .pluck()
    .all() as string[];
  addresses.push(...fields);
  return { names, addresses };
}
