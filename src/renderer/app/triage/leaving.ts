import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import type { Conversation } from '../../kit/neighbours.ts';
import { readPref } from '../../kit/preferences.ts';
import { mailRows } from '../list/row-marks.ts';
import { clearReader, placesBeside, reading } from '../open-conversation.ts';
import { conversationKey, rowKeyOf } from '../row-keys.ts';
import { items, openId, openIndex } from '../state.ts';

// Where the person goes when a conversation leaves the list.

const AFTER_LEAVE = ['next', 'previous', 'list'] as const;
let afterLeave: (typeof AFTER_LEAVE)[number] = 'next';

export const restoreAfterLeave = async (): Promise<void> => chooseAfterLeave(await readPref('after_leave'));

function chooseAfterLeave(chosen: string): void {
  afterLeave = AFTER_LEAVE.find((choice) => choice === chosen) ?? 'next';
  $('after-leave', HTMLSelectElement).value = afterLeave;
}

/** Made before anything changes: afterwards a place in the list may be another conversation's. */
export interface LeavingPlan {
  key: string | null;
  wasOpen: boolean;
  hadFocus: boolean;
  next: string | null;
  previous: string | null;
}

const indexOfKey = (key: string | null): number => items.findIndex((row) => rowKeyOf(row) === key);

export function leavingPlan(row: Conversation): LeavingPlan {
  const key = conversationKey(row);
  const { previous, next } = placesBeside(key);
  return {
    key,
    wasOpen: key !== null && key === openId,
    hadFocus: mailRows()[indexOfKey(key)]?.contains(document.activeElement) === true,
    next: rowKeyOf(items[next]),
    previous: rowKeyOf(items[previous]),
  };
}

/** Called when the list is drawn anew. Does nothing when the conversation is still in it. */
export async function afterLeaving({ key, wasOpen, hadFocus, next, previous }: LeavingPlan): Promise<void> {
  // The person may have opened something else meanwhile.
  const isOpen = wasOpen && key === openId;
  if (!(isOpen || hadFocus) || indexOfKey(key) !== -1) return;
  const neighbours = afterLeave === 'previous' ? [previous, next] : [next, previous];
  const neighbour = neighbours.map(indexOfKey).find((index) => index !== -1);
  const at = document.activeElement;
  // The row took it along, or the reader is about to. On another row the person put it there.
  const focusIsFree = at === document.body || at === $('list') || at?.closest('#reader') !== null;
  if (neighbour !== undefined && focusIsFree) mailRows()[neighbour]?.focus();
  if (!isOpen) return;
  if (afterLeave === 'list' || neighbour === undefined) clearReader();
  else await reading.open(neighbour);
}

/** For changes to many conversations: afterwards empties the reader when the list has lost what is open in it. */
export function watchReader(): () => void {
  const open = openIndex === -1 ? null : openId;
  return () => {
    if (open !== null && open === openId && openIndex === -1) clearReader();
  };
}

$('after-leave').addEventListener('change', () => {
  const before = afterLeave;
  chooseAfterLeave($('after-leave', HTMLSelectElement).value);
  call(vtr.setPref('after_leave', afterLeave)).catch(() => chooseAfterLeave(before));
});
