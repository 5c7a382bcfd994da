import type { ParsedInvite } from '@veltrane/desktop-core/records';
import type { SendQueued } from './sending.ts';
import { type MessageRef, messageRef, number, type ShapesOf, text } from './shapes.ts';

export interface MessageInvitation extends ParsedInvite {
  /** The meeting's time as a sentence, in this computer's clock. */
  when: string;
  /** Null when there is no rule or it cannot be said plainly. */
  repeatText: string | null;
}

/** What an answer did to the person's own calendar. */
export interface AnswerStored {
  stored: boolean;
  reason?: 'no-uid' | 'no-time' | 'subscribed-calendar' | 'declined';
  eventId?: number;
  calendarId?: number;
  status?: string;
  removed?: boolean;
}

export interface InvitationOperations {
  /** Null when the message carries none. */
  invite(accountId: number, message: MessageRef): MessageInvitation | null;
  /** "ACCEPTED", "TENTATIVE" or "DECLINED", in any case. */
  answerInvite(accountId: number, message: MessageRef, answer: string): SendQueued & { calendar: AnswerStored | null };
}

export const invitationOperations: ShapesOf<InvitationOperations> = {
  invite: [number, messageRef],
  answerInvite: [number, messageRef, text],
};
