import { type Hash, type ParsedMessage, parseMessage, type Store } from '@veltrane/desktop-core';
import type { OpenedMessage } from '../../bridge/operations/reading.ts';

/** Whether the raw bytes of a message are here and are still what was fetched. */
export function integrityOf(store: Store, hash: Hash | null): OpenedMessage['integrity'] {
  if (!hash) return 'notFetched';
  const found = store.verifyBlob(hash);
  return found.ok ? 'ok' : found.reason;
}

/** Enough for the message on screen and the one that is drawn after it. */
const MOST_KEPT = 3;
const KEPT_MS = 10_000;
const MOST_CONTENTS_KNOWN = 2_000;

/**
 * Stored messages, parsed. A page that shows one message asks for its text, its invitation and each of its pictures at
 * the same time: without sharing, thirty photographs would be parsed thirty times at once, all thirty in memory each
 * time. Bytes under a hash never change, so nothing kept here is ever stale; whether they are still stored is checked
 * by whoever asks.
 */
export class ParsedBodies {
  readonly #store: Store;
  readonly #recent = new Map<Hash, Promise<ParsedMessage>>();
  #letGo: NodeJS.Timeout | undefined;
  /** The content ids in each message. A stranger can name any number of pictures that no message of a long conversation holds. */
  readonly #contentIds = new Map<Hash, ReadonlySet<string | null>>();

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

  /** What a message carries under a content id; null also when the message cannot be read. */
  async partNamed(hash: Hash, cid: string): Promise<Buffer | null> {
    if (this.#contentIds.get(hash)?.has(cid) === false || integrityOf(this.#store, hash) !== 'ok') return null;
    const { attachments } = await this.parsed(hash).catch(() => ({ attachments: [] }));
    if (this.#contentIds.size >= MOST_CONTENTS_KNOWN) this.#contentIds.clear();
    this.#contentIds.set(hash, new Set(attachments.map((part) => part.cid)));
    const part = attachments.find((each) => each.cid === cid);
    return part && part.content.length > 0 ? part.content : null;
  }
}
