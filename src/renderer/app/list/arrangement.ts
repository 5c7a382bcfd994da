import type { Row } from '../state.ts';

export const SORTS: Record<string, (one: Row, other: Row) => number> = {};
export const FILTERS: Record<string, (row: Row) => boolean> = {};

/** How the list is ordered and narrowed. The filters keep the order in which they were turned on. */
export const arrangement = { sort: 'new', filters: new Set<string>() };

/** Makes the sort picker and the filter chips agree with `arrangement`. */
export function paintTools(): void {}

/** The list on screen is the mailbox's Trash or Junk, where Delete is final. */
export function inBin(): boolean {
  return false;
}
