import { VTR_BRIEF } from './brief.ts';
import { messageOf } from './call.ts';
import { $, onPress } from './elements.ts';

// The failure alert above the list: it stays until something succeeds or the person hides it.

let tryTheFailedThingAgain: (() => unknown) | null = null;

/** `what` names the action that failed: "Could not fetch mail." Give `again` only where trying again is a real offer. */
export function wentWrong(what: string, why: unknown = null, again: (() => unknown) | null = null): void {
  const reason = why ? messageOf(why) : '';
  const plain = reason ? (VTR_BRIEF.plain(reason) ?? VTR_BRIEF.brief(reason).line) : '';
  $('sync-alert-text').textContent = what;
  $('sync-alert-plain').textContent = plain;
  $('sync-alert-why').textContent = reason;
  $('sync-alert-why').hidden = !reason;
  $('sync-alert-fold').hidden = !reason || reason === plain;
  $('sync-alert-fold', HTMLDetailsElement).open = false;
  tryTheFailedThingAgain = again;
  $('sync-alert-retry').hidden = again === null;
  $('sync-alert').classList.remove('over-cards');
  $('sync-alert').hidden = false;
  // In a low window the notices scroll.
  $('sync-alert').scrollIntoView({ block: 'nearest' });
}

/** What a person asked for does not happen until this is read: no card may cover it. */
export function heldBack(what: string, why: unknown): void {
  wentWrong(what, why);
  $('sync-alert').classList.add('over-cards');
}

export function nothingWrong(): void {
  $('sync-alert').hidden = true;
  tryTheFailedThingAgain = null;
  for (const listener of goneListeners) listener();
}

/** Takes back what no longer holds, and nothing that went wrong since. */
export function notWrongAnyMore(what: string): void {
  if (!$('sync-alert').hidden && $('sync-alert-text').textContent === what) nothingWrong();
}

const goneListeners: (() => void)[] = [];

/** For what is still wrong then, and has no other place to say so. */
export const whenAlertGoes = (listener: () => void): void => void goneListeners.push(listener);

/** Does what a button, a key or a menu asked for. A failure that was told nowhere else is told here. */
export async function attempt(deed: () => unknown): Promise<void> {
  try {
    await deed();
  } catch (failure) {
    wentWrong('That could not be done.', failure);
  }
}

onPress($('sync-alert-hide'), nothingWrong);
onPress($('sync-alert-retry'), () => {
  const again = tryTheFailedThingAgain;
  nothingWrong();
  again?.();
});
