import { withdrawQuestion } from '../ask.ts';
import { $ } from '../elements.ts';
import { sayShort } from '../notices.ts';

// The composer says what happened to the message in its note, above the fields, and what went wrong or was asked in its
// error line, below the body.

/** The note says that saving stopped. A save that works again takes only that down. */
let saysTrouble = false;

/** Null takes the note away. `line` is a short line of your own. */
export function noteComposer(text: string | null, line: string | null = null): void {
  saysTrouble = false;
  sayShort($('composer-note'), text, line);
  $('composer-note').hidden = !text;
  if (text) $('composer-note').scrollIntoView({ block: 'nearest' });
}

export function noteTrouble(text: string): void {
  noteComposer(text);
  saysTrouble = true;
}

export function clearTrouble(): void {
  if (saysTrouble) noteComposer(null);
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
