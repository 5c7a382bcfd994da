import { call } from '../call.ts';
import { $ } from '../elements.ts';
import { wentWrong } from '../failure.ts';
import { inBin } from '../list/arrangement.ts';
import { clearPicked, repaintPicked } from '../list/picks.ts';
import { refreshList } from '../list/refresh.ts';
import { mailRows } from '../list/rows.ts';
import { said } from '../notices.ts';
import { pickKeyOf, unpickKey } from '../row-keys.ts';
import { items, openIndex, picked } from '../state.ts';
import { counted } from '../words.ts';
import { watchReader } from './leaving.ts';
import { openMoveOfPicked } from './moving.ts';
import { SecondPress } from './second-press.ts';
import { laterToday, tomorrowMorning } from './times.ts';

/** Armed for exactly these conversations, and for where they would go. */
const bulkDeleteArmed = new SecondPress(() => paintBulk());

const whatWouldBeDeleted = (): string => JSON.stringify([inBin(), ...picked]);

/** The rows stay under the pointer, which is on its way to the next one, unless the bar would cover the one picked. */
function showBulk(shown: boolean): void {
  const list = $('list');
  const before = list.getBoundingClientRect().top;
  $('bulk').hidden = !shown;
  // In a low window the notices scroll.
  if (shown) $('bulk').scrollIntoView({ block: 'nearest' });
  const { top } = list.getBoundingClientRect();
  const row = list.querySelector('.picked')?.getBoundingClientRect();
  if (!row || row.top >= 2 * top - before) list.scrollTop += top - before;
}

/** Shows the bar while anything is picked. */
export function paintBulk(): void {
  $('bulk-n').textContent = counted(picked.size, 'conversation');
  if ($('bulk').hidden !== (picked.size === 0)) showBulk(picked.size > 0);
  const button = $('bulk').querySelector('[data-bulk="delete"]');
  const { armedFor } = bulkDeleteArmed;
  if (armedFor !== null && armedFor !== whatWouldBeDeleted()) {
    bulkDeleteArmed.disarm();
    return;
  }
  button?.classList.toggle('armed', armedFor !== null);
  const forGood = inBin() ? ' for good' : '';
  if (button) button.textContent = armedFor === null ? 'Delete' : `Delete ${picked.size}${forGood} — press again`;
}

/** What each button does to one conversation. */
const BULK_DEEDS: Record<string, (account: number, threadId: string) => Promise<unknown>> = {
  done: (account, threadId) => call(vtr.setDone(account, threadId, true)),
  later: (account, threadId) => call(vtr.snooze(account, threadId, laterToday())),
  tomorrow: (account, threadId) => call(vtr.snooze(account, threadId, tomorrowMorning())),
  star: (account, threadId) => call(vtr.setStarred(account, threadId, true)),
  unstar: (account, threadId) => call(vtr.setStarred(account, threadId, false)),
  read: (account, threadId) => call(vtr.markThreadRead(account, threadId)),
  unread: (account, threadId) => call(vtr.markUnread(account, threadId)),
};

type ForEach = (account: number, threadId: string) => Promise<unknown>;

/**
 * One conversation at a time, each in its own mailbox: many connections at once get an account throttled. Answers how
 * many were done before the first refusal. Those are no longer picked.
 */
export async function forEachConversation(keys: readonly string[], failed: string, deed: ForEach): Promise<number> {
  // Read before the first wait: what a key means depends on the view it was picked in.
  const conversations = keys.map((key) => ({ key, ...unpickKey(key) }));
  let done = 0;
  for (const { key, account, threadId } of conversations) {
    try {
      await deed(account, threadId);
    } catch (failure) {
      wentWrong(failed, failure);
      break;
    }
    done += 1;
    picked.delete(key);
  }
  repaintPicked();
  return done;
}

async function runBulk(deed: ForEach): Promise<void> {
  const closeReaderIfGone = watchReader();
  const buttons = [...$('bulk').querySelectorAll('button')];
  for (const button of buttons) button.disabled = true;
  const done = await forEachConversation([...picked], 'Could not change every conversation.', deed);
  for (const button of buttons) button.disabled = false;
  if (done > 0) said(`${counted(done, 'conversation')} updated.`);
  await refreshList().catch(() => {});
  closeReaderIfGone();
}

function pickEverything(): void {
  for (const row of items) picked.add(pickKeyOf(row));
  repaintPicked();
}

function pressBulk(name: string): unknown {
  const deed = BULK_DEEDS[name];
  if (deed) return runBulk(deed);
  switch (name) {
    case 'all':
      return pickEverything();
    case 'clear':
      return clearPicked();
    case 'move':
      return openMoveOfPicked();
    case 'delete': {
      const forGood = inBin();
      if (!bulkDeleteArmed.press(whatWouldBeDeleted())) return;
      return runBulk((account, threadId) =>
        forGood ? call(vtr.deleteForever(account, threadId)) : call(vtr.deleteThread(account, threadId)),
      );
    }
  }
}

$('bulk').addEventListener('click', async ({ target, detail }) => {
  // As with every button that may ask first.
  if (detail > 1) return;
  const button = target instanceof Element ? target.closest<HTMLElement>('[data-bulk]') : null;
  if (!button?.dataset.bulk) return;
  await pressBulk(button.dataset.bulk);
  // Pressed with the keyboard, the button has taken it along.
  if (detail === 0 && $('bulk').hidden) mailRows()[Math.max(openIndex, 0)]?.focus();
});
