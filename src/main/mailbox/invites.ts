import type { ParsedInvite } from '@veltrane/desktop-core';
import type { Mailbox } from './index.ts';
import type { MessageRef } from './reader.ts';
import type { SendQueued } from './send.ts';

export interface MessageInvitation extends ParsedInvite {
  /** The meeting's time as a sentence, in this computer's clock. */
  when: string;
  /** Null when there is no rule or it cannot be said plainly. */
  repeatText: string | null;
}

export type InviteAnswer = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED';

/** Writes the answer into the calendar, which the mailboxes know nothing of. */
export type RecordAnswer<Recorded> = (invitation: MessageInvitation, answer: InviteAnswer, address: string) => Recorded;

export async function invite(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
): Promise<MessageInvitation | null> {
  throw new Error('not built yet');
}

export async function answerInvite<Recorded>(
  _mailbox: Mailbox,
  _accountId: number,
  _message: MessageRef,
  _answer: string,
  _options: { record?: RecordAnswer<Recorded> },
): Promise<SendQueued & { calendar: Recorded | null }> {
  throw new Error('not built yet');
}
