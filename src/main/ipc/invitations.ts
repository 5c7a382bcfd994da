import type { InvitationOperations } from '../../bridge/operations/invitations.ts';
import { built } from '../frame.ts';
import { send } from '../windows/push.ts';
import type { HandlersOf } from './handlers.ts';

export const invitationHandlers: HandlersOf<InvitationOperations> = {
  invite: (accountId, message) => built('mailbox').invite(accountId, message),
  answerInvite: (accountId, message, answer) =>
    built('mailbox').answerInvite(accountId, message, answer, {
      record(invitation, chosen, address) {
        const stored = built('calendar').applyAnswer(invitation, chosen, address);
        send('vtr:calendar-changed', null);
        return stored;
      },
    }),
};
