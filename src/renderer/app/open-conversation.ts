import { withdrawYesOrNo } from '../kit/ask.ts';
import { $, emptyPane } from '../kit/elements.ts';
import { mailRows, markOpen } from './list/row-marks.ts';
import { rowKeyOf } from './row-keys.ts';
import { isSoloWindow, items, openId, openIndex, type Row, setOpen } from './state.ts';

/** Counts the openings: one that is no longer the latest draws nothing more. */
let openings = 0;

/** The row as it was when it was opened: newer mail may stand in its place in the list since. */
export let rowRead: Row | null = null;

/** The rows among which it was last listed. */
let listedAmong: (string | null)[] = [];

/** Called when the list is drawn. */
export function noteWhereItIsListed(): void {
  if (openIndex !== -1) listedAmong = items.map(rowKeyOf);
}

/** What is being read, also when the list no longer shows it: a filter, a search or an answer can take it away. */
export const openRow = (): Row | null => items[openIndex] ?? (openId === null ? null : rowRead);

/** The places before and behind a conversation, -1 for none. What has left the list keeps its place there. */
export function placesBeside(key: string | null): { previous: number; next: number } {
  if (key === null) return { previous: -1, next: 0 };
  const now = items.map(rowKeyOf);
  const here = now.indexOf(key);
  if (here !== -1) return { previous: here - 1, next: here + 1 < now.length ? here + 1 : -1 };
  const was = listedAmong.indexOf(key);
  const firstOf = (keys: (string | null)[]): number =>
    keys.map((each) => now.indexOf(each)).find((at) => at !== -1) ?? -1;
  return {
    previous: firstOf(listedAmong.slice(0, Math.max(was, 0)).reverse()),
    next: firstOf(listedAmong.slice(was + 1)),
  };
}

function markRow(index: number): void {
  for (const [place, element] of mailRows().entries()) markOpen(element, place === index);
}

/** Takes `items[index]` for the open one. Answers whether something else was opened, or it was closed, since. */
export function nowOpen(index: number): () => boolean {
  withdrawYesOrNo();
  const opening = ++openings;
  rowRead = items[index] ?? null;
  setOpen(index, rowKeyOf(rowRead));
  noteWhereItIsListed();
  markRow(index);
  return () => opening !== openings;
}

/** Nothing is open any more. A window of its own keeps its conversation: it has no list to go back to. */
export function clearReader(): void {
  if (isSoloWindow()) return;
  openings += 1;
  setOpen(-1, null);
  markRow(-1);
  showNothing('Pick a conversation.');
}

export function showNothing(why: string): void {
  $('reader').replaceChildren(emptyPane('mail', why));
}

/** The subject of the open conversation, or "Message". */
export const currentSubject = (): string => $('reader').querySelector('.read-subj')?.textContent || 'Message';

/**
 * Opens another conversation. The reader puts this here: a button in it files a conversation away, which opens the next
 * one, with its buttons.
 */
export const reading: { open(index: number): Promise<void> } = { open: () => Promise.resolve() };
