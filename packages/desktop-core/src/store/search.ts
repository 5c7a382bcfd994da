import { type ParsedQuery, parseQuery } from '../query.ts';
import { GONE, HERE } from './absent.ts';
import type { Store } from './index.ts';
import { folders } from './lists.ts';
import type { MessageRow } from './messages.ts';
import { entriesOf, searchable } from './search-index.ts';

type Filters = ParsedQuery['filters'];

/** Up to this many hits of the words are looked at one by one; beyond, the filters are looked at first. */
const FEW_HITS = 2_000;

const AT_ENTRY = `m.account_id = e.account_id AND m.folder = e.folder AND m.uidvalidity = e.uidvalidity AND m.uid = e.uid`;
const HITS = 'SELECT rowid FROM message_search WHERE message_search MATCH @words AND rowid >= @from AND rowid < @until';

/** Newest first. Every condition of the query holds for what is answered. */
export function search(store: Store, a: { accountId: number; query: string; limit: number }): MessageRow[] {
  const { words, filters } = parseQuery(a.query);
  const match = matchOf(words, filters.body);
  const { conditions, values } = conditionsOf(store, a.accountId, filters);
  if (match === '' && conditions.length === 0) return [];
  const [from, until] = entriesOf(a.accountId);
  const asked = {
    ...values,
    accountId: a.accountId,
    limit: a.limit,
    words: match,
    from,
    until,
    few: FEW_HITS,
  };
  const where = ['m.account_id = @accountId', ...conditions].join(' AND ');
  const many =
    match !== '' &&
    conditions.length > 0 &&
    store.sql(`SELECT COUNT(*) FROM (${HITS} LIMIT @few)`).pluck().get(asked) === FEW_HITS;
  // The texts of these queries depend on which filters are set, never on what was typed.
  const query = match === '' ? byHeaders(where) : many ? byHeaders(`${where} AND ${IS_HIT}`) : byWords(where);
  const found = store.sql(query).all(asked) as MessageRow[];
  // The index knows dates to the second.
  return found.sort((one, other) => (other.date_utc ?? 0) - (one.date_utc ?? 0));
}

const IS_HIT = `
  (SELECT e.id FROM search_map AS e WHERE ${AT_ENTRY}) IN (${HITS})`;

function byHeaders(where: string): string {
  return `SELECT m.* FROM messages AS m INDEXED BY messages_headers WHERE ${where} ORDER BY m.date_utc DESC LIMIT @limit`;
}

function byWords(where: string): string {
  return `
    SELECT m.* FROM message_search CROSS JOIN search_map AS e ON e.id = message_search.rowid
    CROSS JOIN messages AS m ON ${AT_ENTRY}
    WHERE message_search MATCH @words AND message_search.rowid >= @from AND message_search.rowid < @until AND ${where}
    ORDER BY message_search.rowid DESC LIMIT @limit`;
}

/** What the index is asked for. Each word stands in quotes, where none of the index's own syntax counts. */
function matchOf(words: ParsedQuery['words'], body: string | undefined): string {
  const known = words.filter(({ value }) => hasWord(value));
  const terms = known.map(({ value, quoted }, index) => {
    const beginning = !quoted && index === known.length - 1;
    return `${phrase(value)}${beginning ? '*' : ''}`;
  });
  if (body !== undefined && hasWord(body)) terms.push(`{body} : ${phrase(body)}`);
  return terms.join(' AND ');
}

const phrase = (text: string) => `"${searchable(text).replaceAll('"', '""').replaceAll('\0', ' ')}"`;
/** The index knows letters and digits only. */
const hasWord = (text: string) => /[\p{L}\p{N}]/u.test(text);

interface Conditions {
  conditions: string[];
  values: Record<string, string | number>;
}

function conditionsOf(store: Store, accountId: number, filters: Filters): Conditions {
  const { from, to, subject, folder, after, before } = filters;
  const conditions: string[] = [];
  const values: Conditions['values'] = {};
  const contains = (name: string, text: string, columns: string[]) => {
    const { operator, pattern } = containing(text);
    conditions.push(`(${columns.map((column) => `m.${column} ${operator.replace('?', `@${name}`)}`).join(' OR ')})`);
    values[name] = pattern;
  };
  if (from !== undefined) contains('sender', from, ['from_addr']);
  if (to !== undefined) contains('to', to, ['to_addrs', 'cc_addrs']);
  if (subject !== undefined) contains('subject', subject, ['subject']);
  if (folder !== undefined) {
    conditions.push('m.folder IN (SELECT value FROM json_each(@folders))');
    values.folders = JSON.stringify(foldersNamed(store, accountId, folder));
  }
  if (after !== undefined) {
    conditions.push('m.date_utc >= @after');
    values.after = after;
  }
  if (before !== undefined) {
    conditions.push('m.date_utc < @before');
    values.before = before;
  }
  if (filters.attachment) conditions.push('m.has_attachment = 1');
  if (filters.starred) conditions.push('m.starred = 1');
  if (filters.gone) conditions.push(IS_GONE);
  if (filters.unread !== undefined) conditions.push(`${filters.unread ? 'NOT ' : ''}${SEEN}`);
  return { conditions, values };
}

const IS_GONE = `m.rowid IN (
  SELECT rowid FROM messages INDEXED BY messages_absent
  WHERE account_id = @accountId AND absent > ${HERE} AND absent = ${GONE})`;

/** Either form of the read flag, as JSON writes it. */
const SEEN = `(instr(m.flags, '"\\\\Seen"') > 0 OR instr(m.flags, '"Seen"') > 0)`;

/** SQLite refuses patterns of more than 50,000 bytes, and any case of a letter takes up to ten. */
const LONGEST_PATTERN = 4_000;

/** "Contains, in any case": LIKE knows the case of English letters only, and GLOB takes three times as long. */
function containing(asked: string): { operator: string; pattern: string } {
  const text = asked.slice(0, LONGEST_PATTERN);
  if (/^[\x20-\x7e]*$/.test(text)) {
    return { operator: "LIKE ? ESCAPE '!'", pattern: `%${text.replace(/[!%_]/g, '!$&')}%` };
  }
  return { operator: 'GLOB ?', pattern: `*${Array.from(text, anyCase).join('')}*` };
}

function anyCase(character: string): string {
  // First in brackets it would mean "none of these"; outside them it has no meaning.
  if (character === '^') return character;
  const forms = [character, character.toLowerCase(), character.toUpperCase()];
  return `[${[...new Set(forms)].filter((form) => [...form].length === 1).join('')}]`;
}

/** By the whole path or by its last part, in any case. */
function foldersNamed(store: Store, accountId: number, asked: string): string[] {
  const wanted = asked.toLowerCase();
  const names = folders(store, { accountId }).map(({ name }) => name);
  return names.filter((name) => {
    const path = name.toLowerCase();
    return path === wanted || path.split(/[/.]/).at(-1) === wanted;
  });
}
