/** A shorter pause between two keys is none. */
const TYPING_PAUSE_MS = 1000;

let lastTyped = Number.NEGATIVE_INFINITY;

/**
 * The next letters are meant as words: a message is about to open or was just sent by a key, a search was begun, a key that
 * answers was refused, or a letter was typed that means nothing here.
 */
export function typingBegins(): void {
  lastTyped = performance.now();
}

export function typingEnds(): void {
  lastTyped = Number.NEGATIVE_INFINITY;
}

/** Whether this key belongs to words that no message takes. Else they would tidy the mail behind it. */
export function isTypingOn(): boolean {
  if (performance.now() - lastTyped >= TYPING_PAUSE_MS) return false;
  typingBegins();
  return true;
}
