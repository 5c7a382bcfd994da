/** Runs a write when it is its turn. */
export type Turn = <Answer>(write: () => Answer) => Answer;

/** Places in the shared memory. */
const ASKING = 0;
const WRITING = 1;
/** Whether the store's thread has the file open. */
const FILE = 2;

const CLOSED = 0;
const OPEN = 1;
const FORBIDDEN = 2;

/** A thread that broke down may have left its mark; the database itself then decides who writes. */
const PATIENCE_MS = 1_000;
/** What the thread has in hand when the program ends can be the largest mail there is. */
const CLOSING_MS = 5_000;

export type Turns = Int32Array<SharedArrayBuffer>;

/**
 * Two threads write into one store, and SQLite only looks every now and then whether the other has finished. Here they
 * tell each other: the program's own thread, on which every window waits, always goes first, and the store's thread gives
 * way between two messages.
 */
export const newTurns = (): Turns => new Int32Array(new SharedArrayBuffer(12));

export function goingFirst(turns: Turns): Turn {
  return (write) => {
    Atomics.add(turns, ASKING, 1);
    try {
      waitWhile(turns, WRITING, 1, PATIENCE_MS);
      return write();
    } finally {
      Atomics.sub(turns, ASKING, 1);
      Atomics.notify(turns, ASKING);
    }
  };
}

export function givingWay(turns: Turns): Turn {
  return (write) => {
    for (;;) {
      Atomics.wait(turns, ASKING, 1);
      Atomics.store(turns, WRITING, 1);
      if (Atomics.load(turns, ASKING) === 0) break;
      leave(turns);
    }
    try {
      return write();
    } finally {
      leave(turns);
    }
  };
}

/** Whether the other thread waits for its turn. */
export const isAsked = (turns: Turns): boolean => Atomics.load(turns, ASKING) > 0;

function leave(turns: Turns): void {
  Atomics.store(turns, WRITING, 0);
  Atomics.notify(turns, WRITING);
}

/** False when the thread must not open the file any more. */
export const mayOpen = (turns: Turns): boolean => Atomics.compareExchange(turns, FILE, CLOSED, OPEN) === CLOSED;

export function noteClosed(turns: Turns): void {
  Atomics.store(turns, FILE, FORBIDDEN);
  Atomics.notify(turns, FILE);
}

/** Answers whether the thread had not opened the file yet; now it never will. */
export const forbidOpening = (turns: Turns): boolean =>
  Atomics.compareExchange(turns, FILE, CLOSED, FORBIDDEN) !== OPEN;

export function waitUntilClosed(turns: Turns): void {
  waitWhile(turns, FILE, OPEN, CLOSING_MS);
}

/** For the program's own thread, which not every shell allows to wait. The database then does what it can. */
function waitWhile(turns: Turns, place: number, value: number, mostMs: number): void {
  try {
    Atomics.wait(turns, place, value, mostMs);
  } catch (failure) {
    if (!(failure instanceof TypeError)) throw failure;
  }
}
