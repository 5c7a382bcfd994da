import type { AttachmentChip, DraftSnapshot } from '../../../bridge/operations/drafts.ts';
import type { MessageRef } from '../../../bridge/operations/shapes.ts';
import { typingBegins } from '../typing-on.ts';
import type { Autosave } from './autosave.ts';

/**
 * One opening of the composer. Whoever waits for the main process remembers which one it began with: the fields may hold
 * another message by then.
 */
export interface Writing extends Pick<DraftSnapshot, 'inReplyTo' | 'references' | 'threadId' | 'kind' | 'aliasId'> {
  /** The mailbox it is sent from and kept in. It follows the From picker, never the mailbox in hand. */
  account: number;
  /** The sign-off that was put into the body. */
  signOff: string;
  /** The body as the composer wrote it. */
  text: string;
  /** A person has changed the body since. */
  bodyTyped: boolean;
  attached: AttachmentChip[];
  autosave: Autosave;
  /** The letter that it answers. It stays in its mailbox, whatever From says. */
  answers: (MessageRef & { accountId: number }) | null;
  /** Answers when nothing is on its way into the message any more: another sender, pasted words, files. */
  underway: Promise<unknown>;
  sending: boolean;
}

/** What is on screen. Null while the composer is closed. */
export let writing: Writing | null = null;
/** The mailbox of `writing`, for the other views of the page. */
export let composerAccount: number | null = null;

let openingsBegun = 0;

/** Called when something is about to be opened. Answers whether nothing else was opened since. */
export function beginOpening(): () => boolean {
  typingBegins();
  const mine = ++openingsBegun;
  return () => mine === openingsBegun;
}

export function setWriting(opened: Writing | null): void {
  writing = opened;
  if (opened) composerAccount = opened.account;
}

/** Send waits for this. */
export function isUnderway(to: Writing, work: Promise<unknown>): void {
  to.underway = Promise.allSettled([to.underway, work]);
}

export function setSender(of: Writing, account: number, aliasId: number | null): void {
  of.account = account;
  of.aliasId = aliasId;
  if (of === writing) composerAccount = account;
}
