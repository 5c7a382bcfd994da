import { extname } from 'node:path';
import type { Hash, ParsedMessage, Store } from '@veltrane/desktop-core';
import type { OpenedMessage } from '../../bridge/operations/reading.ts';
import { asBuffer, ReadingThreads } from '../../sync/reading-threads.ts';
import { type Opened, type Opening, opened, parseStored } from './opened-body.ts';

/** Whether the raw bytes of a message are here and are still what was fetched. */
export function integrityOf(store: Store, hash: Hash | null): Exclude<OpenedMessage['integrity'], 'unreadable'> {
  if (!hash) return 'notFetched';
  const found = store.verifyBlob(hash);
  return found.ok ? 'ok' : found.reason;
}

/** The built program holds this file's thread beside itself, as JavaScript. */
const THREAD = new URL(`./opening-thread${extname(import.meta.url)}`, import.meta.url);
const threads = new ReadingThreads<Opening, Opened>(THREAD, { count: 1, youngMb: 32 });

/** Characters of HTML that are read within some 30 ms, and bytes of a message that holds photographs. */
const LONG_HTML = 100_000;
const LONG_BYTES = 1_000_000;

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
  /** The message on screen: whoever answers it asks for it again, and so does each remote picture. */
  #shown: { hash: Hash | null; html: string | null; opened: Promise<Opened> } | null = null;
  /** The content ids in each message. A stranger can name any number of pictures that no message of a long conversation holds. */
  readonly #contentIds = new Map<Hash, ReadonlySet<string | null>>();

  constructor(store: Store) {
    this.#store = store;
  }

  /** Rejects what cannot be taken apart. */
  parsed(hash: Hash): Promise<ParsedMessage> {
    const recent = this.#recent.get(hash);
    if (recent) return this.#keep(hash, recent);
    const raw = this.#store.getBlob(hash) ?? Buffer.alloc(0);
    return this.#keep(hash, raw.length > LONG_BYTES ? parsedOf(openAside({ raw, html: null })) : parseStored(raw));
  }

  /** What the page shows. Long messages are read aside, with the windows free to go on. */
  opened(hash: Hash | null, html: string | null): Promise<Opened> {
    if (this.#shown?.hash !== hash || this.#shown.html !== html) {
      this.#shown = { hash, html, opened: this.#open(hash, html) };
    }
    this.#letGoLater();
    return this.#shown.opened;
  }

  async #open(hash: Hash | null, html: string | null): Promise<Opened> {
    const raw = hash === null ? null : this.#store.getBlob(hash);
    if ((html?.length ?? 0) <= LONG_HTML && (raw?.length ?? 0) <= LONG_BYTES) {
      return opened(hash === null ? null : await this.parsed(hash).catch(() => null), html);
    }
    const answer = openAside({ raw, html });
    if (hash) this.#keep(hash, parsedOf(answer)).catch(() => {});
    return answer;
  }

  /** Where the remote pictures of a message's HTML are. The page asks for one after the other. */
  async pictures(html: string): Promise<string[]> {
    const hash = this.#shown?.html === html ? this.#shown.hash : null;
    return (await this.opened(hash, html)).pictures;
  }

  #keep(hash: Hash, parsed: Promise<ParsedMessage>): Promise<ParsedMessage> {
    this.#recent.delete(hash);
    this.#recent.set(hash, parsed);
    const [oldest] = this.#recent.keys();
    if (this.#recent.size > MOST_KEPT && oldest !== undefined) this.#recent.delete(oldest);
    this.#letGoLater();
    return parsed;
  }

  #letGoLater(): void {
    clearTimeout(this.#letGo);
    this.#letGo = setTimeout(() => {
      this.#recent.clear();
      this.#shown = null;
    }, KEPT_MS).unref();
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

async function openAside(opening: Opening): Promise<Opened> {
  const answer = await threads.ask(opening);
  for (const part of answer?.parsed?.attachments ?? []) part.content = asBuffer(part.content);
  return answer ?? opened(null, null);
}

async function parsedOf(answer: Promise<Opened>): Promise<ParsedMessage> {
  const { parsed } = await answer;
  if (!parsed) throw new Error('The message could not be taken apart.');
  return parsed;
}
