import { Refusal } from '@veltrane/desktop-core';
import type { FetchingOperations } from '../../bridge/operations/fetching.ts';
import { CHECK_CHOICES, checkMinutes, restartPoll } from '../background/poll.ts';
import { built } from '../frame.ts';
import { answerTo } from '../windows/push.ts';
import type { HandlersOf } from './handlers.ts';

export const fetchingHandlers: HandlersOf<FetchingOperations> = {
  syncNow: (accountId, asker) =>
    built('mailbox').sync(accountId, { onProgress: (progress) => answerTo(asker, 'vtr:sync-progress', progress) }),
  syncDeep: (accountId) => built('mailbox').sync(accountId, { deep: true }),
  syncAfterMove: (accountId) => built('mailbox').syncAfterMove(accountId),
  fetchOlder: (accountId) => built('mailbox').fetchOlder(accountId),
  searchServer: (accountId, query) => built('mailbox').searchServer(accountId, query),
  checkMinutes: () => ({ minutes: checkMinutes(), choices: [...CHECK_CHOICES] }),
  setCheckMinutes(minutes) {
    if (!CHECK_CHOICES.includes(minutes)) throw new Refusal('BAD_CHOICE', 'Choose one of the times offered.');
    built('mailbox').setPref('sync_minutes', String(minutes));
    restartPoll();
    return { minutes };
  },
};
