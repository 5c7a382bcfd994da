import type { Row } from '../state.ts';

/** Draws `items` into the list. */
export function renderRows(_rows: Row[], _emptyText: string, _searching = false): void {}
