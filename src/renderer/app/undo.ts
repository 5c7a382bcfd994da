import { $ } from '../kit/elements.ts';
import { nothingWrong } from '../kit/failure.ts';
import { refreshOutbox } from './list/outbox-line.ts';

/** What the undo bar would take back. */
export type Undoable =
  | { kind: 'done'; accountId: number; threads: string | string[] }
  | { kind: 'later'; accountId: number; threadId: string }
  | { kind: 'send'; accountId: number; entryId: number; onTakenBack?: () => unknown };

const SHOWN_FOR_MS = { done: 12_000, later: 8_000, send: 12_000 };

export let undoable: Undoable | null = null;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Takes the one undo bar over, whatever it showed. */
export function offerUndo(saying: string, what: Undoable): void {
  undoable = what;
  $('undo-text').textContent = saying;
  $('undo-btn').textContent = what.kind === 'send' ? 'Take it back' : 'Undo';
  $('undo').hidden = false;
  clearTimeout(hiding);
  hiding = setTimeout(() => {
    // What was marked done can still be put back from Recently done, and checks ask what it was.
    if (what.kind !== 'done') undoable = null;
    putBarAway();
    if (what.kind === 'send') refreshOutbox().catch(() => {});
  }, SHOWN_FOR_MS[what.kind]);
}

/** It was taken back. What has been offered since stays. */
export function closeUndo(offered = undoable): void {
  if (offered !== undoable) return;
  undoable = null;
  clearTimeout(hiding);
  putBarAway();
}

/**
 * Something else was done since. `offered` is what was offered when that began, as a server takes its time. A message on
 * its way is still offered back, by its name.
 */
export function undoIsPast(offered: Undoable | null): void {
  if (offered?.kind !== 'send') closeUndo(offered);
}

function putBarAway(): void {
  $('undo').hidden = true;
  $('undo-btn').textContent = 'Undo';
}

/** Called on leaving a mailbox: what could be undone or tried again there must not act in the next one. */
export function forgetWhereYouWere(): void {
  closeUndo();
  nothingWrong();
}
