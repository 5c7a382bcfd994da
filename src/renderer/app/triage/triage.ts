import type { Conversation } from '../row-keys.ts';
import type { Row } from '../state.ts';
import type { Undoable } from '../undo.ts';

export async function markDone(_row: Conversation): Promise<void> {}

export async function undoDone(_what: Extract<Undoable, { kind: 'done' }>): Promise<void> {}

export async function snoozeThread(_row: Conversation, _until: number): Promise<void> {}

export async function undoSnooze(_what: Extract<Undoable, { kind: 'later' }>): Promise<void> {}

/** The first press arms, the second deletes. */
export function armDelete(_row: Row, _button?: HTMLElement): void {}

export async function deleteForGood(_row: Conversation): Promise<void> {}

export async function muteConversation(_row: Conversation, _on: boolean): Promise<void> {}

export async function toggleStar(_row: Row): Promise<void> {}

/** What a key or a menu command acts on: the focused row, else the open conversation. */
export function targetThread(): Row | null {
  return null;
}

export async function deleteConversation(_row: Conversation): Promise<void> {}

export async function junkIt(_row: Conversation): Promise<void> {}

export async function notJunk(_row: Conversation): Promise<void> {}

/** The reader offers "Not junk" there. */
export const isJunkFolder = (_folder: string): boolean => false;

export interface LeavePlan {
  key: string | null;
}

/** Where the reader goes when this conversation leaves the list. Made before anything changes. */
export const leavingPlan = (_row: Conversation): LeavePlan => ({ key: null });

export async function afterLeaving(_plan: LeavePlan): Promise<void> {}
