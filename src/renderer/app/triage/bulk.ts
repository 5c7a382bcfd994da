import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { focusHome } from '../../kit/focus.ts';
import { said } from '../../kit/notices.ts';
import { laterToday, tomorrowMorning } from '../../kit/times.ts';
import { counted } from '../../kit/words.ts';
import { bulkDeleteArmed, deletedForGood, runs, whatWouldBeDeleted } from '../list/bulk-bar.ts';
import { clearPicked, repaintPicked } from '../list/picks.ts';
import { refreshList } from '../list/refresh.ts';
import { pickKeyOf, unpickKey } from '../row-keys.ts';
import { items, picked } from '../state.ts';
import { type ForEach, forEachConversation, outcomeOf } from './each-conversation.ts';
import { watchReader } from './leaving.ts';
import { openMoveOfPicked } from './moving.ts';

/** What each button does to one conversation. */
const FILING: Record<string, ForEach> = {
  done: (account, threadId) => call(vtr.setDone(account, threadId, true)),
  later: (account, threadId) => call(vtr.snooze(account, threadId, laterToday())),
  tomorrow: (account, threadId) => call(vtr.snooze(account, threadId, tomorrowMorning())),
};
/** These stand here also when the server cannot be told. */
const MARKS: Record<string, (...conversation: Parameters<ForEach>) => Promise<{ server?: boolean }>> = {
  star: (account, threadId, pressedAt) => call(vtr.setStarred(account, threadId, true, pressedAt)),
  unstar: (account, threadId, pressedAt) => call(vtr.setStarred(account, threadId, false, pressedAt)),
  read: (account, threadId, pressedAt) => call(vtr.markThreadRead(account, threadId, pressedAt)),
  unread: (account, threadId, pressedAt) => call(vtr.markUnread(account, threadId, pressedAt)),
};

async function runBulk(each: ForEach, { leaves = false } = {}): Promise<void> {
  const closeReaderIfGone = watchReader();
  let isHereOnly = false;
  const outcome = await forEachConversation([...picked], {
    failed: 'Could not change every conversation.',
    leaves,
    async each(...conversation) {
      const answer = await each(...conversation);
      if (answer instanceof Object && 'server' in answer && answer.server === false) isHereOnly = true;
      return answer;
    },
  });
  const where = isHereOnly ? ' here — your mail server did not take it' : '';
  if (outcome.done + outcome.refused > 0) {
    said(outcomeOf(outcome, `updated${where}`, (number) => counted(number, 'conversation')));
  }
  await refreshList().catch(() => {});
  closeReaderIfGone();
}

function pickEverything(): void {
  for (const row of items) picked.add(pickKeyOf(row));
  repaintPicked();
}

function pressBulk(name: string): unknown {
  const [filing, mark] = [FILING[name], MARKS[name]];
  if (filing) return runBulk(filing, { leaves: true });
  if (mark) return runBulk(mark);
  switch (name) {
    case 'all':
      return pickEverything();
    case 'clear':
      // What is picked, or else what is being done: the conversation in hand is the last one.
      if (picked.size === 0) for (const run of runs) run.left = 0;
      return clearPicked();
    case 'move':
      return openMoveOfPicked();
    case 'delete': {
      const forGood = [...deletedForGood()].map(unpickKey);
      if (!bulkDeleteArmed.press(whatWouldBeDeleted())) return;
      const deletes: ForEach = (account, threadId, pressedAt) =>
        forGood.some((each) => each.account === account && each.threadId === threadId)
          ? call(vtr.deleteForever(account, threadId, pressedAt))
          : call(vtr.deleteThread(account, threadId, pressedAt));
      return runBulk(deletes, { leaves: true });
    }
  }
}

$('bulk').addEventListener('click', ({ target, detail }) => {
  // As with every button that may ask first.
  if (detail > 1) return;
  const button = target instanceof Element ? target.closest<HTMLButtonElement>('[data-bulk]') : null;
  if (!button?.dataset.bulk) return;
  const hadFocus = button === document.activeElement;
  void pressBulk(button.dataset.bulk);
  // It stays locked while the server works through them all, and the person goes on among the rows.
  if (hadFocus && button.disabled) focusHome();
});
