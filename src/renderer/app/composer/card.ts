import { lockCard } from '../../kit/cards.ts';
import { $ } from '../../kit/elements.ts';
import { forgetEdits } from '../../kit/undo-in-field.ts';
import { typingEnds } from '../typing-on.ts';
import { disarmDiscard, disarmSend } from './asked.ts';
import { paintAttachments, showAttachmentRoom } from './attachments.ts';
import { paintFromPicker } from './from.ts';
import { keepInDrafts } from './keeping.ts';
import { noteComposer, sayInComposer } from './notes.ts';
import { writeBody } from './rich-text.ts';
import { addressBox } from './snapshot.ts';
import { setWriting, type Writing, writing } from './state.ts';

/** What is being sent stays as it was when Send was pressed. */
export function lockFields(isLocked: boolean): void {
  lockCard($('composer'), isLocked);
  $('c-send', HTMLButtonElement).disabled = isLocked;
}

/** Fills the card. The fields are the message from now on. */
export function showComposer(
  opened: Writing,
  fields: { to?: string; cc?: string; bcc?: string; subject: string },
  body: Node,
): void {
  setWriting(opened);
  $('composer-title').textContent = opened.inReplyTo ? 'Reply' : 'New message';
  addressBox('c-to').value = fields.to ?? '';
  addressBox('c-cc').value = fields.cc ?? '';
  addressBox('c-bcc').value = fields.bcc ?? '';
  $('c-subject', HTMLInputElement).value = fields.subject;
  $('c-when', HTMLSelectElement).value = '';
  writeBody(body);
  forgetEdits();
  paintFromPicker();
  paintCopyRows();
  paintAttachments();
  void showAttachmentRoom();
  lockFields(false);
  noteComposer(null);
  sayInComposer(null);
  $('c-ai-draft').hidden = true;
  $('composer').hidden = false;
  $('c-body').scrollTop = 0;
}

/** Takes the card away. The message is the caller's to keep. */
export function hideComposer(): void {
  setWriting(null);
  disarmDiscard();
  disarmSend();
  noteComposer(null);
  sayInComposer(null);
  $('composer').hidden = true;
}

/** Keeps the message in Drafts. Answers whether it is there. */
export async function closeComposer(): Promise<boolean> {
  const closed = writing;
  if (!closed) return true;
  // While it is being sent, whoever sends it keeps it.
  if (closed.sending) closed.autosave.freeze();
  const kept = closed.sending || keepInDrafts(closed.autosave);
  hideComposer();
  typingEnds();
  return kept;
}

export const COPY_BOXES = ['c-cc', 'c-bcc'] as const;

/** A copy row is hidden exactly while its box is empty: nobody gets a message without standing on the screen. */
export function paintCopyRows(): void {
  for (const copy of COPY_BOXES) {
    const isEmpty = addressBox(copy).value.trim() === '';
    $(`${copy}-row`).hidden = isEmpty;
    $(`${copy}-ask`).hidden = !isEmpty;
  }
}
