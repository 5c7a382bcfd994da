import type { Store } from './index.ts';

/** Somebody may be writing all the time, and a file must be stored in the end. */
const MOST_TRIES = 10;
const ASKED = new Error('Another thread waits for its turn.');

/**
 * One transaction, which for a large calendar takes half a second: no window can wait that long. When one wants to write,
 * what was written so far is taken back, and all of it done again afterwards.
 */
export function inOnePiece<Answer>(store: Store, write: (next: (step: () => unknown) => void) => Answer): Answer {
  for (let left = MOST_TRIES; ; left -= 1) {
    try {
      return store.transaction(() =>
        write((step) => {
          if (left > 1 && store.isAsked()) throw ASKED;
          step();
        }),
      );
    } catch (failure) {
      if (failure !== ASKED) throw failure;
    }
  }
}
