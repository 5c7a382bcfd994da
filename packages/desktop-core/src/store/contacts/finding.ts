import type { ListedContact } from '../../records.ts';
import type { Store } from '../index.ts';
import { readContacts } from './people.ts';

interface Candidate {
  id: number;
  display_name: string;
  first_name: string | null;
  last_name: string | null;
  organisation: string | null;
  changed_at: number;
}

interface ContactAsk {
  term: string;
  bookId?: number | null;
}

/** Capitals do not count. Accents do, but sort beside their plain letter, which SQLite cannot do. */
const names = new Intl.Collator(undefined, { sensitivity: 'accent' });

/** `total` is how many match, of whom the first are given. */
export function findContacts(
  store: Store,
  a: ContactAsk & { limit: number; order?: string },
): { people: ListedContact[]; total: number } {
  const found = matching(store, a);
  const first = firstInOrder(found, a.order ?? 'name', Math.max(a.limit, 0));
  return {
    people: readContacts(
      store,
      first.map(({ id }) => id),
    ),
    total: found.length,
  };
}

/** Compared here and not in SQL, which knows the capitals of plain ASCII only: "müller" must find "MÜLLER". */
function matching(store: Store, { term, bookId = null }: ContactAsk): Candidate[] {
  const people = store
    .sql(
      `SELECT id, display_name, first_name, last_name, organisation, changed_at FROM contacts
       WHERE book_id = coalesce(?, book_id)`,
    )
    .all(bookId) as Candidate[];
  const wanted = term.trim().toLowerCase();
  if (wanted === '') return people;
  const holds = (text: string | null) => text?.toLowerCase().includes(wanted) ?? false;
  // Addresses are written in plain letters, so these can be left to SQL.
  const byAddress = new Set(
    store
      .sql("SELECT contact_id FROM contact_fields WHERE kind = 'email' AND instr(lower(value), ?)")
      .pluck()
      .all(wanted),
  );
  return people.filter(
    (person) =>
      holds(person.display_name) ||
      holds(`${person.first_name ?? ''} ${person.last_name ?? ''}`) ||
      holds(person.organisation) ||
      byAddress.has(person.id),
  );
}

/** Equal ones by id, so that going back to an order gives exactly the earlier list. */
function firstInOrder(people: Candidate[], order: string, limit: number): Candidate[] {
  if (order === 'changed') return people.sort((a, b) => b.changed_at - a.changed_at || a.id - b.id).slice(0, limit);
  const keyOf = order === 'surname' ? surname : order === 'company' ? company : shownName;
  const compare = (a: Keyed, b: Keyed) => compareKeys(a.key, b.key) || a.person.id - b.person.id;
  // Comparing names as people sort them is slow, and of thousands only the first are wanted.
  let first: Keyed[] = [];
  let last: Keyed | undefined;
  for (const person of people) {
    const one = { person, key: keyOf(person) };
    if (last && compare(one, last) > 0) continue;
    first.push(one);
    if (first.length < limit * 2) continue;
    first = first.sort(compare).slice(0, limit);
    last = first.at(-1);
  }
  return first
    .sort(compare)
    .slice(0, limit)
    .map(({ person }) => person);
}

interface Keyed {
  person: Candidate;
  key: string | null;
}

/** Whoever has none comes last. */
function compareKeys(a: string | null, b: string | null): number {
  return a && b ? names.compare(a, b) : Number(!a) - Number(!b);
}

const shownName = (person: Candidate) => person.display_name;
const company = (person: Candidate) => person.organisation;

/** Somebody renamed, or typed in as one name, sorts by the last word that is shown. */
function surname({ display_name, last_name }: Candidate): string {
  if (last_name && display_name.includes(last_name)) return last_name;
  return display_name.split(' ').at(-1) ?? display_name;
}
