import { Refusal } from '@veltrane/desktop-core';
import { built } from '../frame.ts';
import { CHECK_CHOICES, checkMinutes, restartPoll } from '../poll.ts';
import type { HandlersOf } from './handlers.ts';
import type { MailboxOperations } from './operations/mailboxes.ts';

export const mailboxHandlers: HandlersOf<MailboxOperations> = {
  checkMinutes: () => ({ minutes: checkMinutes(), choices: [...CHECK_CHOICES] }),
  setCheckMinutes(minutes) {
    if (!CHECK_CHOICES.includes(minutes)) throw new Refusal('BAD_CHOICE', 'Choose one of the times offered.');
    built('mailbox').setPref('sync_minutes', String(minutes));
    restartPoll();
    return { minutes };
  },
  pref: (name) => ({ value: built('mailbox').pref(name) }),
  setPref(name, value) {
    built('mailbox').setPref(name, value);
    return { name, value };
  },
};
