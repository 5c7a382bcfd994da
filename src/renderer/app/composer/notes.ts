import { withdrawQuestion } from '../../kit/ask.ts';
import { $ } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';

// The composer says what happened to the message in its note, above the fields, and what went wrong or was asked in its
// error line, below the body.

let noted: string | null = null;
/** That saving stopped. A save that works again takes only that down. */
let trouble: string | null = null;

/** Null takes the note away. `line` is a short line of your own. */
export function noteComposer(text: string | null, line: string | null = null): void {
  noted = text;
  $('composer-note').className = 'note-box';
  sayShort($('composer-note'), text, line);
  $('composer-note').hidden = !text;
  if (text) $('composer-note').scrollIntoView({ block: 'nearest' });
}

/** Takes this note away, or puts another in its place, and touches none that has come since. */
export function dropNote(text: string | null, instead: string | null = null): void {
  if (noted === text) noteComposer(instead);
}

export function noteTrouble(text: string): void {
  // Drawn anew, its "Why?" would fold up under the reader.
  if (noted !== text) noteComposer(text);
  $('composer-note').className = 'err-box';
  trouble = text;
}

/** The main process takes every word, and may still not get it onto the disk. */
export let isStoreWriting = true;

export function noteStore(isWriting: boolean, text: string | null): void {
  isStoreWriting = isWriting;
  if (isWriting) clearTrouble();
  else if (text !== null) noteTrouble(text);
}

export function clearTrouble(): void {
  if (isStoreWriting) dropNote(trouble);
}

/** Null takes the line away. What failed stands out. */
export function sayInComposer(text: string | null, look: 'note-box' | 'err-box' = 'note-box'): void {
  withdrawQuestion();
  $('composer-error').className = look;
  sayShort($('composer-error'), text);
  $('composer-error').hidden = !text;
  // In a low window the card scrolls.
  if (text) $('composer-error').scrollIntoView({ block: 'nearest' });
}
