/** A shorter pause between two keys is none. */
const TYPING_PAUSE_MS = 1000;

let lastTyped = Number.NEGATIVE_INFINITY;

/** A message is about to open, or has just been sent by a key: the next letters are meant for it. */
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
