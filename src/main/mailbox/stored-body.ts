import { type Hash, type ParsedMessage, parseMessage, type Store } from '@veltrane/desktop-core';

export type Integrity = 'ok' | 'corrupt' | 'missing' | 'notFetched';

/** Whether the raw bytes of a message are here and are still what was fetched. */
export function integrityOf(store: Store, hash: Hash | null): Integrity {
  if (!hash) return 'notFetched';
  const found = store.verifyBlob(hash);
  return found.ok ? 'ok' : found.reason;
}

/** Enough for the message on screen and the one that is drawn after it. */
const MOST_KEPT = 3;
const KEPT_MS = 10_000;

/**
 * The messages parsed a moment ago. A page that shows one message asks for its text, its invitation and each of its
 * pictures at the same time: without this, thirty photographs mean thirty parses of all of them at once, in memory too.
 * Bytes under a hash never change, so a kept parse is never stale; that they are still stored, callers check each time.
 */
export class ParsedBodies {
  readonly #store: Store;
  readonly #recent = new Map<Hash, Promise<ParsedMessage>>();
  #letGo: NodeJS.Timeout | undefined;

  constructor(store: Store) {
    this.#store = store;
  }

  parsed(hash: Hash): Promise<ParsedMessage> {
    const parsed = this.#recent.get(hash) ?? parseMessage(this.#store.getBlob(hash) ?? Buffer.alloc(0));
    this.#recent.delete(hash);
    this.#recent.set(hash, parsed);
    const [oldest] = this.#recent.keys();
    if (this.#recent.size > MOST_KEPT && oldest !== undefined) this.#recent.delete(oldest);
    clearTimeout(this.#letGo);
    this.#letGo = setTimeout(() => this.#recent.clear(), KEPT_MS).unref();
    return parsed;
  }
}
