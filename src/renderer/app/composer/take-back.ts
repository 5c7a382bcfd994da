import type { Undoable } from '../undo.ts';

export async function undoSend(_what: Extract<Undoable, { kind: 'send' }>): Promise<void> {}
