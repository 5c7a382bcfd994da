import type { ParsedInvite, StoredIdentity } from '@veltrane/desktop-core/records';
import { exactlyTrue, type MessageRef, messageRef, number, numberOrNull, type ShapesOf, text } from './shapes.ts';

export interface Identity extends StoredIdentity {
  /** The sign-off it uses. */
  signature: string;
  /** False: it uses the mailbox's. */
  ownSignature: boolean;
}

export interface SignOff {
  signature: string;
  /** False: the words are the mailbox's. */
  own: boolean;
}

export interface AddressSuggestion {
  address: string;
  display: string;
}

export interface MessageInvitation extends ParsedInvite {
  /** The meeting's time as a sentence, in this computer's clock. */
  when: string;
  /** Null when there is no rule or it cannot be said plainly. */
  repeatText: string | null;
}

/** A message in the outbox. */
export interface SendQueued {
  id: number;
  outboxId: number;
  sendAfter: number;
  messageId: string;
  to: string[];
  subject: string;
  scheduled: boolean;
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

export interface ForwardPrefill {
  to: string[];
  subject: string;
  text: string;
  /** The sign-off is already in the text. */
  noSignature: true;
}

export interface ReplyPrefill extends ForwardPrefill {
  cc: string[];
  inReplyTo: string | null;
  references: string | null;
  inReplyToSubject: string;
  /** The send-as address the message was written to; null for the mailbox's own. */
  fromAlias: number | null;
}

export interface IdentityOperations {
  identities(accountId: number): { identities: Identity[] };
  addAlias(accountId: number, address: string, name?: string): { ok: true; id: number } | { ok: false; why: string };
  renameAlias(accountId: number, aliasId: number, name: string): { ok: boolean };
  removeAlias(accountId: number, aliasId: number): { ok: boolean };
  signature(accountId: number): SignOff;
  setSignature(accountId: number, words: string): { length: number };
  /** An alias of null is the mailbox's own address. */
  aliasSignature(accountId: number, aliasId: number | null): SignOff;
  setAliasSignature(accountId: number, aliasId: number | null, words: string): { length: number };
  /** Gives the address the mailbox's sign-off again. Blank words of its own are something else. */
  clearAliasSignature(accountId: number, aliasId: number): { cleared: true };
  displayName(accountId: number): { name: string };
  setDisplayName(accountId: number, name: string): { name: string };
  contacts(accountId: number, typed?: string): AddressSuggestion[];

  /** Null when the message carries none. */
  invite(accountId: number, message: MessageRef): MessageInvitation | null;
  /** "ACCEPTED", "TENTATIVE" or "DECLINED", in any case. */
  answerInvite(accountId: number, message: MessageRef, answer: string): SendQueued & { calendar: AnswerStored | null };
  replyDraft(accountId: number, message: MessageRef, all?: boolean): ReplyPrefill | null;
  forwardDraft(accountId: number, message: MessageRef): ForwardPrefill | null;
}

export const identityOperations: ShapesOf<IdentityOperations> = {
  identities: [number],
  addAlias: [number, text, text],
  renameAlias: [number, number, text],
  removeAlias: [number, number],
  signature: [number],
  setSignature: [number, text],
  aliasSignature: [number, numberOrNull],
  setAliasSignature: [number, numberOrNull, text],
  clearAliasSignature: [number, number],
  displayName: [number],
  setDisplayName: [number, text],
  contacts: [number, text],
  invite: [number, messageRef],
  answerInvite: [number, messageRef, text],
  replyDraft: [number, messageRef, exactlyTrue],
  forwardDraft: [number, messageRef],
};
