import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { $ } from '../../kit/elements.ts';
import type { Row } from '../state.ts';

type RowOrder = (one: Row, other: Row) => number;

function byText(textOf: (row: Row) => string, options: Intl.CollatorOptions): RowOrder {
  const { compare } = new Intl.Collator(undefined, options);
  return (one, other) => compare(textOf(one), textOf(other));
}

const newestFirst: RowOrder = (one, other) => (other.date ?? 0) - (one.date ?? 0);
const sortKey = (from: string): string => VTR_ADDRESSES.senderSortKey(from);

/** The store cuts a page in the same orders, so what came back is the first page of the whole. */
export const SORTS: Record<string, RowOrder> = {
  new: newestFirst,
  old: (one, other) => (one.date ?? 0) - (other.date ?? 0),
  waiting: (one, other) => (other.waitingMs ?? 0) - (one.waitingMs ?? 0),
  sender: byText(({ from }) => sortKey(from), { numeric: true }),
  subject: byText(({ subject }) => (subject ?? '').trim(), { numeric: true, sensitivity: 'base' }),
};

export const FILTERS: Record<string, (row: Row) => boolean> = {
  unread: ({ unread }) => unread,
  starred: ({ starred }) => starred === true,
  mine: ({ outbound }) => outbound,
};

const FILTER_WORDS: Record<string, string> = { unread: 'unread', starred: 'starred', mine: 'from you' };

/** How the list is ordered and narrowed. The filters keep the order in which they were turned on. */
export const arrangement = { sort: 'new', filters: new Set<string>() };

export const orderNow = (): RowOrder => SORTS[arrangement.sort] ?? newestFirst;

/** The rows that pass every filter, in order. */
export function arrange(rows: Row[]): Row[] {
  const tests = [...arrangement.filters].flatMap((name) => FILTERS[name] ?? []);
  return rows.filter((row) => tests.every((passes) => passes(row))).sort(orderNow());
}

/** Why a list with mail in it shows none. */
export const filteredAwayText = (): string =>
  `Nothing here is ${[...arrangement.filters].map((name) => FILTER_WORDS[name] ?? name).join(' and ')}.`;

/** Makes the sort picker and the filter chips agree with `arrangement`. */
export function paintTools(): void {
  $('sort', HTMLSelectElement).value = arrangement.sort;
  for (const chip of document.querySelectorAll<HTMLElement>('.chip[data-filter]')) {
    const on = arrangement.filters.has(chip.dataset.filter ?? '');
    chip.classList.toggle('on', on);
    chip.ariaPressed = String(on);
  }
}
