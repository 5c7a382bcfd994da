import type { Row } from '../state.ts';

/** Opens the Move picker for one conversation. */
export async function openMove(_row: Row): Promise<void> {}

export function closeMove(): void {}
