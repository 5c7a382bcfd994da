import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { said } from '../../kit/notices.ts';
import { laterToday, tomorrowMorning } from '../../kit/times.ts';
import { counted } from '../../kit/words.ts';
import { bulkDeleteArmed, deletedForGood, whatWouldBeDeleted } from '../list/bulk-bar.ts';
import { clearPicked, repaintPicked } from '../list/picks.ts';
import { refreshList } from '../list/refresh.ts';
import { mailRows } from '../list/row-marks.ts';
import { pickKeyOf, unpickKey } from '../row-keys.ts';
import { items, openIndex, picked } from '../state.ts';
import { type ForEach, forEachConversation } from './each-conversation.ts';
import { watchReader } from './leaving.ts';
import { openMoveOfPicked } from './moving.ts';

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
      const forGood = [...deletedForGood()].map(unpickKey);
      if (!bulkDeleteArmed.press(whatWouldBeDeleted())) return;
      return runBulk((account, threadId) =>
        forGood.some((each) => each.account === account && each.threadId === threadId)
          ? call(vtr.deleteForever(account, threadId))
          : call(vtr.deleteThread(account, threadId)),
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
