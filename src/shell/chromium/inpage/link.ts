/** One end of the connection between a page's own world and the isolated one. */
export interface Link {
  /** Gives the other world an object of functions, or one function, under this name on its `window`. */
  expose(name: string, api: unknown, fixed: boolean): void;
}

/** What one world tells the other. Functions and promises stay where they are and cross by number. */
type Word =
  | { kind: 'expose'; name: string; api: Crossing; fixed: boolean }
  | { kind: 'call'; number: number; given: Crossing[] }
  | { kind: 'returned'; value: Crossing }
  | { kind: 'thrown'; message: string }
  | { kind: 'settled'; number: number; value: Crossing }
  | { kind: 'failed'; number: number; message: string };

type Crossing =
  | { kind: 'value'; value: unknown }
  | { kind: 'function'; number: number }
  | { kind: 'promise'; number: number }
  | { kind: 'object'; members: [string, Crossing][] };

/**
 * The same function runs in both worlds. Events are delivered at once, so a call is answered before it returns; the
 * browser clones what they carry. The page may replace what it likes afterwards: the references are taken first, and
 * the events' names are known to nobody else.
 */
export function linkWorlds(outgoing: string, incoming: string): Link {
  const Later = window.Promise;
  const Message = window.CustomEvent;
  const dispatch = window.dispatchEvent.bind(window);
  const functions = new Map<number, (...given: unknown[]) => unknown>();
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastNumber = 0;
  let answer: Word | undefined;

  const tell = (word: Word) => void dispatch(new Message(outgoing, { detail: word }));
  const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  const send = (value: unknown): Crossing => {
    if (typeof value === 'function') {
      const number = ++lastNumber;
      functions.set(number, (...given) => value(...given));
      return { kind: 'function', number };
    }
    if (value instanceof Later) {
      const number = ++lastNumber;
      value.then(
        (result) => tell({ kind: 'settled', number, value: send(result) }),
        (error) => tell({ kind: 'failed', number, message: messageOf(error) }),
      );
      return { kind: 'promise', number };
    }
    if (holdsFunctions(value)) {
      return { kind: 'object', members: Object.entries(value as object).map(([name, member]) => [name, send(member)]) };
    }
    return { kind: 'value', value };
  };

  const holdsFunctions = (value: unknown): boolean =>
    typeof value === 'object' &&
    value !== null &&
    Object.getPrototypeOf(value) === Object.prototype &&
    Object.values(value).some((member) => typeof member === 'function' || holdsFunctions(member));

  const receive = (crossing: Crossing): unknown => {
    switch (crossing.kind) {
      case 'value':
        return crossing.value;
      case 'function':
        return (...given: unknown[]) => call(crossing.number, given);
      case 'promise':
        return new Later((resolve, reject) => promises.set(crossing.number, { resolve, reject }));
      case 'object':
        return Object.freeze(Object.fromEntries(crossing.members.map(([name, member]) => [name, receive(member)])));
    }
  };

  const call = (number: number, given: unknown[]): unknown => {
    answer = undefined;
    tell({ kind: 'call', number, given: given.map(send) });
    const returned = answer as Word | undefined;
    answer = undefined;
    if (returned?.kind === 'returned') return receive(returned.value);
    throw new Error(returned?.kind === 'thrown' ? returned.message : 'An object could not be cloned.');
  };

  const run = (number: number, given: Crossing[]): Word => {
    try {
      return { kind: 'returned', value: send(functions.get(number)?.(...given.map(receive))) };
    } catch (error) {
      return { kind: 'thrown', message: messageOf(error) };
    }
  };

  const hear = (word: Word) => {
    switch (word.kind) {
      case 'expose': {
        const value = receive(word.api);
        const open = !word.fixed;
        Object.defineProperty(window, word.name, { value, enumerable: true, writable: open, configurable: open });
        return;
      }
      case 'call':
        return tell(run(word.number, word.given));
      case 'returned':
      case 'thrown':
        answer = word;
        return;
      case 'settled':
        promises.get(word.number)?.resolve(receive(word.value));
        return promises.delete(word.number);
      case 'failed':
        promises.get(word.number)?.reject(new Error(word.message));
        return promises.delete(word.number);
    }
  };

  window.addEventListener(incoming, (event) => {
    if (!(event instanceof Message)) return;
    // Read once: each time the browser clones it anew.
    const word = event.detail as Word | null;
    // What could not be cloned arrives as null: the caller finds no answer and says so.
    if (word) hear(word);
  });

  return { expose: (name, api, fixed) => tell({ kind: 'expose', name, api: send(api), fixed }) };
}
