import type { NewMailOperations } from '../../bridge/operations/new-mail.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const newMailHandlers: HandlersOf<NewMailOperations> = {
  rules: () => ({ rules: built('mailbox').rules() }),
  setRules: (rules) => built('mailbox').setRules(rules),
  suggestions: (accountId) => ({ suggestions: built('mailbox').suggestions(accountId) }),
  away: (accountId) => built('mailbox').awaySettings(accountId),
  setAway: (accountId, settings) => built('mailbox').setAwaySettings(accountId, settings),
  setMuted: (accountId, threadId, on) => built('mailbox').setMuted(accountId, threadId, on),
  isMuted: (accountId, threadId) => built('mailbox').isMuted(accountId, threadId),
};
