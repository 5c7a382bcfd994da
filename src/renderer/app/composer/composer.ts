import type { ReplyEnvelope } from '../../../bridge/operations/index.ts';
import type { MessageRef } from '../../../bridge/operations/shapes.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { beforeTheEnd } from '../../kit/last-words.ts';
import { accountId, signature } from '../state.ts';
import { Autosave } from './autosave.ts';
import { COPY_BOXES, closeComposer, showComposer } from './card.ts';
import { offerDraftReply } from './draft-reply.ts';
import { adoptMailbox } from './mailbox-in-hand.ts';
import { noteTrouble } from './notes.ts';
import { VtrEditor } from './rich-text.ts';
import { signOffFor, withSignOff } from './sign-off.ts';
import { addressBox, touchDraft } from './snapshot.ts';
import { beginOpening, type Writing, writing } from './state.ts';

/** What a composer opens with. A list of addresses may be a text. */
export interface ComposerPrefill {
  to?: string | string[];
  cc?: string | string[];
  bcc?: string | string[];
  subject?: string;
  /** Quoted lines begin with ">". */
  text?: string;
  inReplyTo?: string | null;
  references?: string | null;
  threadId?: string | null;
  /** The text carries its sign-off already. */
  noSignature?: boolean;
  fromAccount?: number | null;
  fromAlias?: number | null;
  draftKind?: string;
  draftId?: number | null;
  answers?: Answerable | null;
}

/** A message, with its mailbox in All mailboxes. */
export type Answerable = MessageRef & { accountId?: number; threadId?: string | null };

export function composerKind({ draftKind, inReplyTo, subject = '' }: ComposerPrefill): string {
  return draftKind ?? (inReplyTo ? 'reply' : /^fwd?:/i.test(subject) ? 'forward' : 'new');
}

const addressText = (addresses: string | string[] = ''): string =>
  Array.isArray(addresses) ? addresses.join(', ') : addresses;

/** Writes nothing anywhere: only what a person then changes makes a draft. `signOff` is the one for a new message. */
export function openComposer(prefill: ComposerPrefill = {}, signOff = signature): void {
  const account = prefill.fromAccount ?? accountId;
  // Before the first mailbox there is nothing to write from.
  if (account === null) return;
  beginOpening();
  closeComposer();
  const { subject = '', inReplyTo = null, references = null, threadId = null } = prefill;
  const kind = composerKind(prefill);
  const opened: Writing = {
    account,
    aliasId: prefill.fromAlias ?? null,
    kind,
    signOff,
    text: prefill.noSignature ? (prefill.text ?? '') : withSignOff(prefill.text ?? '', signOff),
    inReplyTo,
    references,
    threadId,
    bodyTyped: false,
    attached: [],
    autosave: new Autosave(account, { signOff, kind, isNew: kind === 'new' && !prefill.draftId }, prefill.draftId),
    answers: prefill.answers ? { accountId: account, ...prefill.answers } : null,
    underway: Promise.resolve(),
    sending: false,
  };
  opened.autosave.begin().catch((failure) => {
    if (opened === writing) noteTrouble(`This message is not being saved: ${failure.message}`);
  });
  const [to, cc, bcc] = [prefill.to, prefill.cc, prefill.bcc].map(addressText);
  showComposer(opened, { to, cc, bcc, subject }, VtrEditor.fromPrefill(opened.text));
  offerDraftReply();
  if (inReplyTo) $('c-body').focus();
  else $('c-to').focus();
}

/** Opens what the main process writes about a message, in the mailbox that holds the message. */
async function openAbout(
  ref: Answerable,
  write: (account: number) => Promise<ReplyEnvelope<ComposerPrefill | null>>,
  more: ComposerPrefill = {},
): Promise<void> {
  const isLatest = beginOpening();
  if (ref.accountId !== undefined) await adoptMailbox(ref.accountId);
  const account = ref.accountId ?? accountId;
  if (account === null) return;
  const [written, signOff] = await Promise.all([call(write(account)), signOffFor(account, null)]);
  if (!written) {
    return wentWrong('That message is no longer where it was opened.', 'Open it anew from the list, then try again.');
  }
  if (isLatest()) openComposer({ ...written, ...more, fromAccount: account }, signOff);
}

export const replyTo = (ref: Answerable, threadId: string | null = null, all = false): Promise<void> =>
  openAbout(ref, (account) => vtr.replyDraft(account, ref, all === true), {
    threadId: threadId ?? ref.threadId,
    answers: ref,
  });

/** It never guesses where the message goes. */
export const forwardFrom = (ref: Answerable): Promise<void> =>
  openAbout(ref, (account) => vtr.forwardDraft(account, ref));

/** At once, since a page that is loaded again waits for nothing; then with what is still on its way into the message. */
async function lastWordsOf({ autosave, underway }: Writing): Promise<void> {
  autosave.hurry();
  await autosave.settled();
  await underway;
  await autosave.settled();
}

for (const name of ['c-to', 'c-cc', 'c-bcc'] as const) {
  const box = addressBox(name);
  box.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') event.preventDefault();
    if (event.key !== 'Tab' || event.shiftKey || name !== 'c-to') return;
    // Straight on to the next line: letters typed at the buttons for Cc and Bcc would be lost. Those are on the way back.
    event.preventDefault();
    const next = [...COPY_BOXES, 'c-subject'].find((each) => $(each).offsetHeight > 0);
    if (next) $(next).focus();
  });
  box.addEventListener('input', () => {
    // A pasted column of addresses.
    if (box.value.includes('\n')) box.value = box.value.trim().replace(/\s*\n\s*/g, ', ');
    touchDraft();
  });
}
$('c-subject').addEventListener('input', touchDraft);
$('c-body').addEventListener('blur', () => {
  // Only what was written in: leaving a message that nobody touched makes no draft of it.
  if (writing?.autosave.isWritten) touchDraft();
});
for (const copy of COPY_BOXES) {
  $(`${copy}-ask`).addEventListener('click', () => {
    $(`${copy}-row`).hidden = false;
    $(`${copy}-ask`).hidden = true;
    $(copy).focus();
  });
}
$('btn-write').addEventListener('click', () => openComposer());
$('composer-close').addEventListener('click', closeComposer);
beforeTheEnd(() => writing && lastWordsOf(writing));
